#pragma once
#include "base/either.hpp"
#include "base/number.hpp"
#include "features/feature.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::features::admin {

extern const Commands ban_commands, ban_client_commands, complaint_commands, privilege_key_commands,
    temporary_password_commands, query_login_commands, client_database_commands, offline_message_commands,
    server_log_commands, permission_overview_commands, server_nickname_commands;

// The seconds that a new ban holds; 0 is for good.
std::int64_t ban_seconds(const json& payload);
// Fails when a ban of this address would lock the user out too, as in their own household, unless that is wanted.
Task<Result<>> spare_user(Ctx ctx, json payload, std::string address);
// Asks the user for a key, once for each connection, when the server says so.
void on_row(Tab& tab, const codec::ParsedCommand& item);

// From a page's payload. What is missing or out of range fails with the member's name.
Result<std::int64_t> positive(const json& payload, std::string_view name);
Result<std::int64_t> not_negative(const json& payload, std::string_view name);
// Blanks count as text, and stay.
Result<std::string> filled(const json& payload, std::string_view name);

// The same for a command's parameters: the member and how it is read, then the parameter's name.
struct Needed {
    std::string_view member;
    Result<std::string> (*read)(const json&, std::string_view);
    std::string parameter;
};
template <auto read> Result<std::string> as_text(const json& payload, std::string_view name)
{
    return std::to_string(TRY(read(payload, name)));
}
inline constexpr auto id = as_text<positive>, id_or_0 = as_text<not_negative>;
Result<link::Parameters> parameters(const json& payload, const std::vector<Needed>& needed);

// From a server's row: the first of these properties that says something, trimmed.
std::string telling(const Row& row, std::initializer_list<std::string_view> names);

// As `exec`, unless the payload lacked something.
Task<Reply> exec(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line = {});
// For what deletes something: that it is gone already, since another administrator was quicker, is no failure.
Task<Reply> remove(Ctx ctx, std::string name, Result<link::Parameters> parameters, std::string log_line = {});

// The same for calls that only pass on what the page gives. They may write a line into the tab's log.
CommandHandler sends(std::string name, std::vector<Needed> given, std::string_view log_line = {});
CommandHandler deletes(std::string name, std::vector<Needed> given, std::string_view log_line = {});

// The server's rows. That there was nothing, or not all, to list is an answer too.
Later<Result<Rows>> gather(Ctx ctx, link::Command question);
// Each row as the page reads it; those of which `shape` makes null are left out.
Task<Reply> list(Ctx ctx, link::Command question, json (*shape)(const Row&));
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

} // namespace orvane_yorn::features::admin
