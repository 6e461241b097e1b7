/*
 * Hands each input of libFuzzer as text to the program's own try_input; a broken requirement
 * aborts, which the fuzzer reports as a crash.
 */
#pragma once
#include "protocol/bytes.hpp"

#include <cstdlib>

namespace orvane_yorn::fuzz {

// Each program has its own.
void try_input(std::string_view bytes);

inline void require(bool holds)
{
    if (!holds)
        std::abort();
}

} // namespace orvane_yorn::fuzz

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    orvane_yorn::fuzz::try_input(orvane_yorn::protocol::as_text({data, size}));
    return 0;
}
