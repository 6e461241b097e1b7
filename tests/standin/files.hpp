#pragma once
#include "base/row.hpp"

#include <chrono>
#include <functional>
#include <optional>

namespace orvane_yorn::standin {

// The files that a server keeps for its channels. Channel 0 has its icons, in the folder "/icons", and the avatars.
struct Files {
    struct Stored {
        bool folder = false;
        std::string bytes;
        std::int64_t changed = 0; // seconds since 1970
    };
    struct Place {
        int channel = 0;
        std::string path; // "/docs/a.txt"
        auto operator<=>(const Place&) const = default;
    };
    // What a client may do at the file port with its key.
    struct Permit {
        int client = 0;
        std::string clientftfid;
        bool upload = false;
        Place place;
        std::uint64_t size = 0;
    };

    void put(int channel, const std::string& path, std::string bytes);
    // The number that every client works out for the picture.
    std::uint32_t put_icon(const std::string& png);

    std::map<Place, Stored> stored;
    std::map<std::string, Permit> permits; // by key
    std::uint16_t port = 0; // where they are taken; 0 when there is no file port

    // How the server behaves, for trials.
    bool refuses_late = false; // takes the command, and says no by a notification
    bool starts_first = false; // tells of the start before its "ok"
    std::optional<std::uint64_t> breaks_off_after; // so many bytes
    bool loses_uploads = false; // takes all bytes, and then reports a failure
    bool is_silent = false; // tells nobody how an upload has ended
    std::chrono::milliseconds delay{0}; // before each piece
};

// The rest of the name of that client's avatar, after "avatar_".
std::string avatar_name(const std::string& unique_id);

} // namespace orvane_yorn::standin
