/*
 * Turns the rows of the client table into Client values and sorts these for display. The rows of a
 * batch are first pulled into the cache together, then each is walked once beside a sorted table
 * of the wanted properties, and the numbers and the type are derived from the texts found. The
 * texts are views into the rows, so the rows must outlive the clients and keep those values
 * unchanged.
 */
#include "tree/client.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <span>
#include <utility>

namespace orvane_yorn::tree {
namespace {

using Property = std::pair<std::string_view, std::string_view Client::*>;

// A new entry goes to its sorted place, where a name comes before any longer name that starts with
// it, as "client_type" before "client_type_exact".
constexpr Property properties[] = {
    {"cid", &Client::cid},
    {"clid", &Client::clid},
    {"client_away", &Client::away},
    {"client_away_message", &Client::away_message},
    {"client_channel_group_id", &Client::channel_group_id},
    {"client_country", &Client::country},
    {"client_flag_avatar", &Client::flag_avatar},
    {"client_flag_talking", &Client::flag_talking},
    {"client_icon_id", &Client::icon_id},
    {"client_input_muted", &Client::input_muted},
    {"client_is_channel_commander", &Client::is_channel_commander},
    {"client_is_recording", &Client::is_recording},
    {"client_is_talker", &Client::is_talker},
    {"client_meta_data", &Client::meta_data},
    {"client_nickname", &Client::nickname},
    {"client_output_muted", &Client::output_muted},
    {"client_playlist_id", &Client::playlist_id},
    {"client_servergroups", &Client::servergroups},
    {"client_talk_power", &Client::talk_power_text},
    {"client_talk_request", &Client::talk_request},
    {"client_talk_request_msg", &Client::talk_request_msg},
    {"client_type", &Client::base_type},
    {"client_type_exact", &Client::exact_type},
    {"client_unique_identifier", &Client::unique_identifier},
    {"client_version", &Client::version},
};
static_assert(std::ranges::is_sorted(properties, {}, &Property::first), "they are walked side by side with a row");

// Whether the word stands in the text with no letter from a to z on either side: "music" is found
// in "music-2" but not in "musical". The text has to be in lower case already, as capitals count
// as a boundary.
bool has_word(std::string_view text, std::string_view word)
{
    auto is_letter = [&](std::size_t at) { return at < text.size() && text[at] >= 'a' && text[at] <= 'z'; };
    for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
        if ((at == 0 || !is_letter(at - 1)) && !is_letter(at + word.size()))
            return true;
    return false;
}

bool looks_like_music_bot(const Client& client)
{
    if (!client.playlist_id.empty() && client.playlist_id != "0")
        return true;
    const std::string version = lower(client.version);
    return version.contains("dralvenmusic") || version.contains("musicbot") || has_word(version, "music");
}

std::int64_t client_type(const Client& client)
{
    const std::int64_t base = num(client.base_type);
    const std::int64_t exact = parse_integer(client.exact_type).value_or(base);
    // Either text is enough for a music bot, and this test comes first, so a query client that
    // looks like a bot counts as a bot.
    if (exact == music_bot || base == music_bot || looks_like_music_bot(client))
        return music_bot;
    if (exact == query_client || base == query_client)
        return query_client;
    // Only 0, 3 and 5 are taken from the exact type; an exact 7 with a base of 0 gives 0.
    return exact == 0 || exact == 3 || exact == 5 ? exact : base;
}

// A large server's rows outgrow the processor's caches, and each property shows the way to the next. Walking one row
// waits for the memory at every step; walking several side by side waits for all of them at once.
void prefetch(std::span<const Row* const> rows)
{
    std::vector<Row::const_iterator> places;
    places.reserve(rows.size());
    for (const Row* row : rows)
        places.push_back(row->begin());
    for (bool more = true; std::exchange(more, false);) {
        for (std::size_t at = 0; at < rows.size(); ++at) {
            if (places[at] == rows[at]->end())
                continue;
            __builtin_prefetch(places[at]->first.data());
            // Stepping on reads the current node; the next one is asked for now, so that it can
            // arrive while the other rows have their turn. The end must not be dereferenced.
            if (++places[at] != rows[at]->end())
                __builtin_prefetch(&*places[at]);
            more = true;
        }
    }
}

} // namespace

Client::Client(const Row& row)
{
    const Property* wanted = properties;
    // Both sides ascend by name. The side with the smaller name steps on, and both do when they
    // match, so a property missing from the row leaves its text empty.
    for (auto given = row.begin(); given != row.end() && wanted != std::end(properties);) {
        const int order = given->first.compare(wanted->first);
        if (order == 0)
            this->*wanted->second = given->second;
        if (order <= 0)
            ++given;
        if (order >= 0)
            ++wanted;
    }
    id = num(clid);
    channel_id = num(cid);
    type = client_type(*this);
    talk_power = num(talk_power_text);
}

void Client::prefetch() const
{
    for (const Property& property : properties)
        __builtin_prefetch((this->*property.second).data());
}

std::vector<Client> read_clients(const Table& rows)
{
    constexpr std::size_t side_by_side = 16;
    std::vector<Client> clients;
    clients.reserve(rows.size());
    std::vector<const Row*> batch;
    for (auto next = rows.begin(); next != rows.end(); batch.clear()) {
        while (next != rows.end() && batch.size() < side_by_side)
            batch.push_back(&*next++);
        prefetch(batch);
        for (const Row* row : batch)
            clients.emplace_back(*row);
    }
    return clients;
}

void sort_clients(std::vector<const Client*>& clients)
{
    if (clients.size() < 2)
        return;
    // The places in `names` refer to this copy, since `clients` is overwritten while they are
    // looked up.
    const std::vector<const Client*> unsorted = clients;
    std::vector<std::pair<std::string, std::size_t>> names; // the place in the list decides between equals
    names.reserve(clients.size());
    for (const Client* client : clients)
        names.emplace_back(lower(client->nickname), names.size());
    // The talk powers are swapped between the sides, which puts the higher first, while name and
    // place ascend: bob with 50, Anna with 50 and Carl with 75 become Carl, Anna, bob.
    std::ranges::sort(names, [&](const auto& a, const auto& b) {
        return std::tie(unsorted[b.second]->talk_power, a) < std::tie(unsorted[a.second]->talk_power, b);
    });
    std::ranges::transform(names, clients.begin(), [&](const auto& name) { return unsorted[name.second]; });
}

} // namespace orvane_yorn::tree
