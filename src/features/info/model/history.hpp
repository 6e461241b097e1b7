#pragma once
#include "base/json.hpp"
#include "base/row.hpp"

namespace orvane_yorn::features::info::model {

struct HistoryEntry {
    std::string author, text, author_uid;
    std::int64_t timestamp; // by the server's clock, in milliseconds
    std::optional<std::size_t> known_as; // the place of the stored message that is this entry
};

// The rows of "notifyconversationhistory", oldest first, each matched with the stored messages of that chat. Those
// that came live carry this computer's clock, so the times need only be close. `clock_ahead` is by how many
// milliseconds the server's is ahead; a message of the user's own may correct it.
std::vector<HistoryEntry> history_entries(const Rows& rows, std::int64_t fallback_timestamp,
                                          const std::vector<json>& messages, std::string_view chat,
                                          std::string_view own_uid, std::int64_t& clock_ahead);

// Adds the entries that aren't known yet, and sorts all messages by time.
void merge_history(std::vector<json>& messages, const std::string& chat, const std::vector<HistoryEntry>& entries,
                   const std::string& tab_id);

bool came_from_history(const json& message);
std::int64_t timestamp_of(const json& message);

} // namespace orvane_yorn::features::info::model
