#pragma once
#include "base/result.hpp"
#include "base/row.hpp"

#include <chrono>
#include <cstdint>
#include <optional>

// What a server's refusals mean: some servers tell it by the number, some only in words. Nobody else reads these words.
namespace orvane_yorn::link {

inline constexpr int missing_permission = 2568;
// In place of a server's number: this machine had no way to it, or no names yet.
inline constexpr int no_network = -2;

// Holds for a refusal with that number, or with one of these words.
struct Meaning {
    std::initializer_list<std::string_view> words;
    int id = 0; // 0 for none

    bool operator()(const Error& refusal) const;
};

// An "error" line with an id other than 0.
Error server_error(const Row& error_line);
// The same for a refusal that comes in another way.
Error refusal(std::string words, int id);

// The security level that the server demands of an identity.
std::optional<std::uint8_t> required_security_level(const Error& refusal);
// Many servers want three characters in a name, and say of a shorter one only that a value is wrong.
Error about_nickname(const Error& refusal, std::string_view nickname);
// Not even a refusal came.
bool is_unanswered(const Error& error);

// Commands come too quickly for the server; what it refused has had no effect.
bool is_flooding(const Error& refusal);
// How long the server wants to be left alone.
std::chrono::seconds wanted_pause(const Error& refusal);
// It lets nobody in who was as quick as that.
extern const Meaning is_flood_ban;
bool lacks_permission(const Error& refusal);
// The channel is gone or full, wants a password, …
bool is_about_channel(const Error& refusal);
// There was nothing to list.
bool is_empty(const Error& refusal);
// Nothing, or not all, was there to list.
bool is_empty_or_partial(const Error& refusal);
// The same for the lists of music bots, whose servers have other words for it.
bool is_empty_or_shortened(const Error& refusal);
// The same for the lists of those who run a server: some are refused where there is nothing more.
bool is_end_of_list(const Error& refusal);
// The same for files: there are none, or not for everybody.
bool has_nothing_to_show(const Error& refusal);
// It was so already.
bool is_no_modification(const Error& refusal);
extern const Meaning is_duplicate, is_taken_login, is_invalid_key;
// They have left, or were never there.
extern const Meaning is_unknown_client;
extern const Meaning is_unknown_group, is_unknown_broadcast, is_unknown_file, is_taken_file;
// A file that the server couldn't move just now.
extern const Meaning is_passing_trouble;

} // namespace orvane_yorn::link
