#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace orvane_yorn::features::permissions {

// Whether a table that the server fills may take this entry. No real server comes near the limit.
template <class Table, class Key> bool has_room(const Table& table, const Key& key)
{
    return table.size() < 10'000 || table.contains(key);
}

// Longer ones are nobody's.
constexpr std::size_t longest_name = 255;

// A server's permissions and the numbers that it gives them; other servers give them other ones.
class Names {
public:
    void learn(std::int64_t id, const std::string& name);

    // "" when it is unknown. The number of a grant is its permission's with one more bit.
    std::string of(std::int64_t id) const;
    std::optional<std::int64_t> number_of(std::string_view name) const;
    // Beside each permission stands its grant: the power that it takes to change it. Some servers name it after the
    // whole name of the permission, others leave out its "b_" or "i_".
    std::string grant_of(std::string_view permission) const;
    std::string granted_by(std::string_view grant) const;

    static bool is_grant(std::string_view name) { return name.starts_with(grant_prefix); }

private:
    static constexpr std::string_view grant_prefix = "i_needed_modify_power_";

    std::map<std::int64_t, std::string> by_id;
    std::map<std::string, std::int64_t, std::less<>> by_name;
};

} // namespace orvane_yorn::features::permissions
