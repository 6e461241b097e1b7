/*
 * Brings badge lists from the service, the login and the store into one JSON shape, and keeps the
 * owned, the equipped and the permanent ones apart. Lists from outside pass through
 * normalize_badges, which drops entries without an id, fills gaps and sorts. To equip,
 * equip_request first filters the wanted ids, then apply_response takes in the service's reply,
 * and apply_equip puts the sent choice over it. The lists that result are shown by display and
 * state, and encode_client_badges packs them into a short text for voice servers.
 */
#include "features/forum/badges.hpp"

#include "base/number.hpp"
#include "base/pattern.hpp"
#include "base/payload.hpp"
#include "base/sort.hpp"
#include "base/text.hpp"
#include "features/short_texts.hpp"

#include <cmath>
#include <fmt/format.h>
#include <set>

namespace orvane_yorn::features::forum {
namespace {

constexpr std::size_t longest_text = 400;

std::int64_t id_of(const json& badge)
{
    const json& id = member(badge, "id");
    // A larger unsigned number would turn negative as a signed one. Here 0 stands for "no id",
    // which positive() doesn't let a whole number be.
    if (id.is_number_unsigned() && id.get<std::uint64_t>() > INT64_MAX)
        return 0;
    return id.is_number_integer() ? id.get<std::int64_t>() : 0;
}

// A text, or a number's JSON text, of the first member that has one.
std::optional<std::string> words_of(const json& object, std::initializer_list<const char*> names)
{
    for (const char* name : names) {
        const json& value = member(object, name);
        if (value.is_string())
            return value.get<std::string>();
        if (value.is_number())
            return to_text(value);
    }
    return {};
}

// Above 0, and cut to a whole number.
std::optional<std::int64_t> positive(const json& value, bool with_blanks)
{
    std::optional<double> number;
    if (value.is_number())
        number = value.get<double>();
    else if (value.is_string())
        number = parse_decimal(with_blanks ? trim(value.get_ref<const std::string&>())
                                           : std::string_view(value.get_ref<const std::string&>()));
    return number && std::isfinite(*number) && *number > 0 ? std::optional(saturate(*number)) : std::nullopt;
}

std::optional<json> normalize(const json& source, const std::string& site, bool full)
{
    const auto id = source.is_object() ? positive(member(source, "id"), true) : std::nullopt;
    if (!id)
        return {};
    // A name that is there but empty ends the search in words_of, so the slug doesn't step in:
    // {"id": 7, "name": "", "slug": "x"} becomes "Badge 7".
    std::string name = short_name(trim(words_of(source, {"name", "slug"}).value_or("")));
    std::string image = trimmed(words_of(source, {"image_url", "imageUrl"}).value_or(""));
    json badge = {
        {"id", *id},
        {"name", name.empty() ? fmt::format("Badge {}", *id) : std::move(name)},
        {"imageUrl", image.empty() ? fmt::format("{}/uploads/badges/badge-{}.png", site, *id) : std::move(image)}};
    if (const auto slug = words_of(source, {"slug"}))
        badge["slug"] = *slug;
    // Left out if unusable, and normalize_badges then sorts the badge behind those with a slot.
    if (const auto slot = positive(member(source, "slot"), false))
        badge["slot"] = *slot;
    if (const auto description = words_of(source, {"description"}); full && description)
        badge["description"] = short_note(*description);
    if (const auto redeemed = words_of(source, {"redeemed_at", "redeemedAt"}); full && redeemed)
        badge["redeemedAt"] = short_note(*redeemed);
    return badge;
}

const json& list_in(const json& object [[clang::lifetimebound]], const char* name)
{
    // Static, because a reference is returned and a local array would be gone. Otherwise the
    // result points into `object`, which must outlive it.
    static const json none = json::array();
    const json& list = member(object, name);
    return list.is_array() ? list : none;
}

json only(const json& badges, bool permanent)
{
    json kept = json::array();
    for (const json& badge : badges)
        if (is_permanent(badge) == permanent)
            kept.push_back(badge);
    return kept;
}

std::set<std::int64_t> ids_of(const json& badges)
{
    std::set<std::int64_t> ids;
    for (const json& badge : badges)
        ids.insert(id_of(badge));
    return ids;
}

void add_new(json& list, const json& more)
{
    // The first badge with an id wins, against `list` as well as within `more`. Badges without a
    // usable id all count as 0, so one of them at most is in the result.
    std::set<std::int64_t> known = ids_of(list);
    for (const json& badge : more)
        if (known.insert(id_of(badge)).second)
            list.push_back(badge);
}

std::string image_type(std::string_view address)
{
    // Query and fragment go first, so that their dots don't count: "a.JPEG?v=1.2" gives "jpg".
    address = address.substr(0, address.find_first_of("?#"));
    const std::string ending = ascii_lower(address.substr(address.rfind('.') + 1));
    if (ending == "jpeg")
        return "jpg";
    const bool known = ending == "gif" || ending == "svg" || ending == "jpg" || ending == "webp";
    // Without any dot, rfind gives npos, and adding 1 makes it 0, so `ending` is the whole
    // address. The check for a dot keeps a bare "gif" from passing as an ending.
    return known && address.contains('.') ? ending : "png";
}

// Without the signs that separate items and their parts.
std::string label(const json& badge)
{
    std::string name = text(badge, "name");
    if (name.empty())
        name = text(badge, "slug");
    std::erase_if(name, [](char c) { return c == ',' || c == ':' || c == '='; });
    const std::string joined = respaced(name, "_");
    // An empty label would look like the brief form in encode_client_badges, so a name made only
    // of separators becomes "b".
    return joined.empty() ? "b" : cut_chars(joined, 32);
}

} // namespace

json normalize_badges(const json& list, const std::string& site, bool full)
{
    std::vector<json> badges;
    if (list.is_array())
        for (const json& source : list)
            if (auto badge = normalize(source, site, full))
                badges.push_back(std::move(*badge));
    // By slot, then by id; those without a slot come last. Id 9 in slot 1, id 3 without one and id
    // 5 in slot 2 come out as 9, 5, 3.
    sort_by(badges, [](const json& badge) {
        return std::pair(badge.contains("slot") ? badge["slot"].get<std::int64_t>() : INT64_MAX, id_of(badge));
    });
    return badges;
}

bool is_permanent(const json& badge)
{
    // An underscore belongs to a word, so "my_team" has no boundary before "team" and doesn't
    // match, while "dvk_team" does through the second half. The text is lowered first, as the
    // pattern has only small letters.
    static const Pattern team(R"(\b(team|staff|stuff)\b|(dvk|orvane|orvy)[ _-]?team)");
    return team.matches(lower(text(badge, "slug") + " " + text(badge, "name")));
}

json Badges::display() const
{
    json shown = json::array();
    // Permanent ones go first, so a badge in both lists is shown once, and the cut in
    // encode_client_badges hits the others before them.
    add_new(shown, permanent);
    add_new(shown, equipped);
    return shown;
}

json Badges::state(const json& redeemed) const
{
    json view = {{"badges", display()}, {"equipMax", equip_max}, {"permanentBadges", permanent}};
    view["owned"] = owned.empty() ? view["badges"] : owned;
    if (!redeemed.is_null())
        view["redeemed"] = redeemed;
    return view;
}

std::vector<std::int64_t> Badges::equip_request(const std::vector<std::int64_t>& wanted) const
{
    const std::set<std::int64_t> always = ids_of(permanent);
    std::vector<std::int64_t> ids;
    // Permanent badges are shown anyway and take no place: with a limit of 2 and 1 permanent, the
    // wish 1, 5, 6, 7 becomes 5, 6.
    for (std::int64_t id : wanted)
        if (!always.contains(id) && std::int64_t(ids.size()) < equip_max)
            ids.push_back(id);
    return ids;
}

json Badges::apply_response(const json& reply, const std::string& site, bool is_staff)
{
    const json shown = normalize_badges(member(reply, "badges"), site, true);
    json all = normalize_badges(member(reply, "owned"), site, true);
    const json& most = member(reply, reply.contains("equip_max") ? "equip_max" : "equipMax");
    if (most.is_number() && most.get<double>() > 0)
        equip_max = saturate(most.get<double>());
    // A limit such as 0.5 passes the check above and is cut to 0; at least one badge can always be
    // equipped.
    equip_max = std::max<std::int64_t>(equip_max, 1);

    // An empty or absent list doesn't erase what is known. Only when nothing is known do the shown
    // badges stand in.
    if (!all.empty())
        owned = std::move(all);
    else if (owned.empty())
        owned = shown;
    if (member(reply, "badges").is_array()) { // a reply without them says nothing of what is shown
        permanent = only(shown, true);
        // For staff whose reply shows no permanent badge, those they own are taken, so they appear
        // all the same.
        if (permanent.empty() && is_staff)
            permanent = only(owned, true);
        const std::set<std::int64_t> always = ids_of(permanent);
        equipped = json::array();
        for (const json& badge : shown)
            if (!always.contains(id_of(badge)) && std::int64_t(equipped.size()) < equip_max)
                equipped.push_back(badge);
    }

    const json& given = member(reply, "redeemed");
    // One object or a list may come; either way only the first badge after sorting is passed on.
    const json redeemed = normalize_badges(given.is_object() ? json::array({given}) : given, site, true);
    json view = state(redeemed.empty() ? json() : redeemed[0]);
    view["owned"] = owned;
    return view;
}

json Badges::apply_equip(const std::vector<std::int64_t>& sent, const json& view)
{
    std::map<std::int64_t, const json*> known;
    // Later lists overwrite earlier ones, so a badge in the view's "badges" wins over the same id
    // in `owned`. The map points into these lists, so they must stay unchanged until `chosen` is
    // filled.
    for (const json* list : {&std::as_const(owned), &list_in(view, "owned"), &list_in(view, "badges")})
        for (const json& badge : *list)
            known[id_of(badge)] = &badge;
    json chosen = json::array();
    for (std::size_t place = 0; place < sent.size(); ++place)
        if (const auto badge = known.find(sent[place]); badge != known.end()) {
            chosen.push_back(*badge->second);
            // Slots count from 1 by the place in the request. An unknown id leaves a gap: for 5,
            // 8, 9 without 8, the slots are 1 and 3.
            chosen.back()["slot"] = place + 1;
        }
    equipped = std::move(chosen);
    if (const json& always = list_in(view, "permanentBadges"); !always.empty())
        permanent = always;
    json result = state(member(view, "redeemed"));
    if (owned.empty())
        result["owned"] = list_in(view, "owned");
    return result;
}

Badges badges_of_login(std::int64_t user_id, const json& signed_data, const std::string& site)
{
    // Not in full: descriptions and dates of redeeming are left out here.
    const json all = normalize_badges(member(signed_data, "badges"), site, false);
    return {.owned = all, .equipped = only(all, false), .permanent = only(all, true), .user_id = user_id};
}

json to_store(const Badges& badges)
{
    return {{"userId", badges.user_id},
            {"owned", badges.owned},
            {"equipped", badges.equipped},
            {"permanentBadges", badges.permanent},
            {"equipMax", badges.equip_max}};
}

std::optional<Badges> from_store(const json& document)
{
    const json& user = member(document, "userId");
    // Without a usable user the document can't be matched to a login, so none of it is used.
    // Broken lists, in contrast, just count as empty.
    if (!user.is_number_integer() || (user.is_number_unsigned() && user.get<std::uint64_t>() > INT64_MAX))
        return {};
    // Filled by position, so the order must match the members of Badges.
    Badges badges{list_in(document, "owned"), list_in(document, "equipped"), list_in(document, "permanentBadges"),
                  user.get<std::int64_t>()};
    const json& most = member(document, "equipMax");
    // A missing or unusable limit leaves the default in place.
    if (most.is_number_integer() && (!most.is_number_unsigned() || most.get<std::uint64_t>() <= INT64_MAX))
        badges.equip_max = std::max<std::int64_t>(most.get<std::int64_t>(), 1);
    return badges;
}

std::string encode_client_badges(const json& badges)
{
    if (badges.empty())
        return "";
    std::vector<std::string> full, brief;
    for (const json& badge : badges) {
        const std::string type = image_type(text(badge, "imageUrl"));
        full.push_back(fmt::format("{}:{}:{}", id_of(badge), label(badge), type));
        brief.push_back(fmt::format("{}::{}", id_of(badge), type));
    }
    // A full item looks like "5:Top_Fan:png" and a brief one like "5::png". If the full text
    // exceeds 400 characters, all items become brief, and what is still too long is cut at the
    // end.
    const std::string all = "dvk=" + join(full, ",");
    return count_chars(all) <= longest_text ? all : cut_chars("dvk=" + join(brief, ","), longest_text);
}

} // namespace orvane_yorn::features::forum
