#include "protocol/fragments.hpp"
#include "qlz/qlz.hpp"
#include "target.hpp"

namespace orvane_yorn {

void fuzz::try_input(std::string_view bytes)
{
    constexpr std::size_t most = protocol::largest_command;
    require(qlz::decompress(bytes, most).value_or("").size() <= most);

    // Hardly any changed input keeps its own size right, so this one is also tried behind a header that fits.
    if (bytes.size() >= 2) {
        const std::size_t size = bytes.size() + 7;
        const char header[] = {0x47, char(size), char(size >> 8), char(size >> 16), 0, bytes[0], bytes[1], 0, 0};
        (void)qlz::decompress(std::string(header, sizeof header).append(bytes.substr(2)), most);
    }

    require(qlz::decompress(qlz::compress(bytes), most).value() == bytes);
}

} // namespace orvane_yorn
