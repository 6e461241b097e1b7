# The compiler's flags for the three presets.
set(YORN_FLAVOUR release CACHE STRING "release, check or threads")

set(flavour_release -O2 -fstack-protector-strong -D_FORTIFY_SOURCE=2)
# JavaScriptCore calls this program's copy of shared_ptr with objects of its own, which the vptr check reports.
set(flavour_check -O0 -fsanitize=address,undefined -fno-sanitize=vptr,function -fno-sanitize-recover=all)
set(flavour_threads -O0 -fsanitize=thread)

set(YORN_FLAGS ${flavour_${YORN_FLAVOUR}} -gline-tables-only -fno-omit-frame-pointer -fPIC -pthread)
add_compile_options(${YORN_FLAGS} -Wall -Wextra -Werror -Wno-missing-field-initializers)
if(YORN_FLAVOUR STREQUAL release)
  # The libraries' flags would have every function's name loaded with the program.
  add_link_options(-Wl,--exclude-libs=ALL,--gc-sections,--icf=safe)
endif()
add_link_options(${YORN_FLAGS} -fuse-ld=lld-19 -pie -Wl,--as-needed,-z,relro,-z,now)

# Thin archives: a changed file doesn't copy its whole floor.
set(CMAKE_CXX_ARCHIVE_CREATE "llvm-ar-19 qcT <TARGET> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_FINISH "")
