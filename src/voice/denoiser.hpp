#pragma once
#include "voice/dsp.hpp"

#include <memory>

namespace orvane_yorn::voice {

// The neural noise suppressor.
class Denoiser {
public:
    Denoiser();
    ~Denoiser();

    // Answers the probability that the block is speech. With a strength above 0 (percent) the block is replaced by
    // the one before it, cleaned; else it is only listened to.
    float process(dsp::Block& block, unsigned strength);

private:
    struct Network;

    std::unique_ptr<Network> network;
    dsp::Block previous{};
};

} // namespace orvane_yorn::voice
