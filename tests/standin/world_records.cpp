// What a server writes down about its visitors, and what they leave for each other.
#include "base/system.hpp"
#include "base/text.hpp"
#include "identity/identity.hpp"
#include "standin/world_commands.hpp"

#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// Whole seconds as text, rounded down: a clock of 1999 ms gives "1". Only the log keeps
// milliseconds.
std::string now(const Request& request)
{
    return to_string(request.world.clock_ms() / 1000);
}

const std::string& uid_of(const Client& client)
{
    return arg(client.row, "client_unique_identifier");
}

// Drops the keys and keeps the container's order. What a client must know of a key therefore has
// to stand in the row too, as "cldbid" and "token" do.
template <typename Numbered> Rows values(const Numbered& numbered)
{
    Rows rows;
    for (const auto& [id, row] : numbered)
        rows.push_back(row);
    return rows;
}

// The rows that have these values go.
Result<> erase_where(Rows& rows, const Row& values)
{
    // A row is meant only if each given field is equal as text; other fields of the row don't
    // count. Empty values would match every row, so callers name at least one field.
    auto is_meant = [&](const Row& row) {
        return std::ranges::all_of(values, [&](const auto& entry) { return arg(row, entry.first) == entry.second; });
    };
    if (std::erase_if(rows, is_meant) == 0)
        return fail(verbatim("database empty result set", 1281));
    return {};
}

// Complaints

Result<> add_complaint(const Request& request)
{
    Records& records = request.world.records;
    const int target = request.number("tcldbid");
    // The target needs to be on record, not online, so one can complain about somebody who has
    // left.
    if (!records.visitors.contains(target))
        return fail(verbatim("invalid clientID", 512));
    // The & belongs to from alone: from refers to the sender's row, while about is a string of its
    // own.
    const std::string &from = arg(request.sender.row, "client_database_id"), about = to_string(target);
    // One complaint is allowed for each pair of target and sender. Another sender may still
    // complain about the same target.
    for (const Row& row : records.complaints)
        if (arg(row, "tcldbid") == about && arg(row, "fcldbid") == from)
            return fail(verbatim("duplicate complaint", 1282));
    // Both nicknames are copied as they are now, so a later change of name doesn't alter the
    // complaint.
    records.complaints.push_back({{"tcldbid", about},
                                  {"tname", arg(records.visitors.at(target), "client_nickname")},
                                  {"fcldbid", from},
                                  {"fname", arg(request.sender.row, "client_nickname")},
                                  {"message", arg(request.row, "message")},
                                  {"timestamp", now(request)}});
    return {};
}

Result<> list_complaints(const Request& request)
{
    // This is a copy, so the filter below removes rows from the answer and not from the records. A
    // tcldbid of 0 or less lists all complaints.
    Rows rows = request.world.records.complaints;
    if (request.number("tcldbid") > 0)
        std::erase_if(rows, [&](const Row& row) { return arg(row, "tcldbid") != arg(request.row, "tcldbid"); });
    return list(request, "notifycomplainlist", rows);
}

Result<> delete_complaints(const Request& request)
{
    // Serves both complaindel and complaindelall. With fcldbid only that sender's complaint goes;
    // without it all complaints about the target do.
    Row which = {{"tcldbid", arg(request.row, "tcldbid")}};
    if (request.row.contains("fcldbid"))
        which["fcldbid"] = arg(request.row, "fcldbid");
    return erase_where(request.world.records.complaints, which);
}

// Privilege keys

Result<> add_key(const Request& request)
{
    // Type 1 looks among the channel groups by "cgid", and each other type among the server groups
    // by "sgid". The group must exist before a key is made for it.
    const bool of_channel = request.number("tokentype") == 1;
    const Rows& groups = of_channel ? request.world.channel_groups : request.world.server_groups;
    const std::string& group = arg(request.row, "tokenid1");
    if (std::ranges::none_of(groups, [&](const Row& row) { return arg(row, of_channel ? "cgid" : "sgid") == group; }))
        return fail(verbatim("invalid group ID", 2560));
    Records& records = request.world.records;
    // 30 bytes fill 40 characters of base64 exactly, since 30 divides by 3, so the token ends
    // without "=" padding.
    const std::string token = to_base64(random_bytes(30));
    // The token is the map's key and also a field, because tokenlist sends only the rows.
    records.keys[token] = {{"token", token},
                           {"token_id", to_string(records.next("key"))},
                           {"token_type", arg(request.row, "tokentype")},
                           {"token_id1", group},
                           {"token_id2", arg(request.row, "tokenid2")},
                           {"token_created", now(request)},
                           {"token_description", arg(request.row, "tokendescription")}};
    return list(request, "notifytokenadd", {{{"token", token}}});
}

// The key's description stands in the first row, one "action_id" in each further one.
Result<> edit_key(const Request& request)
{
    Records& records = request.world.records;
    const auto key = records.keys.find(arg(request.row, "token"));
    if (key == records.keys.end())
        return fail(verbatim("invalid privilege key", 3840));
    // One row may hold both fields. The description is then changed first and stays changed even
    // if no such action is found and the command fails.
    if (request.row.contains("token_description"))
        key->second["token_description"] = arg(request.row, "token_description");
    // Actions are only taken away here. A key without actions gets an empty list from operator[],
    // and erase_where then reports an empty result.
    if (request.row.contains("action_id"))
        return erase_where(records.key_actions[key->first], {{"action_id", arg(request.row, "action_id")}});
    return {};
}

Result<> delete_key(const Request& request)
{
    if (request.world.records.keys.erase(arg(request.row, "token")) == 0)
        return fail(verbatim("invalid privilege key", 3840));
    return {};
}

Result<> use_key(const Request& request)
{
    // extract takes the key out of the map, so it works only once, and a second try fails as an
    // unknown key. The node owns the row from here on, which is why it can still be read below.
    const auto key = request.world.records.keys.extract(arg(request.row, "token"));
    if (!key)
        return fail(verbatim("invalid privilege key", 3840));
    // Only a key of type 0 changes the sender's server groups.
    if (num(key.mapped(), "token_type") == 0)
        change_server_group(request, request.sender, arg(key.mapped(), "token_id1"), true);
    write_log(request.world, "PrivilegeKeyUsed", request.invoker());
    request.world.server["virtualserver_ask_for_privilegekey"] = "0";
    return {};
}

Result<> list_key_actions(const Request& request)
{
    return list(request, "notifytokenactions", request.world.records.key_actions[arg(request.row, "token")]);
}

// Temporary passwords

Result<> add_password(const Request& request)
{
    Rows& passwords = request.world.records.passwords;
    const std::string& password = arg(request.row, "pw");
    // The clear text must be unique because delete_password has nothing else to find a password
    // by.
    if (std::ranges::any_of(passwords, [&](const Row& row) { return arg(row, "pw_clear") == password; }))
        return fail(verbatim("database duplicate entry", 1282));
    // "start" and "end" are in seconds, as is the requested duration: at clock 100500 ms a
    // duration of 60 gives 100 and 160. is_temporary_password later compares "end" with the clock.
    passwords.push_back({{"pw_clear", password},
                         {"desc", arg(request.row, "desc")},
                         {"uid", uid_of(request.sender)},
                         {"nickname", arg(request.sender.row, "client_nickname")},
                         {"start", now(request)},
                         {"end", to_string(request.world.clock_ms() / 1000 + request.number("duration"))},
                         {"tcid", arg(request.row, "tcid")}});
    return {};
}

Result<> delete_password(const Request& request)
{
    return erase_where(request.world.records.passwords, {{"pw_clear", arg(request.row, "pw")}});
}

// Logins for scripts

Result<> add_login(const Request& request)
{
    Rows& logins = request.world.records.logins;
    const std::string& name = arg(request.row, "client_login_name");
    // Names are unique among all logins, whoever owns them, since delete_login finds a login by
    // name alone.
    if (std::ranges::any_of(logins, [&](const Row& row) { return arg(row, "client_login_name") == name; }))
        return fail(verbatim("query account already exists", 1288));
    logins.push_back({{"client_login_name", name},
                      {"client_unique_identifier", uid_of(request.sender)},
                      {"client_bound_server", "1"}});
    // The password goes into this answer and nowhere else; the stored row has none, so querylist
    // can't show it again. 9 bytes give 12 characters.
    return list(request, "notifyquerycreated",
                {{{"client_login_name", name}, {"client_login_password", to_base64(random_bytes(9))}}});
}

Result<> delete_login(const Request& request)
{
    return erase_where(request.world.records.logins, {{"client_login_name", arg(request.row, "client_login_name")}});
}

// The database of clients

Result<> list_visitors(const Request& request)
{
    const Rows all = values(request.world.records.visitors);
    // Limited to the size first, so that the subtraction in the next line can't wrap below zero. A
    // start past the end gives an empty page.
    const std::size_t first = std::min<std::size_t>(request.number("start"), all.size());
    // Here "duration" is a number of rows. With 10 visitors, start 8 and duration 5, first is 8
    // and count is min(5, 2) = 2.
    const std::size_t count = std::min<std::size_t>(request.number("duration"), all.size() - first);
    return list(request, "notifyclientdblist", Rows(all.begin() + first, all.begin() + first + count));
}

// "%" stands for any text.
bool is_like(std::string_view text, std::string_view pattern)
{
    // The whole text has to match, so "ann" doesn't match "anna" but "ann%" does.
    if (pattern.empty())
        return text.empty();
    // "%" either stands for nothing and is dropped, or takes one character and stays. For "anna"
    // and "%nn%" the first "%" takes "a", "nn" matches itself, and the last "%" takes the final
    // "a" and is then dropped, which leaves both empty. Each further "%" adds branches to try.
    if (pattern.front() == '%')
        return is_like(text, pattern.substr(1)) || (!text.empty() && is_like(text.substr(1), pattern));
    return !text.empty() && text.front() == pattern.front() && is_like(text.substr(1), pattern.substr(1));
}

Result<> find_visitors(const Request& request)
{
    const bool by_uid = request.row.contains("-uid");
    const std::string pattern = lower(arg(request.row, "pattern"));
    Rows found;
    for (const auto& [id, row] : request.world.records.visitors) {
        const std::string& uid = arg(row, "client_unique_identifier");
        // A unique id must be equal to the letter, so it is compared with the raw pattern.
        // Nicknames ignore case, with both sides in lower case, and may use "%".
        if (by_uid ? uid != arg(request.row, "pattern") : !is_like(lower(arg(row, "client_nickname")), pattern))
            continue;
        // The id goes in first; with "-details" the insert below adds the visitor's fields but
        // leaves keys that are already there.
        found.push_back({{"cldbid", to_string(id)}});
        if (request.row.contains("-details"))
            found.back().insert(row.begin(), row.end());
    }
    return list(request, "notifyclientdbfind", found);
}

Result<> describe_visitor(const Request& request)
{
    const auto& visitors = request.world.records.visitors;
    const auto found = visitors.find(request.number("cldbid"));
    return list(request, "notifyclientdbinfo", found == visitors.end() ? Rows() : Rows{found->second});
}

Result<> forget_visitor(const Request& request)
{
    // Checked before anything is erased, because a connected client still carries the database id
    // that register_visit gave it.
    if (by_database_id(request))
        return fail(verbatim("client is online", 516));
    if (request.world.records.visitors.erase(request.number("cldbid")) == 0)
        return fail(verbatim("invalid clientID", 512));
    write_log(request.world, "ClientForgotten", request.invoker(), {{"cldbid", arg(request.row, "cldbid")}});
    return {};
}

// NAME cluid=…: who has this unique id
Result<> identify(const Request& request, std::string_view answer)
{
    const std::string& uid = arg(request.row, "cluid");
    const auto& visitors = request.world.records.visitors;
    // visitor returns 0 for an unknown unique id, and find(0) then gives end. This relies on no
    // visitor having the id 0.
    const auto found = visitors.find(request.world.records.visitor(uid));
    if (found == visitors.end())
        return fail(verbatim("database empty result set", 1281));
    return list(
        request, answer,
        {{{"cluid", uid}, {"cldbid", to_string(found->first)}, {"name", arg(found->second, "client_nickname")}}});
}

Result<> list_client_ids(const Request& request)
{
    const std::string& uid = arg(request.row, "cluid");
    // The same unique id can be connected more than once, so each matching client gets a row.
    Rows rows;
    for (const auto& [id, client] : request.world.clients)
        if (arg(client.row, "client_unique_identifier") == uid)
            rows.push_back({{"cluid", uid}, {"clid", to_string(id)}, {"name", arg(client.row, "client_nickname")}});
    return rows.empty() ? fail(verbatim("database empty result set", 1281)) : list(request, "notifyclientids", rows);
}

Result<> tell_unique_id(const Request& request)
{
    const auto found = request.world.clients.find(int(request.number("clid")));
    if (found == request.world.clients.end())
        return fail(verbatim("invalid clientID", 512));
    return list(request, "notifyclientuidfromclid",
                {{{"clid", arg(request.row, "clid")},
                  {"cluid", arg(found->second.row, "client_unique_identifier")},
                  {"nickname", arg(found->second.row, "client_nickname")}}});
}

// Messages for those who aren't there

Row* own_message(const Request& request)
{
    // Returns the same null for a missing message and for somebody else's, so callers can't tell a
    // stranger's message from none. The pointer leads into the map and lasts until that message is
    // erased.
    auto& messages = request.world.records.messages;
    const auto found = messages.find(request.number("msgid"));
    const bool is_own = found != messages.end() && arg(found->second, "recipient") == uid_of(request.sender);
    return is_own ? &found->second : nullptr;
}

Result<> list_messages(const Request& request)
{
    Rows rows;
    for (const auto& [id, message] : request.world.records.messages) {
        if (arg(message, "recipient") == uid_of(request.sender)) {
            // The row is copied first and then loses its text and recipient, so the stored message
            // stays whole. The text comes with read_message.
            rows.push_back(message);
            rows.back().erase("message");
            rows.back().erase("recipient");
        }
    }
    return list(request, "notifymessagelist", rows);
}

Result<> read_message(const Request& request)
{
    const Row* message = own_message(request);
    if (!message)
        return fail(verbatim("database empty result set", 1281));
    // Works on a copy, too. Reading leaves "flag_read" alone; flag_message sets it.
    Row shown = *message;
    shown.erase("recipient");
    return list(request, "notifymessage", {shown});
}

Result<> flag_message(const Request& request)
{
    Row* message = own_message(request);
    if (!message)
        return fail(verbatim("invalid message id", 1281));
    (*message)["flag_read"] = arg(request.row, "flag");
    return {};
}

Result<> delete_message(const Request& request)
{
    // The pointer serves only as a check of ownership; the message itself is erased by its id.
    if (!own_message(request))
        return fail(verbatim("invalid message id", 1281));
    request.world.records.messages.erase(request.number("msgid"));
    return {};
}

void deliver(World& world, const std::string& recipient, const Row& message)
{
    const int id = world.records.next("message");
    const Row added = {{"msgid", to_string(id)}, {"recipient", recipient}, {"flag_read", "0"}};
    // Three layers: the timestamp lies lowest, so a message that brings its own keeps it, and
    // msgid, recipient and flag_read lie on top, so a message can't set them.
    world.records.messages[id] = with(with({{"timestamp", to_string(world.clock_ms() / 1000)}}, message), added);
}

Result<> send_message(const Request& request)
{
    // "cluid" changes its meaning here: in the request it is the recipient, in the stored message
    // the sender.
    deliver(request.world, arg(request.row, "cluid"),
            {{"cluid", uid_of(request.sender)},
             {"subject", arg(request.row, "subject")},
             {"message", arg(request.row, "message")}});
    return {};
}

// The newest entries up to "end" (in milliseconds), newest first.
Result<> read_log(const Request& request)
{
    const Rows& log = request.world.records.log;
    // Without "end" the limit is the largest number, so reading starts at the newest entry.
    const std::int64_t end = num(request.row, "end", INT64_MAX);
    Rows rows;
    // Walks backwards from the newest entry. The limit counts rows taken, not entries passed, so
    // newer entries beyond "end" don't use it up.
    for (auto entry = log.rbegin(); entry != log.rend() && std::ssize(rows) < request.number("limit"); ++entry)
        if (num(*entry, "timestamp") <= end)
            rows.push_back(*entry);
    return list(request, "notifylogquery", rows);
}

} // namespace

// Searches the rows one by one, as the map is ordered by database id. 0 means that nobody has this
// unique id, and callers look that up like an id.
int Records::visitor(std::string_view unique_id) const
{
    for (const auto& [id, row] : visitors)
        if (arg(row, "client_unique_identifier") == unique_id)
            return id;
    return 0;
}

bool is_temporary_password(const World& world, std::string_view hashed)
{
    return std::ranges::any_of(world.records.passwords, [&](const Row& row) {
        // The password ends at the very second in "end": with 160 it still works at 159 and no
        // longer at 160. The time is compared first, so expired passwords aren't hashed.
        return num(row, "end") > world.clock_ms() / 1000 && identity::hash_password(arg(row, "pw_clear")) == hashed;
    });
}

// Finds the visitor by unique id, or makes a new record, and then brings client and record into
// line. The log entry comes last because it needs the final database id.
void register_visit(World& world, Client& client)
{
    auto& visitors = world.records.visitors;
    const std::string seconds = to_string(world.clock_ms() / 1000);
    auto known = visitors.find(world.records.visitor(uid_of(client)));
    if (known == visitors.end()) {
        // A new visitor keeps the database id that the client's row already holds.
        const int id = int(num(client.row, "client_database_id"));
        known = visitors.insert_or_assign(id, Row{{"cldbid", to_string(id)}, {"client_created", seconds}}).first;
        if (client.seat)
            for (const Row& letter : world.records.letters)
                deliver(world, uid_of(client), letter);
    }
    // For somebody who has been here before, this replaces the id in the client's row with the one
    // on record, so one unique id keeps one database id.
    client.row["client_database_id"] = to_string(known->first);
    // "client_created" isn't among these fields and so survives. The count is read from the old
    // row before the assignment: 4 connections become 5.
    known->second = with(known->second,
                         {{"client_unique_identifier", uid_of(client)},
                          {"client_nickname", arg(client.row, "client_nickname")},
                          {"client_lastconnected", seconds},
                          {"client_totalconnections", to_string(num(known->second, "client_totalconnections") + 1)},
                          {"client_lastip", address_of(client)},
                          {"client_hwid", computer_of(client)}});
    write_log(world, "ClientConnected",
              {{"invokername", arg(client.row, "client_nickname")}, {"invokerid", to_string(client.id)}},
              {{"cldbid", to_string(known->first)}, {"ip", address_of(client)}});
}

void write_log(World& world, std::string_view action, const Row& invoker, const Row& details)
{
    Rows& log = world.records.log;
    // A page of the log ends with a time, so two entries never have the same.
    const std::int64_t newest = log.empty() ? 0 : num(log.back(), "timestamp");
    // If the newest entry has 5000 and the clock also says 5000, or less, this one gets 5001.
    // Times therefore strictly rise, which read_log needs for its order. These fields are laid
    // over the details.
    log.push_back(with(details,
                       {{"timestamp", to_string(std::max(world.clock_ms(), newest + 1))},
                        {"action", std::string(action)},
                        {"invoker_nickname", arg(invoker, "invokername")},
                        {"sid", "1"}}));
}

// Message commands name no permission and rely on own_message for those that touch a single
// message. The short lambdas serve lists that need no work of their own, and give identify its
// answer's name, the only thing in which its two commands differ.
const std::vector<Known> record_commands = {
    {"complainadd", add_complaint},
    {"complainlist", list_complaints, {}, "b_client_complain_list"},
    {"complaindel", delete_complaints, {}, "b_client_complain_delete"},
    {"complaindelall", delete_complaints, {}, "b_client_complain_delete"},
    {"tokenadd", add_key, {}, "b_virtualserver_token_add"},
    {"tokenlist",
     [](const Request& it) { return list(it, "notifytokenlist", values(it.world.records.keys)); },
     {},
     "b_virtualserver_token_list"},
    {"tokenedit", edit_key, {}, "b_virtualserver_token_edit_all"},
    {"tokendelete", delete_key, {}, "b_virtualserver_token_delete_all"},
    {"tokenactionlist", list_key_actions, {}, "b_virtualserver_token_list"},
    {"tokenuse", use_key},
    {"servertemppasswordadd", add_password, {}, "b_virtualserver_modify_temporary_passwords"},
    {"servertemppasswordlist",
     [](const Request& it) { return list(it, "notifyservertemppasswordlist", it.world.records.passwords); },
     {},
     "b_virtualserver_modify_temporary_passwords"},
    {"servertemppassworddel", delete_password, {}, "b_virtualserver_modify_temporary_passwords"},
    {"querycreate", add_login, {}, "b_client_query_create"},
    {"querylist",
     [](const Request& it) { return list(it, "notifyquerylist", it.world.records.logins); },
     {},
     "b_client_query_list"},
    {"querydelete", delete_login, {}, "b_client_query_delete"},
    {"clientdblist", list_visitors, {}, "b_virtualserver_client_dblist"},
    {"clientdbfind", find_visitors, {}, "b_virtualserver_client_dbsearch"},
    {"clientdbinfo", describe_visitor, {}, "b_virtualserver_client_dbinfo"},
    {"clientdbdelete", forget_visitor, {}, "b_client_delete_dbproperties"},
    {"clientgetids", list_client_ids},
    {"clientgetuidfromclid", tell_unique_id},
    {"clientgetnamefromuid", [](const Request& it) { return identify(it, "notifyclientnamefromuid"); }},
    {"clientgetdbidfromuid", [](const Request& it) { return identify(it, "notifyclientdbidfromuid"); }},
    {"messagelist", list_messages},
    {"messageget", read_message},
    {"messageupdateflag", flag_message},
    {"messagedel", delete_message},
    {"messageadd", send_message},
    {"logquery", read_log, {}, "b_virtualserver_log_view"},
};

} // namespace orvane_yorn::standin
