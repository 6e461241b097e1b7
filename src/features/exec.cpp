#include "features/exec.hpp"

namespace orvane_yorn {

Task<Reply> exec(Ctx ctx, link::Command command, std::string log_line)
{
    if (const Result<Rows> answer = co_await ctx.ask(command); !answer)
        co_return fail(answer.error());
    if (!log_line.empty())
        ctx.tab->log(std::move(log_line));
    co_return nullptr;
}

} // namespace orvane_yorn
