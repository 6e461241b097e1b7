#include "features/forum/login.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "features/forum/signature.hpp"
#include "features/short_texts.hpp"

namespace orvane_yorn::features::forum {
namespace {

bool is_object_text(std::string_view text)
{
    return trim(text).starts_with('{');
}

std::optional<std::int64_t> whole_number(const json& value)
{
    if (value.is_string())
        return parse_integer(value.get_ref<const std::string&>());
    const bool fits = value.is_number_unsigned() ? value.get<std::uint64_t>() <= INT64_MAX : value.is_number_integer();
    return fits ? std::optional(value.get<std::int64_t>()) : std::nullopt;
}

bool has_premium(const json& data)
{
    const json& groups = member(data, "user_groups");
    auto is_five = [](const json& group) { return group.is_number() ? group.get<double>() == 5 : group == "5"; };
    return boolean(data, "is_premium") || (groups.is_array() && std::ranges::any_of(groups, is_five));
}

} // namespace

std::string auth_key_in(const json& reply)
{
    return first_inked({text(reply, "auth-key"), text(reply, "auth_key"), text(reply, "key")});
}

std::string decode_raw(const json& raw)
{
    const std::string decoded = from_loose_base64(text(raw, bare));
    return valid_utf8(decoded) == decoded && is_object_text(decoded) ? decoded : "";
}

std::optional<Login> read_login(const json& document)
{
    if (!document.is_object())
        return {};
    const json& raw = member(document, "raw");
    const json& identity = member(document, "identity");
    std::string data = text(document, "forumData");
    if (!is_object_text(data))
        data = decode_raw(member(raw, "raw"));

    Login login{.auth_key = first_inked({text(document, "token"), text(document, "authKey"), auth_key_in(raw)}),
                .username = text(identity, "username"),
                .data = parse_json(data).value_or(json())};
    const json& stored_id = member(identity, "userId");
    login.user_id = whole_number(member(login.data, "user_id"))
                        .value_or(stored_id.is_string() ? 0 : whole_number(stored_id).value_or(0));
    login.is_staff = boolean(login.data, "is_staff");
    return login;
}

json identity_record(const Login& login, const Badges& badges)
{
    json record = {{"username", short_name(opt_text(login.data, "user_name").value_or(login.username))},
                   {"userId", login.user_id},
                   {"verified", true},
                   {"isStaff", login.is_staff},
                   {"isPremium", has_premium(login.data)},
                   {"badges", badges.display()}};
    for (const char* name : {"email", "user_email", "mail", "user_mail", "e_mail"})
        if (const std::string address = trimmed(text(login.data, name)); address.contains('@')) {
            record["email"] = short_note(address);
            break;
        }
    if (const std::string picture = text(login.data, "avatar_url"); !trim(picture).empty())
        record["avatarUrl"] = picture;
    return record;
}

} // namespace orvane_yorn::features::forum
