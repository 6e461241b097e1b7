#pragma once
#include "base/result.hpp"

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace orvane_yorn::features::media {

struct Join {
    std::string connection_id;
    std::int64_t kind = 0, broadcast_id = 0;

    auto operator<=>(const Join&) const = default;
};

// Which window drives the session of which connection, and which broadcasts each window watches.
class Ownership {
public:
    // Makes the window the owner of a free connection. `operation` stands in the refusal.
    Result<> claim(const std::string& connection_id, const std::string& window, std::string_view operation);
    // Changes nothing; a free connection is open to all.
    Result<> assert_owner(const std::string& connection_id, const std::string& window,
                          std::string_view operation) const;
    void release(const std::string& connection_id, const std::string& window);

    void add_join(const std::string& window, const Join& join);
    void remove_join(const std::string& window, const Join& join);
    void drop_joins_for(const std::string& connection_id);
    // The connection has ended: neither owner nor joins are left.
    void forget(const std::string& connection_id);

    std::set<Join> take_joins(const std::string& window);
    std::vector<std::string> owned_by(const std::string& window) const;

private:
    std::map<std::string, std::string> owners; // connection → window
    std::map<std::string, std::set<Join>> joins; // by window
};

} // namespace orvane_yorn::features::media
