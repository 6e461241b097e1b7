# ALSA loads a device of the type "file_card" from a library of exactly this name.
add_library(asound_module_pcm_file_card MODULE ${CMAKE_CURRENT_LIST_DIR}/file_card.cpp)
target_compile_definitions(asound_module_pcm_file_card PRIVATE PIC)
# Also loaded by the web view's process, which has no sanitizer.
target_compile_options(asound_module_pcm_file_card PRIVATE -fno-sanitize=all)
target_link_libraries(asound_module_pcm_file_card PRIVATE asound)
set_target_properties(asound_module_pcm_file_card PROPERTIES
  LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/alsa LINK_OPTIONS -fuse-ld=lld-19)
foreach(user test-audio yorn-console yorn-driven)
  add_dependencies(${user} asound_module_pcm_file_card)
endforeach()
