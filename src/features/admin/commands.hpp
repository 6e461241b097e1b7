#pragma once
#include "features/exec.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::features::admin {

// bans.cpp
Task<Reply> list_bans(Ctx ctx, json payload);
Task<Reply> list_ban_triggers(Ctx ctx, json payload);
Task<Reply> add_ban(Ctx ctx, json payload);
Task<Reply> edit_ban(Ctx ctx, json payload);
Task<Reply> delete_ban(Ctx ctx, json payload);

// The seconds that a new ban holds; 0 is for good.
std::int64_t ban_seconds(const json& payload);

// ban_client.cpp
// Fails when a ban of this address would lock the user out too, as in their own household, unless that is wanted.
Task<Result<>> spare_user(Ctx ctx, json payload, std::string address);
Task<Reply> ban_client(Ctx ctx, json payload);

// complaints.cpp
Task<Reply> list_complaints(Ctx ctx, json payload);
Task<Reply> add_complaint(Ctx ctx, json payload);
Task<Reply> delete_complaint(Ctx ctx, json payload);
Task<Reply> delete_complaints(Ctx ctx, json payload);

// privilege_keys.cpp
Task<Reply> list_keys(Ctx ctx, json payload);
Task<Reply> list_key_actions(Ctx ctx, json payload);
Task<Reply> create_key(Ctx ctx, json payload);
Task<Reply> edit_key(Ctx ctx, json payload);
Task<Reply> delete_key(Ctx ctx, json payload);
Task<Reply> use_key(Ctx ctx, json payload);
// Asks the user for a key, once for each connection, when the server says so.
void on_row(Tab& tab, const codec::ParsedCommand& item);

// temporary_passwords.cpp
Task<Reply> list_passwords(Ctx ctx, json payload);
Task<Reply> create_password(Ctx ctx, json payload);
Task<Reply> delete_password(Ctx ctx, json payload);

// query_logins.cpp
Task<Reply> list_logins(Ctx ctx, json payload);
Task<Reply> create_login(Ctx ctx, json payload);
Task<Reply> delete_login(Ctx ctx, json payload);

// client_database.cpp
Task<Reply> list_client_db(Ctx ctx, json payload);
Task<Reply> find_client_db(Ctx ctx, json payload);
Task<Reply> get_client_db_info(Ctx ctx, json payload);
Task<Reply> delete_client_db(Ctx ctx, json payload);

// offline_messages.cpp
Task<Reply> list_messages(Ctx ctx, json payload);
Task<Reply> get_message(Ctx ctx, json payload);
Task<Reply> send_message(Ctx ctx, json payload);
Task<Reply> delete_message(Ctx ctx, json payload);

// server_log.cpp
Task<Reply> view_server_log(Ctx ctx, json payload);

// permission_overview.cpp
Task<Reply> get_permission_overview(Ctx ctx, json payload);

// server_nicknames.cpp
Task<Reply> list_nicknames(Ctx ctx, json payload);
Task<Reply> create_nickname(Ctx ctx, json payload);
Task<Reply> update_nickname(Ctx ctx, json payload);
Task<Reply> delete_nickname(Ctx ctx, json payload);
Task<Reply> resolve_nickname(Ctx ctx, json payload);

// As `exec`, unless the payload lacked something.
Task<Reply> exec(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line = {});
// For what deletes something: that it is gone already, since another administrator was quicker, is no failure.
Task<Reply> remove(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line = {});

// The server's rows. That there was nothing, or not all, to list is an answer too. `identity`: see session::Gathering.
Task<Result<Rows>> gather(Ctx ctx, link::Command question, std::vector<std::string> identity = {});
// Each row as the page reads it; those of which `shape` makes null are left out.
json shaped(const Rows& rows, json (*shape)(const Row&));
Task<Reply> list(Ctx ctx, link::Command question, json (*shape)(const Row&), std::vector<std::string> identity = {});
// What the entries of a list lack is asked for one by one, but only for a moment: then the page gets them, marked as
// "incomplete", and asks for the rest while somebody looks at it. Nothing when the moment is over.
struct Moment {
    Task<std::optional<Reply>> wait_for(Task<Reply> answer) const
    {
        const Loop::Time left = end - Loop::here().now();
        if (left <= 0ms)
            co_return std::nullopt;
        co_return co_await within(left, std::move(answer));
    }

    Loop::Time end = Loop::here().now() + 2s;
};

// What a server's refusal means.

} // namespace orvane_yorn::features::admin
