# All clones and work trees of a user share one compiler cache. A precompiled header holds paths, so it lives there too
# and contains libraries only.
if(DEFINED ENV{XDG_CACHE_HOME})
  set(cache $ENV{XDG_CACHE_HOME}/orvane-yorn-build)
elseif(DEFINED ENV{HOME})
  set(cache $ENV{HOME}/.cache/orvane-yorn-build)
else()
  set(cache ${CMAKE_BINARY_DIR}/cache)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_DIR=${cache}/objects CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_DEPEND=1 CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()

set(header ${CMAKE_SOURCE_DIR}/cmake/precompiled.hpp)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${header})
if(EXISTS /var/lib/dpkg/status)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS /var/lib/dpkg/status)
endif()

list(TRANSFORM GIO_INCLUDE_DIRS PREPEND -isystem OUTPUT_VARIABLE includes)
set(compile ${CMAKE_CXX_COMPILER} -std=c++2b ${YORN_FLAGS} ${includes})
file(READ ${header} text)
string(SHA1 key "${text} ${compile}")
set(YORN_PCH ${cache}/${key}/precompiled.hpp.pch)

file(LOCK ${cache}/${key} DIRECTORY)
# Trying it tells whether it is missing or older than the libraries.
execute_process(COMMAND ${compile} -include-pch ${YORN_PCH} -fsyntax-only -x c++ /dev/null
  RESULT_VARIABLE unusable OUTPUT_QUIET ERROR_QUIET)
if(unusable)
  file(WRITE ${cache}/${key}/precompiled.hpp "${text}")
  execute_process(COMMAND ${compile} -fpch-instantiate-templates -Xclang -fno-pch-timestamp -x c++-header
    ${cache}/${key}/precompiled.hpp -o ${YORN_PCH} COMMAND_ERROR_IS_FATAL ANY)
endif()
file(LOCK ${cache}/${key} DIRECTORY RELEASE)
