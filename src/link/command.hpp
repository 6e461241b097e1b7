#pragma once
#include "base/result.hpp"
#include "base/row.hpp"

#include <functional>
#include <optional>

namespace orvane_yorn::link {

// Somebody on a server, as the user saw them. A client's number passes to the next who comes, and after a lost
// connection everybody has another one. So people go by their unique id, and music bots by their number in the
// server's database.
struct Person {
    std::int64_t client_id = 0;
    std::string unique_id; // without either, the number alone counts
    std::int64_t database_id = 0;
    std::string nickname; // for errors
};

// A name and what it is set to: a text, a whole number, or a switch, which goes out as 1 or 0. One named "|" begins the
// next row. A person gets the number that they have when the command leaves.
struct Parameter : std::pair<std::string, std::string> {
    using std::pair<std::string, std::string>::pair;
    Parameter(std::string_view name, std::integral auto number)
        : pair(name, std::to_string(number))
    {
    }
    Parameter(std::string_view name, Person whom)
        : pair(name, "")
        , person(std::move(whom))
    {
    }

    std::optional<Person> person;
};
using Parameters = std::vector<Parameter>;

struct Command {
    std::string name;
    Parameters parameters;
    // Many commands are answered by notifications. Those of these names count as this command's rows.
    std::vector<std::string> gather;
    std::vector<std::string> flags;
    // A refusal for which this holds is an answer like any other, with the rows that came before it. Without it every
    // refusal is an error, also that there was nothing to list.
    bool (*is_harmless)(const Error&) = nullptr;
    // Rows that give one of these another value answer somebody else. For a command that names its subject ("cid",
    // "clid", "sgid", …) that holds anyway.
    Parameters about = {};
    // What names the thing that a row is about, such as "banid": the first of these that the row has. Of two rows about
    // the same thing the first counts. Others count each, also equal ones: a log may say the same twice.
    std::vector<std::string> identity = {};
    // Nobody has asked for it: what the user does passes it, and nobody is told when the server refuses it.
    bool is_by_itself = false;
    // Not needed for what is on the screen: all such commands together get a fifth of what the server bears.
    bool can_wait = false;
    // Asked before each sending. Once it isn't wanted any more, since a newer one says something else, it counts as
    // done.
    std::function<bool()> is_wanted = {};
    // Told true when it leaves, and false when the server has refused it for its pace: then it waits as before.
    std::function<void(bool)> on_way = {};
};

// name a=1 return_code=yorn-7|a=2 -flag
std::string build_command(const Command& command, std::string_view return_code = {});

// A password as that command carries it: hashed for most, as typed for some.
std::string password_for(std::string_view command, std::string_view typed);

} // namespace orvane_yorn::link
