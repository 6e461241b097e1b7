#include "features/activity/settings.hpp"

#include "base/payload.hpp"
#include "store/store.hpp"

namespace orvane_yorn::features::activity {

json ActivityPrefs::to_json() const
{
    return {{"share", share}, {"games", games}, {"music", music}};
}

ActivityPrefs read_prefs(const store::Store& store)
{
    const auto text = store.read_text(store::settings_document);
    const std::optional<json> document = text && *text ? parse_json(**text) : std::nullopt;
    const bool is_missing = text && !*text;
    if (!is_missing && !document)
        return {.share = false, .games = false, .music = false};
    const json& stored = member(document.value_or(json()), "activity");
    return {boolean(stored, "share", true), boolean(stored, "games", true), boolean(stored, "music", true)};
}

} // namespace orvane_yorn::features::activity
