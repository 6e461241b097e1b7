#include "session/people.hpp"

#include "base/payload.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// Whether it is them; nothing when the row doesn't tell.
std::optional<bool> is(const Person& person, const Row& client)
{
    if (const std::string& present = arg(client, "client_unique_identifier");
        !person.unique_id.empty() && !present.empty())
        return present == person.unique_id;
    if (const std::int64_t present = num(client, "client_database_id"); person.database_id > 0 && present > 0)
        return present == person.database_id;
    return {};
}

Person person_in(const json& payload)
{
    return {.client_id = client_id(payload, "clientId").value_or(0),
            .unique_id = text(payload, "clientUniqueId"),
            .nickname = text(payload, "nickname")};
}

Task<Result<Row>> all_that_is_told(Later<Result<Rows>> answer)
{
    Row client = merge_rows(CO_TRY(co_await answer));
    if (client.empty())
        co_return fail("error.clientGone");
    co_return client;
}

} // namespace

std::vector<Person> people_in(const json& payload)
{
    std::vector<Person> people;
    if (const json& named = member(payload, "people"); named.is_array())
        std::ranges::transform(named, std::back_inserter(people), person_in);
    else if (const json& ids = member(payload, "clientIds"); ids.is_array())
        for (const json& id : ids)
            people.push_back(person_in({{"clientId", id}}));
    return people;
}

Result<std::int64_t> client_now(const Tab& tab, const Person& person)
{
    if (person.unique_id.empty() && person.database_id <= 0)
        return person.client_id;
    if (const Row* holder = tab.clients.find(person.client_id); holder && is(person, *holder).value_or(true))
        return person.client_id;
    auto is_here = [&](const Row& client) { return is(person, client).value_or(false); };
    if (const auto found = std::ranges::find_if(tab.clients, is_here); found != tab.clients.end())
        return tab.clients.id_of(*found);
    if (person.nickname.empty())
        return fail("error.clientGone");
    return fail("error.personGone", {{"name", person.nickname}});
}

Task<std::string> unique_id_of(TabRef tab, std::int64_t client_id)
{
    const Result<Rows> told = co_await tab->ask({.name = "clientgetuidfromclid",
                                                 .parameters = {{"clid", client_id}},
                                                 .gather = {"notifyclientuidfromclid"},
                                                 .is_by_itself = true},
                                                2s);
    co_return told && !told->empty() ? arg(told->front(), "cluid") : "";
}

Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id, Loop::Time patience, bool can_wait)
{
    link::Command question{.name = "clientinfo",
                           .parameters = {{"clid", client_id}},
                           .gather = {"notifyclientinfo", "clientinfo"},
                           .is_by_itself = true,
                           .can_wait = can_wait};
    if (const std::string& known = arg(tab.clients[client_id], "client_unique_identifier"); !known.empty())
        question.about = {{"client_unique_identifier", known}};
    return all_that_is_told(tab.ask(std::move(question), patience));
}

Result<> find_person(const Tab& tab, json& payload)
{
    if (!payload.is_object() || !tab.connected())
        return {};
    const bool is_bot = payload.contains("botId");
    Person person = person_in(payload);
    if (is_bot) {
        person.client_id = client_id(payload, "botId").value_or(0);
        person.database_id = integer(payload, "botDatabaseId").value_or(0);
    }
    if (person.unique_id.empty() && person.database_id <= 0)
        return {};
    const std::int64_t client = TRY(client_now(tab, person));
    if (is_bot)
        payload["botId"] = fmt::format("u-{}", client);
    else
        payload["clientId"] = client;
    return {};
}

} // namespace orvane_yorn::session
