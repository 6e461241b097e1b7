/*
 * Translates between a server's variables and the form in which they are edited.
 * editable_server_properties fills in a value for each property in its lists, with fallbacks where
 * the server gave none; server_edit_params turns a form into command parameters and drops what
 * can't be sent. Both use the full property names as keys, so a record can come back as a form
 * without renaming. The password is treated apart in both directions.
 */
#include "features/info/model/server.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "features/info/model/values.hpp"

#include <algorithm>

namespace orvane_yorn::features::info::model {
namespace {

const std::string prefix = "virtualserver_";

constexpr const char* texts[] = {
    "unique_identifier",  "welcomemessage", "hostmessage",        "hostbanner_gfx_url", "hostbanner_url",
    "hostbutton_tooltip", "hostbutton_url", "hostbutton_gfx_url", "name_phonetic",
};

// With what they are when the server doesn't say.
constexpr std::pair<const char*, std::int64_t> integers[] = {
    {"maxclients", 32},
    {"reserved_slots", 0},
    {"hostmessage_mode", 0},
    {"hostbanner_gfx_interval", 0},
    {"hostbanner_mode", 0},
    {"max_upload_total_bandwidth", -1},
    {"upload_quota", -1},
    {"max_download_total_bandwidth", -1},
    {"download_quota", -1},
    {"antiflood_points_tick_reduce", 25},
    {"antiflood_points_needed_command_block", 150},
    {"antiflood_points_needed_ip_block", 300},
    {"needed_identity_security_level", 8},
    {"codec_encryption_mode", 0},
    {"default_server_group", 0},
    {"default_channel_group", 0},
    {"default_channel_admin_group", 0},
    {"complain_autoban_count", 0},
    {"complain_autoban_time", 0},
    {"complain_remove_time", 0},
    {"min_clients_in_channel_before_forced_silence", 0},
    {"channel_temp_delete_delay_default", 60},
};

// On unless the server says "0", so a switch that it doesn't mention shows as on.
constexpr const char* log_switches[] = {"log_client", "log_channel",     "log_server",
                                        "log_query",  "log_permissions", "log_filetransfer"};

// Names travel unescaped, so one with a blank or a "|" would change the command.
bool is_sendable(std::string_view key)
{
    // The password is kept out here because server_edit_params adds it by itself; through the loop
    // it would go out as typed, and an empty one would be sent too.
    return !key.empty() && std::ranges::all_of(key, [](char c) { return g_ascii_isalnum(c) || c == '_'; })
        && key != "return_code" && key != "connectionId" && key != "virtualserver_password"
        && key != "virtualserver_unique_identifier";
}

// No answer for null, arrays and objects, so server_edit_params skips them.
std::optional<std::string> sent_text(std::string_view key, const json& value)
{
    if (value.is_string())
        return value.get<std::string>();
    if (value.is_boolean())
        return flag01(value == true);
    if (!value.is_number())
        return {};
    const std::int64_t whole = *integer(value, bare);
    // Cut to an unsigned 32-bit number: a form's -1 goes out as 4294967295.
    if (key == "virtualserver_icon_id")
        return std::to_string(std::uint32_t(whole));
    // Whole numbers keep all their digits. Unsigned ones above INT64_MAX don't fit `whole` and go
    // by way of double, as fractions such as -18.5 do.
    const bool exact = value.is_number_unsigned() ? value.get<std::uint64_t>() <= INT64_MAX : value.is_number_integer();
    return exact ? std::to_string(whole) : decimal_text(value.get<double>());
}

} // namespace

json editable_server_properties(const Row& variables, const std::string& fallback_name)
{
    const std::string name = prefix + "name", icon = prefix + "icon_id", listed = prefix + "weblist_enabled";
    const std::string dimming = prefix + "priority_speaker_dimm_modificator";
    json record = {
        {name, variables.contains(name) ? arg(variables, name) : fallback_name},
        {prefix + "password", ""},
        {icon, std::uint32_t(num(variables, icon))},
        {dimming, json_number(float_of(variables, dimming, -18))},
        {listed, arg(variables, listed) == "1"},
    };
    for (const char* key : texts)
        record[prefix + key] = arg(variables, prefix + key);
    // The fallback stands in for a number that the server left out: without "maxclients" the
    // record has 32, without a quota -1.
    for (const auto& [key, otherwise] : integers)
        record[prefix + key] = leading_num(variables, prefix + key, otherwise);
    for (const char* key : log_switches)
        record[prefix + key] = arg(variables, prefix + key) != "0";
    return record;
}

Result<link::Parameters> server_edit_params(const json& form)
{
    link::Parameters parameters;
    // An array's items would have the keys "0", "1" and so on, which is_sendable lets through.
    if (form.is_object())
        for (const auto& [key, value] : form.items())
            if (const auto sent = sent_text(key, value); sent && is_sendable(key))
                parameters.emplace_back(key, *sent);
    // None typed leaves the old one, so a sign stands for taking it away.
    if (const std::string password = text(form, "virtualserver_password"); !password.empty())
        parameters.emplace_back("virtualserver_password",
                                password == "-" ? "" : link::password_for("serveredit", password));
    if (parameters.empty())
        return fail("error.nothingToSave");
    return parameters;
}

} // namespace orvane_yorn::features::info::model
