# The tests stand between the program and the disk.
target_link_options(test-profiles PRIVATE -Wl,--wrap=write)
