#pragma once
#include "features/feature.hpp"

// What a server has said about its files, and who waits for its next word about a transfer.
namespace orvane_yorn::features::files {

// What the server says about one transfer, apart from the answer to the command that asked for it. The number is the
// transfer's "clientftfid".
struct Awaited {
    Later<Result<Row>>::Giver started;
    Later<Result<>>::Giver ended;
};

struct TabFiles {
    std::string ft_ip; // as the server named it last
    std::optional<std::uint16_t> ft_port;
    std::map<std::uint16_t, Awaited> transfers;
};

// Both sides of a transfer's start: registered before its command is sent, since the server may tell of it before or
// after the command's answer.
class PendingStart {
public:
    PendingStart(App& app, TabRef tab);
    PendingStart(const PendingStart&) = delete;
    ~PendingStart();

    const std::uint16_t id;
    // The row of "notifystartupload" or "notifystartdownload", or why there is none.
    Later<Result<Row>> started;
    // Whether the server got, or gave, all of it. Not every server says so.
    Later<Result<>> ended;

private:
    TabRef tab;
};

// Numbers that are unique in the program, from 1.
std::uint64_t next_transfer_id(App& app);

std::optional<std::uint16_t> port_in(const Row& start);

// Every row from the server. Answers whether its port for files is another than before.
bool take_file_row(Tab& tab, const codec::ParsedCommand& item);

} // namespace orvane_yorn::features::files
