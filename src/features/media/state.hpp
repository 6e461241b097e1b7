#pragma once
#include "features/media/policy.hpp"

// What a tab knows of video broadcasts.
namespace orvane_yorn::features::media {

struct Broadcast {
    std::int64_t client_id = 0, broadcast_id = 0, kind = 0;
};

// One of the own broadcasts, as the server accepted it.
struct ActiveVideo {
    std::int64_t ssrc = 0;
    std::int64_t bitrate = 0, max_bitrate = 0; // granted, and asked for
    std::int64_t keyframe_interval = 0;
    std::int64_t audio_ssrc = 0; // 0 for none
};

struct OwnVideo {
    std::optional<ActiveVideo> active;
    // Rises with every start and stop, so that whoever waited can tell whether he is still meant.
    std::uint64_t generation = 0;

    void end()
    {
        ++generation;
        active.reset();
    }
};

struct TabMedia {
    std::size_t kept_bytes() const;
    // What was under way stays outdated.
    void forget();
    OwnVideo& own(Mode mode) { return videos[std::size_t(mode)]; }
    void end_videos() { std::ranges::for_each(videos, &OwnVideo::end); }
    bool is_sharing() const { return videos[0].active || videos[1].active; }

    std::map<std::pair<std::int64_t, std::int64_t>, Broadcast> broadcasts; // by client and kind
    std::map<std::int64_t, std::int64_t> client_channels;
    std::set<std::string> live_streams; // the ids that the server gave the own broadcasts
    std::map<std::string, std::map<std::int64_t, std::string>> viewers; // stream → client → nickname
    std::map<std::int64_t, json> film_people; // who watches a film together, by client: how the page knows them
    std::array<OwnVideo, 2> videos;
    AskedLimit asked_limit;
    std::uint64_t channel_epoch = 0; // rises with every own move
    // While the server lists the broadcasts, one row after the other: when the last one came.
    std::optional<Loop::Time> list_row_came;
};

// Nothing for a malformed row.
std::optional<Broadcast> parse_broadcast_row(const Row& row);
json broadcasts_json(Tab& tab);
// Drops those for which it holds, and shows the page when there were any.
void drop_broadcasts(Tab& tab, const std::function<bool(const Broadcast&)>& is_gone);

// Tells the page of the broadcasts, and marks their clients in the tree.
void apply_live_sets(Tab& tab);
// The same for one that is new.
void note_live(Tab& tab, const Broadcast& broadcast);
// Tells the page who watches the own broadcasts.
void show_viewers(Tab& tab);
// Forgets the viewers of own broadcasts that the server no longer lists. True when that changed anything.
bool prune_viewers(Tab& tab);

} // namespace orvane_yorn::features::media
