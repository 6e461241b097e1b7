#include "voice/wav.hpp"
#include "target.hpp"

namespace orvane_yorn {

// A sound of any pack or plugin.
void fuzz::try_input(std::string_view bytes)
{
    const auto samples = voice::dsp::decode_wav(bytes);
    require(!samples || samples->size() <= bytes.size() * 48 + 100);
}

} // namespace orvane_yorn
