#include "rig/launch.hpp"

int main(int count, char** words)
{
    return orvane_yorn::run_with_windows(orvane_yorn::tests::launch_for_tests(count, words));
}
