/*
 * Reads any bytes as a licence and requires that a key derived from its blocks has the full size.
 */
#include "protocol/licence.hpp"

#include "base/text.hpp"
#include "target.hpp"

namespace orvane_yorn {

void fuzz::try_input(std::string_view bytes)
{
    using namespace protocol;
    if (const auto blocks = read_licence(bytes))
        if (const auto key = walk_licence(*blocks, *from_hex(usual_root_key)))
            require(key->size() == point_size);
}

} // namespace orvane_yorn
