add_executable(yorn-bare-view ${CMAKE_CURRENT_LIST_DIR}/bare_view.cpp)
target_include_directories(yorn-bare-view PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(yorn-bare-view PRIVATE yorn-base PkgConfig::WEBKIT)
add_dependencies(yorn-driven yorn-bare-view)

add_executable(yorn-panel program/panel.cpp)
target_link_libraries(yorn-panel PRIVATE PkgConfig::GIO)
add_dependencies(yorn-driven yorn-panel)

pkg_check_modules(ATSPI REQUIRED IMPORTED_TARGET atspi-2)
add_executable(yorn-reader program/reader.cpp)
target_link_libraries(yorn-reader PRIVATE yorn-base PkgConfig::ATSPI)
add_dependencies(yorn-driven yorn-reader)

add_executable(yorn-portal program/portal.cpp)
target_link_libraries(yorn-portal PRIVATE PkgConfig::GIO)
add_dependencies(yorn-driven yorn-portal)

# Also loaded by the web view's processes, which have no sanitizer.
add_library(yorn-full-disk MODULE ${CMAKE_CURRENT_LIST_DIR}/full_disk.cpp)
target_compile_options(yorn-full-disk PRIVATE -fno-sanitize=all)
set_target_properties(yorn-full-disk PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR} LINK_OPTIONS -fuse-ld=lld-19)
add_dependencies(yorn-driven yorn-full-disk)

add_executable(yorn-drag-source program/drag_source.cpp)
target_link_libraries(yorn-drag-source PRIVATE PkgConfig::WEBKIT)
add_dependencies(yorn-driven yorn-drag-source)

pkg_check_modules(PIPEWIRE REQUIRED IMPORTED_TARGET libpipewire-0.3)
add_executable(yorn-pictures program/pictures.cpp)
target_link_libraries(yorn-pictures PRIVATE PkgConfig::PIPEWIRE)
add_dependencies(yorn-driven yorn-pictures)
