#pragma once
#include "session/tab.hpp"

// Queries whose answer is several rows, or comes as notifications.
namespace orvane_yorn::session {

struct Gathering {
    // The properties that name what a row is about, such as "banid": the first of them that a row has. Of two rows
    // about the same thing the first counts. A row without any of them is a repeat when another is wholly equal.
    std::vector<std::string> identity = {};
    Loop::Time patience = link::usual_patience;
};

// Asks as `Tab::ask` does. The command says which refusals are harmless, such as
// `link::is_empty_or_partial`; without such a rule none is.
Task<Result<Rows>> collect(Tab& tab, const link::Command& command, const Gathering& how = {});

// What the server knows of exactly this client; an error when it says nothing of them, or when somebody else has got
// that id by now.
Task<Result<Row>> client_row(Tab& tab, std::int64_t client_id, Loop::Time patience = link::usual_patience,
                             bool can_wait = false);

// Later rows win.
Row merge_rows(const Rows& rows);

} // namespace orvane_yorn::session
