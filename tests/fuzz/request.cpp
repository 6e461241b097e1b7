#include "features/plugins/http_request.hpp"

#include "base/text.hpp"
#include "target.hpp"

namespace orvane_yorn {

void fuzz::try_input(std::string_view bytes)
{
    using namespace features::plugins;
    // However it is cut, a request reads the same.
    RequestReader whole, cut;
    whole.take(bytes);
    const std::size_t middle = bytes.size() / 3;
    cut.take(bytes.substr(0, middle));
    cut.take(bytes.substr(middle));
    require(whole.state == cut.state && whole.refusal == cut.refusal && whole.body == cut.body);
    if (whole.state == RequestReader::State::Whole)
        require(whole.head.target.starts_with('/') && valid_utf8(whole.head.target) == whole.head.target);

    // What a plugin answers can't add lines of its own.
    const std::string response = response_bytes(200, {{std::string(bytes), std::string(bytes)}}, "");
    std::size_t lines = 0;
    for (std::size_t at = response.find("\r\n"); at != response.npos; at = response.find("\r\n", at + 2))
        ++lines;
    require(lines <= 5);
}

} // namespace orvane_yorn
