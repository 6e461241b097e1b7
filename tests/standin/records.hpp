#pragma once
#include "base/result.hpp"
#include "base/row.hpp"

#include <map>
#include <optional>

namespace orvane_yorn::standin {

class World;
struct Client;

// What a server keeps for those who run it. Rows have the properties with which they are listed.
struct Records {
    // Names are regular expressions. A ban that is over stays in the list until somebody meets it.
    std::map<int, Row> bans;
    std::map<int, Rows> rejected; // by ban: who came in vain
    // Everybody who was ever here, by database id.
    std::map<int, Row> visitors;
    Rows complaints, passwords, logins;
    std::map<std::string, Row, std::less<>> keys; // by token
    std::map<std::string, Rows, std::less<>> key_actions;
    std::map<int, Row> messages; // "recipient" has the unique id of the one who may read it
    Rows letters; // everybody who comes for the first time finds these in the mailbox
    Rows log; // oldest first

    // The database id of whoever has this unique id; 0 when nobody ever had.
    int visitor(std::string_view unique_id) const;
    int next(std::string_view kind) { return ++last[std::string(kind)]; }

private:
    std::map<std::string, int> last;
};

// The client's address and computer, as bans name them. Simulated people have made-up ones.
std::string address_of(const Client& client);
std::string computer_of(const Client& client);

// The ban that keeps this client out; it is noted there.
std::optional<Row> meet_ban(World& world, const Client& client, const std::string& nickname);
// Whether it is a temporary password that still holds (hashed, as clients send it).
bool is_temporary_password(const World& world, std::string_view hashed);
// The client is entered into the database, and gets the id that it had before.
void register_visit(World& world, Client& client);
void write_log(World& world, std::string_view action, const Row& invoker, const Row& details = {});

} // namespace orvane_yorn::standin
