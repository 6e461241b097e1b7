/*
 * Raises the security level of a stored identity by searching for a better key offset. The search
 * works in the pool on a snapshot of the record, and its result is merged in a separate store
 * update that looks the record up again. The answer is the offset that ends up stored, which need
 * not be the one just found.
 */
#include "features/profiles/identities.hpp"
#include "features/profiles/profiles.hpp"
#include "features/profiles/ts3.hpp"

namespace orvane_yorn::features::profiles {
namespace {

using namespace identities;

constexpr unsigned highest_searched_level = 32;
constexpr auto search_time = 120s;

// Another tab may have found a better offset meanwhile.
Reply keep_the_better(Doc& doc, const std::string& id, identity::FoundOffset found)
{
    StoredIdentity* record = doc.find(id);
    if (!record)
        return not_found();
    // Only a strictly higher level replaces a stored offset: with 24 stored and 24 found, the old
    // offset stays and is answered.
    if (!record->key_offset || found.security_level > record->security_level) {
        record->key_offset = found.key_offset;
        record->security_level = found.security_level;
    }
    return json(*record->key_offset);
}

} // namespace

Task<Result<std::uint64_t>> improve_security_level(App* app, std::string id, unsigned level)
{
    const StoredIdentity record = CO_TRY(find_record(*app, id));
    const identity::Identity key = CO_TRY(ts3::parse_key(record.private_key));
    // This comes before the limit, so a record already at level 40 still answers a request for 40.
    // A record without an offset is searched whatever level it claims.
    if (record.key_offset && record.security_level >= level)
        co_return *record.key_offset;
    // The limit also keeps the cast to uint8_t below exact: 264 would turn into 8.
    if (level > highest_searched_level)
        co_return fail("error.securityLevelTooHigh", {{"level", level}});

    // Nobody waits for it any more once the connection is given up.
    struct Search : std::stop_source {
        // Destroying the suspended coroutine destroys this local too, which is how the search
        // learns that it was given up.
        ~Search() { request_stop(); }
    } running;
    auto search = [public_key = key.public_key, level, given_up = running.get_token()] {
        return identity::search_offset(
            public_key, {.target_level = std::uint8_t(level), .time_limit = search_time, .given_up = given_up});
    };
    const std::optional<identity::FoundOffset> found = co_await on(app->pool, search);
    if (!found)
        co_return fail("error.securityLevelTooSlow", {{"level", level}});
    json offset = CO_TRY(co_await update(app, [id, found](Doc& doc) { return keep_the_better(doc, id, *found); }));
    co_return offset.get<std::uint64_t>();
}

} // namespace orvane_yorn::features::profiles
