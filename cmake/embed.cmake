# yorn_embed(NAME FOLDER DEPENDS...): an object library that makes the files of FOLDER the assets "/NAME/...".
function(yorn_embed name folder)
  set(out ${CMAKE_BINARY_DIR}/embedded/${name})
  add_custom_command(OUTPUT ${out}.c COMMAND ${CMAKE_SOURCE_DIR}/tools/embed ${name} ${folder} ${out}
    DEPENDS ${CMAKE_SOURCE_DIR}/tools/embed ${ARGN} COMMENT "Embedding ${name}" VERBATIM)
  add_library(embedded-${name} OBJECT ${out}.c)
  target_link_libraries(embedded-${name} PRIVATE PkgConfig::GIO)
endfunction()

# Every file below the folders, and a list of them that changes when one is removed.
function(yorn_files_below result)
  list(TRANSFORM ARGN APPEND "/*")
  file(GLOB_RECURSE files CONFIGURE_DEPENDS ${ARGN})
  list(FILTER files EXCLUDE REGEX "\\.test\\.tsx?$")
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/embedded/${result}.list CONTENT "${files}" @ONLY)
  set(${result} ${files} ${CMAKE_BINARY_DIR}/embedded/${result}.list PARENT_SCOPE)
endfunction()
