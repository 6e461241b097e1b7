/*
 * Translates between a channel's properties as the server names them and the JSON of the
 * information panel and the channel editor. Rows become records through small readers that tell a
 * property that is off from one that is absent. In the other direction channel_property_params
 * walks a table of editor members, each with a function that yields the properties to send.
 * Nothing is kept between calls.
 */
#include "features/info/model/channel.hpp"

#include "base/payload.hpp"
#include "base/sort.hpp"
#include "base/text.hpp"
#include "features/info/model/values.hpp"
#include "session/node_ids.hpp"
#include "tree/order.hpp"

#include <algorithm>

namespace orvane_yorn::features::info::model {
namespace {

// They stand in when a row doesn't name its codec or quality. The panel and the editor share them,
// so both show the same for such a row.
constexpr std::int64_t usual_codec = 4, usual_quality = 6;

std::string codec_label(const Row& row)
{
    // The position in the array is the codec's number, so the order must not change: 4 is "Opus
    // Voice".
    constexpr std::array names = {"Speex Narrowband", "Speex Wideband", "Speex Ultra-Wideband",
                                  "CELT Mono",        "Opus Voice",     "Opus Music"};
    const std::int64_t codec = leading_num(row, "channel_codec", usual_codec);
    // Both ends are checked before indexing, because the number comes from the server: 5 gives
    // "Opus Music", 9 gives "Codec 9".
    const std::string name = codec >= 0 && codec < std::ssize(names) ? names[codec] : fmt::format("Codec {}", codec);
    return fmt::format("{} (Qualität {})", name, leading_num(row, "channel_codec_quality", usual_quality));
}

json labels(const Row& row)
{
    json list = json::array();
    if (flag(row, "channel_flag_default"))
        list.push_back("Standard");
    // Permanent wins if both flags are set. "Temporär" needs the permanent flag to be present and
    // off; a row that doesn't carry it gets no label instead of a wrong one.
    if (flag(row, "channel_flag_permanent"))
        list.push_back("Permanent");
    else if (flag(row, "channel_flag_semi_permanent"))
        list.push_back("Semi-Permanent");
    else if (row.contains("channel_flag_permanent"))
        list.push_back("Temporär");
    if (flag(row, "channel_flag_password"))
        list.push_back("Passwort");
    if (row.contains("channel_codec_is_unencrypted"))
        list.push_back(flag(row, "channel_codec_is_unencrypted") ? "Unverschlüsselt" : "Verschlüsselt");
    return list;
}

// An absent property isn't "off": it gives false here, just as one that is set does.
bool is_switched_off(const Row& row, std::string_view property)
{
    return row.contains(property) && !flag(row, property);
}

// The number counts only when the server has said that the channel is not unlimited; without the
// flag the answer is "unlimited".
json max_clients(const Row& row)
{
    return is_switched_off(row, "channel_flag_maxclients_unlimited") ? json(leading_num(row, "channel_maxclients"))
                                                                     : json("unlimited");
}

// Inherited goes before unlimited, and a row with neither flag counts as unlimited. With both
// flags present and off, a limit of 10 gives 10.
json max_family_clients(const Row& row)
{
    constexpr std::string_view inherited = "channel_flag_maxfamilyclients_inherited";
    constexpr std::string_view unlimited = "channel_flag_maxfamilyclients_unlimited";
    if (flag(row, inherited))
        return "inherited";
    if (flag(row, unlimited) || (!row.contains(inherited) && !row.contains(unlimited)))
        return "unlimited";
    return leading_num(row, "channel_maxfamilyclients");
}

// Unlike labels, this has to settle on one value, so a row without the flags is "temporary".
const char* channel_type(const Row& row)
{
    if (flag(row, "channel_flag_permanent"))
        return "permanent";
    return flag(row, "channel_flag_semi_permanent") ? "semi-permanent" : "temporary";
}

json siblings(const tree::Table& channels, std::int64_t id, std::int64_t parent)
{
    std::vector<const Row*> rows;
    // The channel itself is left out, since it can't be placed after itself.
    for (const Row& row : channels)
        if (channels.id_of(row) != id && tree::parent_of(row) == parent)
            rows.push_back(&row);
    sort_by(rows,
            [](const Row* row) { return std::pair(num(*row, "channel_order"), lower(arg(*row, "channel_name"))); });
    json list = json::array();
    for (const Row* row : rows)
        list.push_back(
            {{"channelId", fmt::format("ch-{}", channels.id_of(*row))}, {"name", arg(*row, "channel_name")}});
    return list;
}

using link::Parameters;

// Both flags are sent each time, so that a change from permanent to semi-permanent also clears the
// old one. "temporary" switches both off.
Parameters lifetime(const json& type)
{
    return {{"channel_flag_permanent", type == "permanent"}, {"channel_flag_semi_permanent", type == "semi-permanent"}};
}

// The flag can only be switched on from here; false sends nothing.
Parameters made_default(const json& value)
{
    return value == true ? Parameters{{"channel_flag_default", "1"}} : Parameters();
}

// The property holds the id of the channel above: "ch-7" sends 7, and an empty node sends 0 for
// the first place. A node that isn't a channel sends nothing, so the position stays.
Parameters order(const json& value)
{
    const std::string node = value_text(value);
    const std::optional<std::int64_t> above = node.empty() ? 0 : session::tree_channel(node);
    return above ? Parameters{{"channel_order", *above}} : Parameters();
}

// The editor asks for "encrypted" while the property says "unencrypted", hence the reversal.
Parameters encryption(const json& value)
{
    return value.is_boolean() ? Parameters{{"channel_codec_is_unencrypted", value == false}} : Parameters();
}

// A limit of 10 switches the unlimited flag off and sends 10; "unlimited" switches it on and sends
// -1. Anything else sends nothing.
Parameters client_limit(const json& limit)
{
    if (!limit.is_number() && limit != "unlimited")
        return {};
    return {{"channel_flag_maxclients_unlimited", !limit.is_number()},
            {"channel_maxclients", limit.is_number() ? value_text(limit) : "-1"}};
}

// All three properties go together, so no flag from an earlier mode is left standing: a number
// switches both off, and a word switches on its own and clears the other.
Parameters family_limit(const json& limit)
{
    if (!limit.is_number() && limit != "unlimited" && limit != "inherited")
        return {};
    return {{"channel_flag_maxfamilyclients_inherited", limit == "inherited"},
            {"channel_flag_maxfamilyclients_unlimited", limit == "unlimited"},
            {"channel_maxfamilyclients", limit.is_number() ? value_text(limit) : "-1"}};
}

// The returned function keeps the bare pointer, so the property has to outlive it; string literals
// do.
auto as(const char* property)
{
    return [property](const json& value) { return Parameters{{property, value_text(value)}}; };
}

} // namespace

json channel_info(const tree::Table& channels, const tree::Table& clients, const std::string& node)
{
    // A node that isn't a channel becomes 0 and is looked up like any other id.
    const std::int64_t id = session::tree_channel(node).value_or(0);
    if (!channels.find(id))
        return nullptr;
    const Row& row = channels[id];
    return {
        {"id", node},
        {"name", arg(row, "channel_name")},
        {"codec", codec_label(row)},
        {"properties", labels(row)},
        {"currentClients", std::ranges::count_if(clients, [&](const Row& it) { return num(it, "cid") == id; })},
        {"maxClients", max_clients(row)},
        {"moderated", leading_num(row, "channel_needed_talk_power") > 0},
        {"topic", arg(row, "channel_topic")},
        {"description", arg(row, "channel_description")},
    };
}

// Besides the ids and the order, return_code is refused, as it belongs to the answer and not to
// the channel.
bool mergeable_channel_key(std::string_view property)
{
    return property != "cid" && property != "pid" && property != "cpid" && property != "return_code"
        && property != "channel_order";
}

json needed_powers_from_rows(const Rows& permissions)
{
    json powers;
    // Each power starts at 0 and is then looked for under either spelling of the keys. If a
    // permission occurs twice, the last row wins.
    for (const auto& [key, permission] : needed_powers) {
        powers[key] = 0;
        for (const Row& row : permissions)
            if (either(row, "permsid", "permname") == permission)
                powers[key] = leading_num(either(row, "permvalue", "value"));
    }
    return powers;
}

json channel_edit_details(const tree::Table& channels, const std::string& node, const Row& row, const Row& mirrored,
                          const json& powers, const std::string& description)
{
    // The reverse of order(): 7 becomes "ch-7", and 0 becomes an empty string.
    const std::int64_t above = num(row, "channel_order");
    // The icon id is cast to 32 bits without sign, so a server's -1 shows as 4294967295. A
    // password counts as set if either row says so.
    return {
        {"channelId", node},
        {"name", arg(row, "channel_name")},
        {"topic", arg(row, "channel_topic")},
        {"description", description},
        {"phoneticName", arg(row, "channel_name_phonetic")},
        {"iconId", std::uint32_t(num(row, "channel_icon_id"))},
        {"channelType", channel_type(row)},
        {"isDefault", flag(row, "channel_flag_default")},
        {"passwordSet", flag(row, "channel_flag_password") || flag(mirrored, "channel_flag_password")},
        {"orderAfterChannelId", above > 0 ? fmt::format("ch-{}", above) : ""},
        {"siblings", siblings(channels, session::tree_channel(node).value_or(0), tree::parent_of(row))},
        {"neededTalkPower", leading_num(row, "channel_needed_talk_power")},
        {"codec", leading_num(row, "channel_codec", usual_codec)},
        {"codecQuality", leading_num(row, "channel_codec_quality", usual_quality)},
        {"encrypted", is_switched_off(row, "channel_codec_is_unencrypted")},
        {"deleteDelay", leading_num(row, "channel_delete_delay", 60)},
        {"maxClients", max_clients(row)},
        {"maxFamilyClients", max_family_clients(row)},
        {"neededPowers", powers},
    };
}

Result<Parameters> channel_property_params(const json& form, std::string_view command)
{
    // The password is prepared for the command before anything is collected, so an unusable one
    // fails the whole form.
    const std::string typed = value_text(member(form, "password")), sent = link::password_for(command, typed);
    // The channel would show a lock and let everybody in.
    if (!typed.empty() && sent.empty())
        return fail("error.channelPasswordUnusable");
    // It is called only if the form has the member. An empty password then sends the flag switched
    // off, while an absent one leaves the channel's password alone. The captured references are
    // used within this function only.
    auto password = [&](const json&) {
        return Parameters{{"channel_password", sent}, {"channel_flag_password", !typed.empty()}};
    };
    const std::pair<const char*, std::function<Parameters(const json&)>> members[] = {
        {"name", as("channel_name")},
        {"topic", as("channel_topic")},
        {"description", as("channel_description")},
        {"phoneticName", as("channel_name_phonetic")},
        {"iconId", as("channel_icon_id")},
        {"password", password},
        {"channelType", lifetime},
        {"isDefault", made_default},
        {"orderAfterChannelId", order},
        {"neededTalkPower", as("channel_needed_talk_power")},
        {"codec", as("channel_codec")},
        {"codecQuality", as("channel_codec_quality")},
        {"encrypted", encryption},
        {"deleteDelay", as("channel_delete_delay")},
        {"maxClients", client_limit},
        {"maxFamilyClients", family_limit},
    };
    Parameters all;
    // The parameters follow the order of the table, not of the form. {"maxClients": 10, "name":
    // "Lobby"} gives channel_name first, then the unlimited flag and the limit.
    for (const auto& [name, properties_for] : members)
        if (const json& value = member(form, name); !value.is_null())
            std::ranges::copy(properties_for(value), std::back_inserter(all));
    return all;
}

} // namespace orvane_yorn::features::info::model
