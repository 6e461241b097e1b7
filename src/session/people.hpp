#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// Somebody as the user saw them. A client's number passes to the next who comes, and after a lost connection everybody
// has another one. So people go by their unique id, and music bots by their number in the server's database.
struct Person {
    std::int64_t client_id = 0;
    std::string unique_id; // without either, the number alone counts
    std::int64_t database_id = 0;
    std::string nickname; // for errors
};

// The entries of "people", or who "clientIds" names.
std::vector<Person> people_in(const json& payload);

// The number that they have now. Fails when they are no longer in sight.
Result<std::int64_t> client_now(const Tab& tab, const Person& person);

// Of somebody out of sight, as the server knows them; "" when it doesn't tell. None says when they leave and another
// gets their number.
Task<std::string> unique_id_of(TabRef tab, std::int64_t client_id);

// What the server knows of exactly this client; an error when it says nothing of them, or when somebody else has got
// that number by now.
Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id, Loop::Time patience = link::usual_patience,
                             bool can_wait = false);

// Puts the present number into a call's "clientId", or into its "botId" when it tells the "botDatabaseId".
Result<> find_person(const Tab& tab, json& payload);

} // namespace orvane_yorn::session
