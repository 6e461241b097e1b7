#include "features/content/mapping.hpp"

#include "base/glib.hpp"
#include "base/text.hpp"
#include "features/short_texts.hpp"
#include "platform/paths.hpp"

#include <algorithm>

namespace orvane_yorn::features::content {
namespace {

// TeamSpeak's keys on the left, the events used here on the right. The keys must be in upper case,
// because play_lines raises a key before looking it up. Several keys may share an event, such as
// SPECIAL_SOUND_TEST and SPECIAL_3D_TEST.
constexpr std::pair<std::string_view, std::string_view> teamspeak_keys[] = {
    {"CONNECTION_CONNECTED", "connection.connected"},
    {"CONNECTION_DISCONNECTED", "connection.disconnected"},
    {"CONNECTION_LOST_CONNECTION", "connection.disconnected.timeout"},
    {"OTHER_RECEIVED_POKE", "user.poked.self"},
    {"OTHER_WHISPERTARGET_NOT_FOUND", "whisper.target.missing"},
    {"OTHER_WHISPERTARGET_TOO_MANY", "whisper.target.tooMany"},
    {"SPECIAL_WHISPER_NOTIFY", "whisper.received"},
    {"SPECIAL_SOUND_TEST", "sound.test"},
    {"SPECIAL_3D_TEST", "sound.test"},
    {"CHANNEL_CREATED_BY_YOU", "channel.created"},
    {"CHANNEL_CREATED_BY_OTHER", "channel.created"},
    {"CHANNEL_DELETED_BY_YOU", "channel.deleted"},
    {"CHANNEL_DELETED_BY_OTHER", "channel.deleted"},
    {"CHANNEL_EDITED_CURRENT_BY_YOU", "channel.edited"},
    {"CHANNEL_EDITED_CURRENT_BY_OTHER", "channel.edited.self"},
    {"CHANNEL_EDITED_OTHER_BY_YOU", "channel.edited"},
    {"CHANNEL_EDITED_OTHER_BY_OTHER", "channel.edited"},
    {"CHANNEL_MOVED_BY_YOU", "channel.moved"},
    {"CHANNEL_MOVED_BY_OTHER", "channel.moved"},
    {"SERVER_EDITED_BY_YOU", "server.edited.self"},
    {"SERVER_EDITED_BY_OTHER", "server.edited"},
    {"SERVER_INSUFFICIENT_PERMISSIONS", "error.insufficient_permissions"},
    {"SERVER_ERROR", "connection.refused"},
    {"CLIENT_CONNECTION_CONNECTED_CURRENT_CHANNEL", "user.joined.connect"},
    {"CLIENT_CONNECTION_DISCONNECTED_CURRENT_CHANNEL", "user.left.disconnect"},
    {"CLIENT_CONNECTION_LOST_CONNECTION_CURRENT_CHANNEL", "user.left.timeout"},
    {"CLIENT_SWITCHED_TO_CURRENT_CHANNEL_APPEARS", "user.joined"},
    {"CLIENT_SWITCHED_TO_CURRENT_CHANNEL_STAYS", "user.joined"},
    {"CLIENT_SWITCHED_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left"},
    {"CLIENT_SWITCHED_FROM_CURRENT_CHANNEL_STAYS", "user.left"},
    {"CLIENT_MOVED_TO_CURRENT_CHANNEL_APPEARS", "user.joined.moved"},
    {"CLIENT_MOVED_TO_CURRENT_CHANNEL_STAYS", "user.moved"},
    {"CLIENT_MOVED_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left.moved"},
    {"CLIENT_MOVED_FROM_CURRENT_CHANNEL_STAYS", "user.left.moved"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_TO_CURRENT_CHANNEL_APPEARS", "user.joined.kicked"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_TO_CURRENT_CHANNEL_STAYS", "user.joined.kicked"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_FROM_CURRENT_CHANNEL_DISAPPEARS", "user.left.kicked.channel"},
    {"CLIENT_WAS_KICKED_FROM_CHANNEL_FROM_CURRENT_CHANNEL_STAYS", "user.left.kicked.channel"},
    {"CLIENT_WAS_KICKED_FROM_SERVER_CURRENT_CHANNEL", "user.left.kicked.server"},
    {"CLIENT_WAS_BANNED_CURRENT_CHANNEL", "user.left.banned"},
    {"CLIENT_WAS_BANNED_SERVER", "user.left.banned"},
    {"YOU_SWITCHED_CHANNEL", "channel.joined"},
    {"YOU_WERE_MOVED_TO_DIFFERENT_CHANNEL", "user.moved.self"},
    {"YOU_WERE_KICKED_FROM_SERVER", "server.kicked"},
    {"YOU_WERE_KICKED_FROM_CHANNEL", "channel.kicked"},
    {"YOU_WERE_BANNED", "connection.banned"},
    {"YOU_SERVERGROUP_ADDED_BY_USER", "group.server.assigned.self"},
    {"YOU_SERVERGROUP_REMOVED_BY_USER", "group.server.revoked.self"},
    {"YOU_CHANNELGROUP_CHANGED_BY_USER", "group.channel.changed.self"},
    {"CHAT_SENT_MESSAGE", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE", "message.received"},
    {"CHAT_SENT_MESSAGE_CLIENT", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_CLIENT", "message.received"},
    {"CHAT_SENT_MESSAGE_CHANNEL", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_CHANNEL", "message.received"},
    {"CHAT_SENT_MESSAGE_SERVER", "message.sent"},
    {"CHAT_RECEIVED_MESSAGE_SERVER", "message.received"},
    {"CLIENT_RECORDING_START", "recording.started"},
    {"CLIENT_RECORDING_STOP", "recording.stopped"},
    {"CLIENT_RECORDING_IN_CHANNEL", "recording.active"},
    {"SOUND_CAPTURE_MUTED", "microphone.muted"},
    {"SOUND_CAPTURE_UNMUTED", "microphone.activated"},
    {"SOUND_PLAYBACK_MUTED", "sound.muted"},
    {"SOUND_PLAYBACK_UNMUTED", "sound.activated"},
    {"STATUS_SET_AWAY", "away_activated"},
    {"STATUS_SET_PRESENT", "away_deactivated"},
};

// Events that sound like another one while a pack has nothing of their own.
constexpr std::pair<std::string_view, std::string_view> stand_ins[] = {
    {"server.edited.self", "server.edited"},
    {"connection.banned", "user.banned"},
    {"group.server.assigned.self", "group.server.assigned"},
    {"group.server.revoked.self", "group.server.revoked"},
    {"group.channel.changed.self", "group.channel.changed"},
};

// What else may be played for an event: another event's file, then the first of these that exists.
struct Fallback {
    std::string_view event;
    // If this event has a file in the mapping, that file is tried before the ones in `files`.
    std::string_view like;
    std::vector<std::string_view> files;
};
// No row's `like` is the `event` of another row, so the order of the rows does not change the
// result. A new row that breaks this would make it matter.
const std::vector<Fallback> fallbacks = {
    {"sound.test", "", {"testsound.wav", "connected.wav", "3d_test.wav"}},
    {"user.moved.self",
     "user.moved",
     {"you_were_moved.wav", "neutral_moved_tocurrentchannel_staysinview.wav", "neutral_moved_tocurrentchannel.wav"}},
    {"user.joined.moved",
     "user.moved",
     {"neutral_moved_tocurrentchannel_staysinview.wav", "neutral_moved_tocurrentchannel.wav",
      "neutral_moved_tocurrentchannel_appears.wav"}},
    {"user.banned", "connection.banned", {"you_were_banned.wav"}},
    {"whisper.received", "", {"whisper.received.wav", "whisper_notify.wav", "special_whisper_notify.wav"}},
};

struct IniEntry {
    std::string section; // in lower case
    // Key and value are views into the settings text, which must outlive the entry. The section is
    // a copy because it is lowered.
    std::string_view key;
    std::string_view value;
};

std::vector<IniEntry> ini_entries(std::string_view settings)
{
    std::vector<IniEntry> entries;
    std::string section;
    // Bounds the copy made for each entry. The sections asked for, "info" and "soundfiles", have 4
    // and 10 characters, so a name cut to 16 cannot be mistaken for either.
    constexpr std::size_t longer_than_any = 16; // of those that are read
    for (std::string_view line : split(settings, '\n')) {
        line = trim(line);
        const std::size_t equals = line.find('=');
        if (line.empty() || line[0] == '#' || line[0] == ';')
            continue;
        // A section holds until the next header, and lines before the first header get an empty
        // one. A line that is neither a header nor has a "=" is dropped.
        if (line.size() >= 2 && line.starts_with('[') && line.ends_with(']'))
            section = lower(line.substr(1, std::min(line.size() - 2, longer_than_any)));
        else if (equals != line.npos)
            entries.push_back({section, trim(line.substr(0, equals)), trim(line.substr(equals + 1))});
    }
    return entries;
}

// `play("FILE")`, with anything after it. Only the first "play" counts.
std::optional<std::string> played_file(std::string_view value)
{
    // The search ignores case, but the file name is cut from the original value and keeps its own.
    const std::size_t start = ascii_lower(value).find("play");
    if (start == value.npos)
        return {};
    std::string_view rest = value.substr(start + 4);
    // Skips blanks, then takes `wanted` off the front of `rest`. On a mismatch `rest` stays as it
    // was, and the callers give up.
    auto expect = [&rest](char wanted) {
        const std::string_view inked = trim(rest);
        if (!inked.starts_with(wanted))
            return false;
        // `inked` lies within `rest`, so the distance of their starts is the number of blanks.
        // With two blanks before "(", 3 characters are removed.
        rest.remove_prefix(inked.data() - rest.data() + 1);
        return true;
    };
    if (!expect('(') || !expect('"'))
        return {};
    const std::size_t end = rest.find('"');
    // A missing closing quote and an empty file name both count as no sound.
    if (end == rest.npos || end == 0)
        return {};
    std::string file(rest.substr(0, end));
    rest.remove_prefix(end + 1);
    return expect(')') ? std::optional(file) : std::nullopt;
}

// Puts "neutral" in place of the client type variable, however it is cased:
// "${clientType}_moved.wav" becomes "neutral_moved.wav". The rest of the name keeps its case, as
// it is copied from `file` and not from the lowered text.
std::string neutral(std::string_view file)
{
    constexpr std::string_view client_type = "${clienttype}";
    const std::string lowered = ascii_lower(file);
    std::string plain;
    std::size_t done = 0;
    for (std::size_t place; (place = lowered.find(client_type, done)) != lowered.npos;) {
        plain.append(file.substr(done, place - done)).append("neutral");
        done = place + client_type.size();
    }
    return plain.append(file.substr(done));
}

// In the order of the known keys' first lines; the last line for a key gives its file.
std::vector<std::pair<std::string, std::string>> play_lines(std::string_view settings)
{
    // A vector and not a map, because the order matters later: of two keys for one event, the
    // earlier one with an existing file wins.
    std::vector<std::pair<std::string, std::string>> lines;
    for (const IniEntry& entry : ini_entries(settings)) {
        const auto file = entry.section == "soundfiles" ? played_file(entry.value) : std::nullopt;
        if (!file)
            continue;
        // The key is a view with no terminating zero, so its length must be passed along.
        const std::string key = take_text(g_utf8_strup(entry.key.data(), gssize(entry.key.size())));
        constexpr auto key_of = &std::pair<std::string_view, std::string_view>::first;
        // Unknown keys end here, so the lines returned all have a row in the table.
        if (std::ranges::find(teamspeak_keys, key, key_of) == std::end(teamspeak_keys))
            continue;
        auto known = std::ranges::find(lines, key, &std::pair<std::string, std::string>::first);
        if (known != lines.end())
            known->second = neutral(*file);
        else
            lines.emplace_back(key, neutral(*file));
    }
    return lines;
}

// The name under which the file is there: as given, or its last part alone.
std::optional<std::string> find_file(const fs::path& folder, std::string_view name)
{
    const auto relative = platform::safe_relative(name);
    if (relative && store::is_file(folder / *relative))
        return std::string(name);
    // Covers settings that name a subfolder while the sounds lie flat: "sounds/a.wav" is found as
    // "a.wav".
    if (relative && store::is_file(folder / relative->filename()))
        return relative->filename();
    return {};
}

// Without its sound extension; nothing for other files.
std::optional<std::string> sound_stem(const std::string& name)
{
    // The ending may be in any case and the stem keeps its own: "Join.WAV" gives "Join".
    for (std::string_view ending : {".wav", ".ogg", ".mp3"})
        if (ascii_lower(name).ends_with(ending))
            return name.substr(0, name.size() - ending.size());
    return {};
}

void fill_in(SoundMapping& mapping, const Fallback& fallback, const fs::path& folder)
{
    if (mapping.contains(fallback.event))
        return;
    // A copy, since the shared table must not change when the other event's file is put in front.
    std::vector<std::string_view> candidates = fallback.files;
    // The candidate is a view of a string inside `mapping`. It stays valid when the new event is
    // added, because a std::map does not move its entries.
    if (const auto like = mapping.find(fallback.like); like != mapping.end())
        candidates.insert(candidates.begin(), like->second);
    for (std::string_view candidate : candidates)
        if (auto file = find_file(folder, candidate)) {
            mapping.emplace(fallback.event, *file);
            return;
        }
}

} // namespace

IniInfo parse_ini_info(std::string_view settings)
{
    IniInfo info;
    for (const auto& [section, key, value] : ini_entries(settings)) {
        // An empty value is skipped, so "name=" keeps the default name. If a field occurs more
        // than once, the last value that is not empty counts.
        if (section != "info" || value.empty())
            continue;
        const std::string name = lower(key);
        if (name == "name")
            info.name = short_name(value);
        else if (name == "author")
            info.author = short_note(value);
        else if (name == "version")
            info.version = short_note(value);
    }
    return info;
}

SoundMapping map_loose_files(const fs::path& folder)
{
    SoundMapping mapping;
    for (const fs::path& path : platform::entries_of(folder)) {
        const std::string name = path.filename();
        // Leaves out a bare ".wav", stems with a backslash and names that are not valid UTF-8.
        // "user.joined.wav" gets the key "user.joined"; if an ".ogg" of that stem exists too, the
        // one listed later stays.
        if (const auto stem = sound_stem(name);
            stem && !stem->empty() && !stem->contains('\\') && valid_utf8(name) == name)
            mapping[*stem] = name;
    }
    return mapping;
}

SoundMapping build_mapping_from_ini(std::string_view settings, const fs::path& folder)
{
    SoundMapping mapping;
    for (const auto& [key, file] : play_lines(settings)) {
        const auto row = std::ranges::find(teamspeak_keys, key, &std::pair<std::string_view, std::string_view>::first);
        // An event counts as taken only once a file was found. If CHANNEL_MOVED_BY_YOU names a
        // missing file, CHANNEL_MOVED_BY_OTHER can still supply "channel.moved".
        if (row != std::end(teamspeak_keys) && !mapping.contains(row->second))
            if (auto found = find_file(folder, file))
                mapping.emplace(row->second, *found);
    }
    // Runs before the fallbacks, so "user.banned" takes the file of "connection.banned" here
    // before its own list is tried. emplace leaves an event alone that has a file already.
    for (const auto& [from, to] : stand_ins)
        if (const auto known = mapping.find(from); known != mapping.end())
            mapping.emplace(to, known->second);
    for (const Fallback& fallback : fallbacks)
        fill_in(mapping, fallback, folder);
    // A loose file counts when its stem looks like an event, which means a dot or one of the two
    // names without any. "connected.wav" is ignored here, though a fallback may still use it.
    for (const auto& [stem, name] : map_loose_files(folder))
        if (stem.contains('.') || stem == "away_activated" || stem == "away_deactivated")
            mapping.emplace(stem, name);
    // Comes last to catch what any of the passes brought in. Both the event and the file name are
    // tested, so such a sound is dropped even where it serves another event.
    std::erase_if(mapping, [](const auto& entry) {
        constexpr std::string_view unwanted = "whisperlist_is_empty";
        return entry.first == "whisper.list.empty" || lower(entry.first).contains(unwanted)
            || lower(entry.second).contains(unwanted);
    });
    return mapping;
}

} // namespace orvane_yorn::features::content
