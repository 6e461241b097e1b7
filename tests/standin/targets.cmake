# The stand-in server, for the link's tests and for every area that has the rig.
yorn_library(yorn-standin-kit SOURCES ${CMAKE_CURRENT_LIST_DIR}/*.cpp USES yorn-services yorn-support)
target_link_libraries(yorn-rig PUBLIC yorn-standin-kit)
target_link_libraries(test-link PRIVATE yorn-standin-kit)
