# One libFuzzer program for each file here. What they try is compiled once more: optimised, and telling where it went.
if(YORN_FLAVOUR STREQUAL check)
  file(GLOB tried CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/protocol/*.cpp ${CMAKE_SOURCE_DIR}/src/qlz/*.cpp
    ${CMAKE_SOURCE_DIR}/src/codec/*.cpp ${CMAKE_SOURCE_DIR}/src/base/text.cpp
    ${CMAKE_SOURCE_DIR}/src/features/plugins/http_request.cpp ${CMAKE_SOURCE_DIR}/src/features/plugins/paths.cpp
    ${CMAKE_SOURCE_DIR}/src/platform/archive.cpp ${CMAKE_SOURCE_DIR}/src/platform/paths.cpp
    ${CMAKE_SOURCE_DIR}/src/platform/picture_reader.cpp ${CMAKE_SOURCE_DIR}/src/platform/picture_formats/*.cpp
    ${CMAKE_SOURCE_DIR}/src/features/content/mapping.cpp ${CMAKE_SOURCE_DIR}/src/store/files.cpp
    ${CMAKE_SOURCE_DIR}/src/features/content/link_preview.cpp)
  add_library(yorn-fuzzed STATIC ${tried})
  target_compile_options(yorn-fuzzed PUBLIC -O1 -fsanitize=fuzzer-no-link)
  target_include_directories(yorn-fuzzed PUBLIC ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(yorn-fuzzed PUBLIC PkgConfig::GIO PkgConfig::LIBRARIES INTERFACE $<LINK_ONLY:yorn-base>)

  add_custom_target(fuzzers)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/*.cpp)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(fuzz-${name} ${source})
    target_link_options(fuzz-${name} PRIVATE -fsanitize=fuzzer)
    # The whole core as the tests have it: its inputs are made of what a server says, and need no traces.
    if(name MATCHES "^(tab|wav)$")
      target_link_libraries(fuzz-${name} PRIVATE yorn-rig)
    else()
      target_link_libraries(fuzz-${name} PRIVATE yorn-fuzzed)
    endif()
    add_dependencies(fuzzers fuzz-${name})
  endforeach()
endif()
