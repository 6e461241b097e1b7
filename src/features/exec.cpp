/*
 * Waits for a command's answer and writes the log line only after success.
 */
#include "features/exec.hpp"

namespace orvane_yorn {

Task<Reply> exec(Ctx ctx, link::Command command, std::string log_line)
{
    CO_TRY(co_await ctx.ask(command));
    if (!log_line.empty())
        ctx.tab->log(std::move(log_line));
    co_return nullptr;
}

} // namespace orvane_yorn
