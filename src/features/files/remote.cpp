/*
 * Asks a server to start uploads and downloads, and to delete files. A file is described as a list
 * of attempts, and the next one is sent only while the server says that it doesn't know the file.
 * `ft_init` turns the server's consent into an `FtInfo` with host, port, key and size, which the
 * transfer functions then use. Its `PendingStart` must live until the transfer has ended, because
 * what the server says later arrives there.
 */
#include "features/files/remote.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"
#include "platform/public_address.hpp"

#include <algorithm>

namespace orvane_yorn::features::files {
namespace {

// Used when neither the answer nor the tab names a port.
constexpr std::uint16_t usual_port = 30303;
constexpr Loop::Time patience_for_start = 5s;
constexpr Loop::Time patience_for_verdict = 200ms;
constexpr Loop::Time longest_in_memory = 2min;

std::vector<std::string> dir_forms(const FtPath& file)
{
    // An icon or avatar has no folder, so there is just one way to name it.
    if (file.dir.empty() || paths::is_special(file.name))
        return {""};
    const std::string dir = paths::normalize_dir(file.dir), with_slash = paths::with_trailing_slash(file.dir);
    // "/docs" gives "/docs" and "/docs/". For the root both are "/", and asking twice would be
    // pointless.
    return dir == with_slash ? std::vector{dir} : std::vector{dir, with_slash};
}

// The only place that knows how a command names a file: path=/docs name=a.txt cid=7 cpw=…
Attempts attempts_for(std::string_view command, const FtPath& file, std::int64_t channel_id,
                      const std::string& password, const link::Parameters& more = {})
{
    Attempts attempts;
    for (std::string& dir : dir_forms(file)) {
        // The reference holds only for this round, since the next `emplace_back` may move the
        // elements.
        link::Parameters& parameters = attempts.emplace_back();
        parameters = {{"path", std::move(dir)},
                      {"name", file.name},
                      {"cid", std::to_string(channel_id)},
                      {"cpw", link::password_for(command, password)}};
        parameters.insert(parameters.end(), more.begin(), more.end());
    }
    return attempts;
}

Attempts delete_attempts(const FtPath& file, std::int64_t channel_id, const std::string& password)
{
    return attempts_for("ftdeletefile", file, channel_id, password);
}

// A server could otherwise have us say anything to any port that it names.
bool is_key(std::string_view text)
{
    // Only ASCII characters from 33 to 126 pass, so neither blanks nor line breaks do.
    return !text.empty() && std::ranges::all_of(text, [](char c) { return g_ascii_isgraph(c); });
}

// A server on the net has no business in the user's own network.
Result<std::string> transfer_host(const App& app, Tab& tab)
{
    const auto server = tab.connection ? tab.connection->server() : std::nullopt;
    if (!server)
        return fail("error.transferNoHost");
    auto is_public = [&](const std::string& ip) { return platform::is_public(app.setup.services, ip); };
    const std::string& named = tab.part<TabFiles>().ft_ip;
    // A public address is taken from any server, a private one only from a server whose own
    // address is private. In all other cases the transfer goes to the address that the connection
    // already uses.
    const bool may_be_named = !named.empty() && (is_public(named) || !is_public(server->ip));
    return may_be_named ? named : server->ip;
}

Result<FtInfo> info_from_row(const App& app, Tab& tab, const Row& row, const std::string& command)
{
    const TabFiles& files = tab.part<TabFiles>();
    const auto size = parse_integer<std::uint64_t>(trim(arg(row, "size")));
    // A download can't do without a size, which tells how much to read and is held against the
    // limit. For an upload it may be missing and becomes 0.
    if (!is_key(arg(row, "ftkey")) || (command == "ftinitdownload" && !size))
        return fail("error.transferBadAnswer", {{"command", command}});
    std::string host = TRY(transfer_host(app, tab));
    const std::uint16_t port = port_in(row).value_or(files.ft_port.value_or(usual_port));
    return FtInfo{{std::move(host), arg(row, "ftkey"), port, &tab.part<transfer::Threads>()}, size.value_or(0), {}};
}

Task<Result<Row>> start_row(TabRef tab, link::Command command, std::shared_ptr<PendingStart> start)
{
    // The id ties what the server says later to this start, so `start` has to exist before the
    // command is sent.
    command.parameters.emplace_back("clientftfid", std::to_string(start->id));
    const Rows answer = CO_TRY(co_await tab->ask(command));
    // Some answers carry the key themselves. Otherwise it is awaited from `started` for up to 5
    // seconds, and since that is moved from, a `PendingStart` serves for one command only.
    for (const Row& row : answer)
        if (row.contains("ftkey"))
            co_return row;
    std::optional<Result<Row>> told = co_await within(patience_for_start, std::move(start->started));
    co_return told ? std::move(*told) : fail("error.transferNoAnswer", {{"command", command.name}});
}

// Not what the server has refused.
bool is_of_data_connection(const Error& error)
{
    constexpr TextKey keys[] = {"error.transferBadAnswer", "error.transferIncomplete", "error.transferNoAnswer",
                                "error.transferProblem", "error.transferTimeout"};
    return std::ranges::count(keys, error.key) > 0;
}

} // namespace

Attempts upload_attempts(const FtPath& file, std::int64_t channel_id, const std::string& password, std::uint64_t size,
                         bool replaces)
{
    return attempts_for(
        "ftinitupload", file, channel_id, password,
        {{"size", std::to_string(size)}, {"overwrite", replaces ? "1" : "0"}, {"resume", "0"}, {"proto", "1"}});
}

Attempts download_attempts(std::int64_t channel_id, const FtPath& file, const std::string& password)
{
    return attempts_for("ftinitdownload", file, channel_id, password, {{"seekpos", "0"}, {"proto", "1"}});
}

Task<Result<FtInfo>> ft_init(App* app, TabRef tab, link::Command command, Attempts attempts)
{
    // What is said if there are no attempts at all.
    Error problem{"error.transferFailed"};
    for (link::Parameters& parameters : attempts) {
        const auto start = std::make_shared<PendingStart>(*app, tab);
        command.parameters = std::move(parameters);
        const Result<Row> row = co_await start_row(tab, command, start);
        if (row) {
            Result<FtInfo> info = info_from_row(*app, *tab, *row, command.name);
            if (info)
                info->start = start;
            // Once the server has agreed, a bad answer ends the matter too; another folder form
            // wouldn't mend it.
            co_return info;
        }
        problem = row.error();
        if (!link::is_unknown_file(problem))
            break;
    }
    co_return fail(problem);
}

Task<Result<>> upload_verdict(FtInfo info, Task<Result<>> sending)
{
    // The lambda captures nothing and takes all it needs as parameters, because a coroutine's
    // captures would go with the lambda while it still runs.
    auto send = [](Task<Result<>> sending, Later<Result<>>::Giver end) -> Task<> {
        const Result<> sent = co_await std::move(sending);
        // After a full sending or a broken connection the server may still be about to say how it
        // went, so it gets 200 ms. A failure on our side is told at once.
        if (sent || is_of_data_connection(sent.error())) // not a disk of ours that can't be read, say
            co_await sleep(patience_for_verdict);
        end(sent);
    };
    Tasks running;
    running.spawn(send(std::move(sending), info.start->ended.giver()));
    co_return co_await info.start->ended;
}

Task<Result<>> upload_bytes(App* app, TabRef tab, FtPath file, std::string bytes)
{
    const FtInfo info =
        CO_TRY(co_await ft_init(app, tab, {"ftinitupload"}, upload_attempts(file, 0, "", bytes.size())));
    co_return co_await upload_verdict(info, transfer::upload(info.endpoint, {.bytes = std::move(bytes)}));
}

Task<Result<std::string>> download_bytes(App* app, TabRef tab, Attempts attempts, std::uint64_t most, bool can_wait)
{
    const link::Command command{.name = "ftinitdownload", .is_by_itself = true, .can_wait = can_wait};
    const FtInfo info = CO_TRY(co_await ft_init(app, std::move(tab), command, std::move(attempts)));
    // Checked against the size that the server states, before any content is fetched.
    if (info.size > most)
        co_return fail("error.fileTooLarge", {{"size", info.size}});
    // A server may send a byte now and then, for as long as it likes.
    auto bytes = co_await within(longest_in_memory, transfer::download(info.endpoint, info.size));
    // No value means that the two minutes have passed. `is_retryable` counts this error among
    // those worth another try.
    co_return bytes ? std::move(*bytes) : fail("error.transferTimeout");
}

bool is_retryable(const Error& error)
{
    // Trouble with the data connection or a missing answer is enough by itself. Other passing
    // trouble counts only if it is neither an unknown file nor a ban for flooding.
    return is_of_data_connection(error) || link::is_unanswered(error)
        || (link::is_passing_trouble(error) && !link::is_unknown_file(error) && !link::is_flood_ban(error));
}

Task<Result<>> ft_delete(TabRef tab, FtPath file, std::int64_t channel_id, std::string password)
{
    Result<> outcome;
    for (link::Parameters& parameters : delete_attempts(file, channel_id, password)) {
        const Result<Rows> answer = co_await tab->ask({"ftdeletefile", std::move(parameters)});
        outcome = answer ? Result<>() : fail(answer.error());
        // Ends at the first success, or at a refusal that another folder form can't change. If no
        // form is known, the last refusal is what the caller gets.
        if (answer || !link::is_unknown_file(answer.error()))
            break;
    }
    co_return outcome;
}

} // namespace orvane_yorn::features::files
