#pragma once
#include "features/feature.hpp"

// Who may broadcast, and how fast.
namespace orvane_yorn::features::media {

enum class Mode { Screen, Camera };
inline constexpr Mode all_modes[] = {Mode::Screen, Mode::Camera};
std::string_view name_of(Mode mode); // as the page and the log say it
std::int64_t kind_of(Mode mode); // the server's number

// A number from a server's row; blanks around it don't matter.
std::int64_t row_number(const Row& row, std::string_view property);

// What the server has told of the three permissions. What is unknown counts as allowed.
struct Rights {
    std::optional<std::int64_t> value(const std::string& permission) const;
    // In kbit/s; negative: without limit.
    std::optional<std::int64_t> limit() const;

    std::map<std::int64_t, std::int64_t> needed_values; // by permission id
    std::map<std::string, std::int64_t> ids;
    bool ids_were_asked_for = false;
    std::optional<std::int64_t> fetched_limit;
    bool limit_is_unknown = false; // also to the server
};

using Limit = std::optional<std::int64_t>;
// In bit/s; a wish of 0 takes what there is.
std::int64_t effective_bitrate(std::int64_t wanted, Limit limit);
// A lower one after the server has refused the first; nothing when another try is pointless.
std::optional<std::int64_t> retry_bitrate(std::int64_t refused, std::int64_t wanted, Limit limit);

bool is_permission_error(std::string_view text);
bool is_broadcast_missing_error(std::string_view text);
std::string permission_error_text(Mode mode, Limit limit);

// Each asks the server once, and all callers wait for that.
Task<> ensure_permission_ids(TabRef tab);
Task<> ensure_bitrate_limit(TabRef tab);

Task<Reply> get_video_permissions(Ctx ctx, json payload);

} // namespace orvane_yorn::features::media
