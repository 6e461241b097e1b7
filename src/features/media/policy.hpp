#pragma once
#include "features/feature.hpp"

// Who may broadcast, and how fast.
namespace orvane_yorn::features::media {

enum Mode : std::int64_t { Camera, Screen }; // the server's numbers
inline constexpr Mode all_modes[] = {Screen, Camera};
std::string_view name_of(Mode mode); // as the page and the log say it

// In kbit/s; negative: without limit. What is unknown counts as allowed.
using Limit = std::optional<std::int64_t>;

// What was asked for because the server hadn't told it by itself.
struct AskedLimit {
    Limit limit;
    bool is_unknown = false; // also to the server
};
Limit limit_on(Tab& tab);

// In bit/s; a wish of 0 takes what there is.
std::int64_t effective_bitrate(std::int64_t wanted, Limit limit);
// A lower one after the server has refused the first; nothing when another try is pointless.
std::optional<std::int64_t> retry_bitrate(std::int64_t refused, std::int64_t wanted, Limit limit);

Error refused(Mode mode, Limit limit);

// Each asks the server once, and all callers wait for that.
Task<> look_up_rights(TabRef tab);
Task<> ensure_bitrate_limit(TabRef tab);

} // namespace orvane_yorn::features::media
