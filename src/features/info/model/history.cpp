/*
 * Fits the chat history a server sends into the messages already stored, so that none shows twice.
 * history_entries turns the rows into entries sorted by time and pairs them with stored messages
 * of the same chat, author and text; merge_history then adds those without a partner. `known_as`
 * is a place in `messages`, so that list must not change between the two calls, and
 * merge_history's sort makes the places stale.
 */
#include "features/info/model/history.hpp"

#include "base/payload.hpp"
#include "base/sort.hpp"
#include "features/info/model/values.hpp"

#include <algorithm>

namespace orvane_yorn::features::info::model {
namespace {

// Counts in both directions and includes the limit. A live message at 1,000,000 with the server
// 5,000 ahead is taken as 1,005,000, so an entry at 1,012,000 is 7,000 off and matches.
constexpr std::int64_t most_clock_difference_ms = 15'000;
constexpr std::string_view history_mark = "hist-";

// One stored message stands for one entry. Answers how many do.
std::size_t match(std::vector<HistoryEntry>& entries, const std::vector<json>& messages, std::string_view chat,
                  std::int64_t clock_ahead)
{
    std::size_t matches = 0;
    std::multimap<std::pair<std::string, std::string>, std::size_t> unclaimed;
    for (std::size_t place = 0; place < messages.size(); ++place)
        if (const json& message = messages[place]; text(message, "channelId") == chat)
            unclaimed.emplace(std::pair(text(message, "author"), text(message, "text")), place);
    for (HistoryEntry& entry : entries) {
        entry.known_as.reset();
        // Equal keys keep the order in which they were inserted, so of several close messages the
        // one stored first is taken.
        const auto [first, last] = unclaimed.equal_range({entry.author, entry.text});
        const auto close = std::find_if(first, last, [&](const auto& alike) {
            const json& message = messages[alike.second];
            // Messages that merge_history added carry the server's time already; a shift would
            // move them away from their own entry.
            const std::int64_t ahead = came_from_history(message) ? 0 : clock_ahead;
            return std::abs(timestamp_of(message) + ahead - entry.timestamp) <= most_clock_difference_ms;
        });
        if (close == last)
            continue;
        // Taken out, so that it can't stand for a second entry: two entries saying "ok" need two
        // stored messages.
        entry.known_as = unclaimed.extract(close).mapped();
        ++matches;
    }
    return matches;
}

// The server's clock or this computer's may be wrong. What the user has written last tells by how much: the entry for
// it is the one with which most of the others find theirs, too.
void learn_clock(std::vector<HistoryEntry>& entries, const std::vector<json>& messages, std::string_view chat,
                 std::string_view own_uid, std::int64_t& clock_ahead, std::size_t matches)
{
    const auto newest = std::find_if(messages.rbegin(), messages.rend(), [&](const json& message) {
        return text(message, "channelId") == chat && text(message, "authorUid") == own_uid
            && !came_from_history(message);
    });
    if (own_uid.empty() || newest == messages.rend())
        return;
    // From a reverse iterator to an index: with 5 messages and the newest at the very end, the
    // distance is 5 and the place 4.
    const std::size_t place = std::distance(newest, messages.rend()) - 1;
    // An entry has this message already, so the present difference is good enough and stays.
    if (std::ranges::any_of(entries, [&](const HistoryEntry& entry) { return entry.known_as == place; }))
        return;
    int tries_left = 3;
    for (std::size_t at = entries.size(); at-- > 0 && tries_left > 0;) {
        if (entries[at].author_uid != own_uid || entries[at].text != text(*newest, "text"))
            continue;
        --tries_left;
        const std::int64_t ahead = entries[at].timestamp - timestamp_of(*newest);
        std::vector<HistoryEntry> trial = entries;
        // Has to beat the best count so far; on a tie the entries and the difference stay as they
        // were.
        if (const std::size_t found = match(trial, messages, chat, ahead); found > matches) {
            matches = found;
            entries = std::move(trial);
            clock_ahead = ahead;
        }
    }
}

} // namespace

std::vector<HistoryEntry> history_entries(const Rows& rows, std::int64_t fallback_timestamp,
                                          const std::vector<json>& messages, std::string_view chat,
                                          std::string_view own_uid, std::int64_t& clock_ahead)
{
    std::vector<HistoryEntry> entries;
    for (const Row& row : rows) {
        const bool names_author = row.contains("sender_name") || row.contains("invokername");
        const std::int64_t timestamp = leading_num(row, "timestamp");
        if (const std::string& message = either(row, "msg", "message"); !message.empty())
            entries.push_back({names_author ? either(row, "sender_name", "invokername") : unknown, message,
                               either(row, "sender_unique_id", "invokeruid"),
                               timestamp > 0 ? timestamp : fallback_timestamp});
    }
    // Must come before learn_clock, which tries entries from the back and expects the latest
    // there.
    sort_by(entries, &HistoryEntry::timestamp);
    learn_clock(entries, messages, chat, own_uid, clock_ahead, match(entries, messages, chat, clock_ahead));
    return entries;
}

void merge_history(std::vector<json>& messages, const std::string& chat, const std::vector<HistoryEntry>& entries,
                   const std::string& tab_id)
{
    for (std::size_t position = 0; position < entries.size(); ++position) {
        const HistoryEntry& entry = entries[position];
        if (entry.known_as)
            continue;
        // The position keeps the ids of two entries with the same time apart; the mark in front is
        // what came_from_history looks for.
        messages.push_back({{"id", fmt::format("{}{}-{}-{}", history_mark, chat, entry.timestamp, position)},
                            {"channelId", chat},
                            {"timestamp", entry.timestamp},
                            {"author", entry.author},
                            {"text", entry.text},
                            {"connectionId", tab_id}});
        if (!entry.author_uid.empty())
            messages.back()["authorUid"] = entry.author_uid;
    }
    sort_by(messages, timestamp_of);
}

bool came_from_history(const json& message)
{
    return text(message, "id").starts_with(history_mark);
}

std::int64_t timestamp_of(const json& message)
{
    return integer(message, "timestamp").value_or(0);
}

} // namespace orvane_yorn::features::info::model
