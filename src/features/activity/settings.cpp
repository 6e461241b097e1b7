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
    const bool is_missing = text && !*text;
    const std::optional<json> document = is_missing ? json() : text ? parse_json(**text) : std::nullopt;
    if (!document)
        return {.share = false, .games = false, .music = false};
    const json& stored = member(*document, "activity");
    return {boolean(stored, "share", true), boolean(stored, "games", true), boolean(stored, "music", true)};
}

} // namespace orvane_yorn::features::activity
