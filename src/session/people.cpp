/*
 * Works out which client number stands for a person right now, because numbers pass from one
 * client to another. A person comes from the page's payload or from the row that holds the number.
 * Before a command leaves, the number is compared with the rows in sight, then the person is
 * searched for among them, and last a chat partner's recently told number may serve.
 */
#include "session/people.hpp"

#include "base/payload.hpp"

#include <ranges>

namespace orvane_yorn::session {
namespace {

// Whether it is them; nothing when the row doesn't tell.
std::optional<bool> is(const Person& person, const Row& client)
{
    // The unique id decides alone when both sides have one: a row with another unique id isn't
    // them, even if the database ids agree.
    if (const std::string& present = arg(client, "client_unique_identifier");
        !person.unique_id.empty() && !present.empty())
        return present == person.unique_id;
    if (const std::int64_t present = num(client, "client_database_id"); person.database_id > 0 && present > 0)
        return present == person.database_id;
    return {};
}

// Whether whoever has that number may be meant. A script may have got it from its owner, who has left.
bool may_be_meant(const Tab& tab, const Row& client)
{
    // The partner must have been noted under this very number: having written as 12 doesn't vouch
    // for a script that is 14 now.
    const auto partner = tab.chat_partners.find(arg(client, "client_unique_identifier"));
    const bool has_written = partner != tab.chat_partners.end() && partner->second.client_id == num(client, "clid")
        && !partner->second.is_guess;
    return !is_script(client) || has_written;
}

Task<Result<Row>> all_that_is_told(Later<Result<Rows>> answer)
{
    Row client = merge_rows(CO_TRY(co_await answer));
    if (client.empty())
        co_return fail("error.clientGone");
    co_return client;
}

} // namespace

Person person_with(const Tab& tab, std::int64_t client_id)
{
    const Row& client = tab.clients[client_id];
    return {.client_id = client_id,
            .unique_id = arg(client, "client_unique_identifier"),
            .database_id = num(client, "client_database_id"),
            .nickname = arg(client, "client_nickname")};
}

Person person_in(const Tab& tab, const json& payload)
{
    const std::int64_t number = client_id(payload, "clientId").value_or(0);
    const std::string unique_id = text(payload, "clientUniqueId");
    // Without a unique id the page means whoever holds the number. With one, the number is merely
    // where `client_now` looks first.
    if (unique_id.empty())
        return person_with(tab, number);
    return {.client_id = number, .unique_id = unique_id, .nickname = text(payload, "nickname")};
}

std::vector<Person> people_in(const Tab& tab, const json& payload)
{
    std::vector<Person> people;
    if (const json& named = member(payload, "people"); named.is_array())
        for (const json& person : named)
            people.push_back(person_in(tab, person));
    else if (const json& ids = member(payload, "clientIds"); ids.is_array())
        for (const json& id : ids)
            people.push_back(person_in(tab, {{"clientId", id}}));
    return people;
}

bool is_script(const Row& client)
{
    return num(client, "client_type") == 1;
}

Result<std::int64_t> client_now(const Tab& tab, const Person& person)
{
    // With neither id there is nothing to compare, so the number goes back unchecked, even 0;
    // `number_for_command` turns that down.
    if (person.unique_id.empty() && person.database_id <= 0)
        return person.client_id;
    // A row that tells neither id passes here, while the search below wants a proven match. For
    // number 5 and unique id "a": if row 5 now says "b" and row 9 says "a", the answer is 9.
    if (const Row* holder = tab.clients.find(person.client_id);
        holder && is(person, *holder).value_or(true) && may_be_meant(tab, *holder))
        return person.client_id;
    // What is left of a lost connection stays in sight for a while: of several the newest is alive.
    for (const Row& client : tab.clients | std::views::reverse)
        if (!is_script(client) && is(person, client).value_or(false))
            return tab.clients.id_of(client);
    if (person.nickname.empty())
        return fail("error.clientGone");
    return fail("error.personGone", {{"name", person.nickname}});
}

Result<std::int64_t> number_for_command(Tab& tab, const Person& person)
{
    constexpr Loop::Time good_for = 1s; // else it is asked for again
    const Result<std::int64_t> in_sight = client_now(tab, person);
    if (in_sight && *in_sight <= 0)
        return fail("error.clientGone");
    // Only for somebody out of sight. If a row in sight holds the partner's number, `client_now`
    // has already declined it, so the number now belongs to someone else or can't be vouched for.
    const auto partner = tab.chat_partners.find(person.unique_id);
    if (in_sight || partner == tab.chat_partners.end() || tab.clients.find(partner->second.client_id))
        return in_sight;
    // Taking the time out uses it up, so one telling serves one command. Told at 10.0 s, a command
    // at 10.4 s gets the number and a second at 10.5 s doesn't.
    const Loop::Time told = std::exchange(partner->second.told, Loop::Time::min());
    if (Loop::here().now() >= told + good_for)
        return in_sight;
    return partner->second.client_id;
}

bool has_left(const Error& error)
{
    return error.key == "error.clientGone" || error.key == "error.personGone";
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

Task<Result<Row>> client_row(Tab& tab, Person person, Loop::Time patience, bool can_wait)
{
    link::Command question{.name = "clientinfo",
                           .parameters = {{"clid", person}},
                           .gather = {"notifyclientinfo", "clientinfo"},
                           .is_by_itself = true,
                           .can_wait = can_wait};
    if (!person.unique_id.empty())
        question.about = {{"client_unique_identifier", person.unique_id}};
    // The question is put before the coroutine starts, which holds only the pending answer and no
    // reference to the tab.
    return all_that_is_told(tab.ask(std::move(question), patience));
}

} // namespace orvane_yorn::session
