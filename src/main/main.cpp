#include "main/program.hpp"

int main(int count, char** words)
{
    return orvane_yorn::run_with_windows({.arguments = {words + 1, words + count}});
}
