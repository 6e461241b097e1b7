#pragma once
#include "base/json.hpp"
#include "voice/mixer.hpp"

namespace orvane_yorn::voice::spatial_ui {

// The listener stands at the origin; x grows to the right, z to the back.
struct Position {
    double x = 0, z = 0;

    bool operator==(const Position&) const = default;
};

StereoGain gain_at(Position position);

// Where the user has put the clients of one connection, and where each nickname stood last.
class Room {
public:
    explicit Room(const json& document);

    // One request of the page. True when the document has to be saved.
    bool apply(const json& payload, const std::string& active_connection);

    json state() const;
    json document() const;
    std::map<StreamKey, StereoGain> gains() const;

private:
    struct Client {
        std::uint16_t id;
        std::optional<std::string> nickname;
        Position position;
    };

    void prune(const json& listed);
    void merge(const json& entry, bool seed);
    void arrange(const json& circle);
    void place(Client& client, Position position);
    void remember(std::string_view nickname, Position position);

    bool enabled;
    std::string connection_id;
    std::vector<Client> clients;
    std::map<std::string, Position> placements;
};

} // namespace orvane_yorn::voice::spatial_ui
