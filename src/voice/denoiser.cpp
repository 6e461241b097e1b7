#include "voice/denoiser.hpp"

#include <cstring>
#include <rnnoise_wasm.h>
#include <sys/mman.h>

// The two functions that the WebAssembly imports, and what they are called with.
struct Z_a_instance_t {
    wasm_rt_memory_t* memory;
};

// Grows the heap, which is never needed.
extern "C" u32 Z_aZ_a(Z_a_instance_t*, u32)
{
    return 0;
}

extern "C" void Z_aZ_b(Z_a_instance_t* host, u32 to, u32 from, u32 size)
{
    std::memmove(host->memory->data + to, host->memory->data + from, size);
}

namespace orvane_yorn::voice {

constexpr auto run_constructors = Z_rnnZ_d;
constexpr auto rnnoise_create = Z_rnnZ_h;
constexpr auto rnnoise_process_frame = Z_rnnZ_k;
constexpr auto allocate = Z_rnnZ_l;

struct Denoiser::Network {
    Network()
    {
        [[maybe_unused]] static const bool prepared = (wasm_rt_init(), Z_rnn_init_module(), true);
        Z_rnn_instantiate(&wasm, &host);
        run_constructors(&wasm);
        state = rnnoise_create(&wasm, 0);
        buffer = allocate(&wasm, sizeof(dsp::Block));
    }

    ~Network()
    {
        // The runtime gives back only the used part of the address space that it reserved.
        constexpr std::size_t reserved = std::size_t(8) << 30;
        munmap(host.memory->data + host.memory->size, reserved - host.memory->size);
        Z_rnn_free(&wasm);
    }

    // In the range of 16 bits; the result is one block late.
    float run(dsp::Block& block)
    {
        std::memcpy(host.memory->data + buffer, block.data(), sizeof block);
        const float speech = rnnoise_process_frame(&wasm, state, buffer, buffer);
        std::memcpy(block.data(), host.memory->data + buffer, sizeof block);
        return speech;
    }

    Z_rnn_instance_t wasm{};
    Z_a_instance_t host{&wasm.w2c_c};
    u32 state, buffer;
};

Denoiser::Denoiser()
    : network(std::make_unique<Network>())
{
}

Denoiser::~Denoiser() = default;

float Denoiser::process(dsp::Block& block, unsigned strength)
{
    constexpr float scale = 32768;
    dsp::Block cleaned;
    std::ranges::transform(block, cleaned.begin(), [](float sample) { return sample * scale; });
    const float speech = network->run(cleaned);

    // The untouched share is held back as long as the cleaned one; out of step the two would sound hollow.
    const dsp::Block untouched = std::exchange(previous, block);
    const float share = std::sqrt(float(std::min(strength, 100u)) / 100);
    if (strength > 0)
        for (std::size_t at = 0; at < block.size(); ++at)
            block[at] = untouched[at] * (1 - share) + cleaned[at] * (share / scale);
    return std::isfinite(speech) ? speech : 0;
}

} // namespace orvane_yorn::voice
