#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

using link::Person;

// Who has that number now.
Person person_with(const Tab& tab, std::int64_t client_id);
// Whom a call's "clientId" means: the page says who that is, or it is whoever has the number.
Person person_in(const Tab& tab, const json& payload);
// The entries of "people", or who "clientIds" names.
std::vector<Person> people_in(const Tab& tab, const json& payload);

// A script signs in with its owner's identity. It counts only when it has written while they weren't in sight, or been
// clicked itself: what is meant for a person must never reach their script.
bool is_script(const Row& client);

// The number that they have now. Fails when they are no longer in sight.
Result<std::int64_t> client_now(const Tab& tab, const Person& person);
// The same for a command that leaves at once. It reaches chat partners out of sight, too, each time that the server has
// told their number: nobody says when they leave and a stranger gets it.
Result<std::int64_t> number_for_command(Tab& tab, const Person& person);
// Whether that is why a command wasn't sent.
bool has_left(const Error& error);

// Of somebody out of sight, as the server knows them; "" when it doesn't tell. None says when they leave and another
// gets their number.
Task<std::string> unique_id_of(TabRef tab, std::int64_t client_id);

// What the server knows of exactly them; an error when it says nothing.
Task<Result<Row>> client_row(Tab& tab, Person person, Loop::Time patience = link::usual_patience,
                             bool can_wait = false);

} // namespace orvane_yorn::session
