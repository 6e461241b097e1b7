/*
 * Picks out of a tab's rows what they say about file transfers and passes it to whoever waits. A
 * PendingStart puts its two givers into the tab's map under a fresh id and removes them when it is
 * destroyed; take_file_row finds them again by the row's "clientftfid". The file address and port
 * live beside that map, and the first row of a new connection clears all three together.
 */
#include "features/files/state.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"

#include <cmath>

namespace orvane_yorn::features::files {
namespace {

struct Counters {
    std::uint16_t ftfid = 0;
    std::uint64_t transfer = 0;
};

// Never 0, and none that is under way: they begin anew after 65535.
std::uint16_t next_ftfid(App& app, const TabFiles& files)
{
    std::uint16_t& last = app.part<Counters>().ftfid;
    do
        ++last;
    while (last == 0 || files.transfers.contains(last));
    return last;
}

// One address, or several with commas between them; some stand for "the one that you know".
std::string first_usable_address(std::string_view list)
{
    for (std::string_view entry : split(list, ','))
        if (entry = trim(entry); !entry.empty() && entry != "0" && entry != "::" && entry != "0.0.0.0")
            return std::string(entry);
    return {};
}

Awaited* transfer_of(TabFiles& files, const Row& row)
{
    const auto id = parse_integer<std::uint16_t>(trim(arg(row, "clientftfid")));
    const auto found = id ? files.transfers.find(*id) : files.transfers.end();
    return found == files.transfers.end() ? nullptr : &found->second;
}

bool take_start(TabFiles& files, const Row& row)
{
    if (std::string ip = first_usable_address(arg(row, "ip")); !ip.empty())
        files.ft_ip = std::move(ip);
    const std::optional<std::uint16_t> port = port_in(row);
    // The same port named again isn't new, and a row without a usable port leaves the old one.
    const bool is_new_port = port && port != files.ft_port;
    if (port)
        files.ft_port = port;
    if (const Awaited* transfer = transfer_of(files, row))
        transfer->started(row);
    return is_new_port;
}

void take_status(TabFiles& files, const Row& row)
{
    constexpr std::int64_t complete = 2065;
    const std::optional<std::int64_t> status = parse_integer(trim(arg(row, "status")));
    const Awaited* transfer = transfer_of(files, row);
    if (!status || !transfer)
        return;
    if (*status == 0)
        return;
    if (*status == complete)
        return transfer->ended({});
    // Whether the start was already told isn't looked at here, so both givers get the error.
    const std::string& said = arg(row, "msg");
    const Error error = said.empty() ? Error{"error.transferFailedWith", {{"status", *status}}, int(*status)}
                                     : link::refusal(said, int(*status));
    transfer->started(fail(error));
    transfer->ended(fail(error));
}

} // namespace

// `id` is declared before `tab`, so it is worked out while `given` still holds the tab.
PendingStart::PendingStart(App& app, TabRef given)
    : id(next_ftfid(app, given->part<TabFiles>()))
    , tab(std::move(given))
{
    tab->part<TabFiles>().transfers[id] = {started.giver(), ended.giver()};
}

PendingStart::~PendingStart()
{
    tab->part<TabFiles>().transfers.erase(id);
}

std::uint64_t next_transfer_id(App& app)
{
    return ++app.part<Counters>().transfer;
}

std::optional<std::uint16_t> port_in(const Row& start)
{
    const std::optional<double> port = parse_decimal(trim(arg(start, "port")));
    // The range comes before the cast, since converting a double that doesn't fit is undefined.
    return port && *port >= 1 && *port <= 65535 ? std::optional(std::uint16_t(*port)) : std::nullopt;
}

bool take_file_row(Tab& tab, const codec::ParsedCommand& item)
{
    TabFiles& files = tab.part<TabFiles>();
    if (item.name == "notifystartupload" || item.name == "notifystartdownload")
        return take_start(files, item.row);
    if (item.name == "notifystatusfiletransfer")
        take_status(files, item.row);
    if (item.name == "initserver") {
        // Those who wait belong to the connection before.
        for (const auto& [id, transfer] : std::exchange(files, {}).transfers) {
            // The map was swapped out before the loop, so a PendingStart that erases itself
            // meanwhile changes the new map and not the one walked here.
            transfer.started(fail("error.connectionClosed"));
            transfer.ended(fail("error.connectionClosed"));
        }
    }
    return false;
}

} // namespace orvane_yorn::features::files
