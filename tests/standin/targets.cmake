# The stand-in server, for the link's tests and for every area that has the rig.
yorn_library(yorn-standin-kit SOURCES ${CMAKE_CURRENT_LIST_DIR}/*.cpp USES yorn-services yorn-video yorn-support)
target_link_libraries(yorn-standin-kit PUBLIC PkgConfig::VIDEO)
target_link_libraries(yorn-rig PUBLIC yorn-standin-kit)
target_link_libraries(test-link PRIVATE yorn-standin-kit)

# The same as a program: for trials of the real one, and for `./run demo`.
add_executable(yorn-standin ${CMAKE_CURRENT_LIST_DIR}/main.cpp)
target_link_libraries(yorn-standin PRIVATE yorn-standin-kit)
add_dependencies(yorn-driven yorn-standin)
