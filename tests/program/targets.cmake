add_executable(yorn-bare-view ${CMAKE_CURRENT_LIST_DIR}/bare_view.cpp)
target_link_libraries(yorn-bare-view PRIVATE PkgConfig::WEBKIT)
add_dependencies(yorn-driven yorn-bare-view)

add_executable(yorn-panel program/panel.cpp)
target_link_libraries(yorn-panel PRIVATE PkgConfig::GIO)
add_dependencies(yorn-driven yorn-panel)
