/*
 * Keeps the server's channel subscriptions in step with one wish for each tab: all channels or
 * none. subscribe_to_all sets the wish and sends its command; note_new_channel collects the ids of
 * channels made later, which follow sends in batches. The commands carry a test against the wish,
 * so one that a newer choice has overtaken can be told apart.
 */
#include "session/subscriptions.hpp"

namespace orvane_yorn::session {
namespace {

struct Subscriptions {
    bool to_all = false;
    std::vector<std::int64_t> new_channels; // not subscribed to yet
    bool is_following = false;
};

Task<Result<Rows>> settle(TabRef tab, bool wanted, Later<Result<Rows>> answer)
{
    Result<Rows> outcome = co_await answer;
    // When unsubscribing fails, the wish goes back to all, so new channels are followed again.
    if (!outcome && !wanted)
        tab->part<Subscriptions>().to_all = true;
    co_return outcome;
}

// Those that are made while the server answers go together: somebody may build a whole tree.
Task<> follow(TabRef tab)
{
    Subscriptions& own = tab->part<Subscriptions>();
    own.is_following = true;
    // Ids noted during the wait for an answer land in the emptied list and bring another round: 5
    // and 7 go out as one command with two "cid" groups.
    while (!own.new_channels.empty()) {
        link::Command command{"channelsubscribe"};
        for (const std::int64_t id : std::exchange(own.new_channels, {})) {
            if (!command.parameters.empty())
                command.parameters.emplace_back("|", "");
            command.parameters.emplace_back("cid", id);
        }
        command.is_wanted = [&own] { return own.to_all; };
        std::ignore = co_await tab->ask(std::move(command));
    }
    own.is_following = false;
}

} // namespace

Task<Result<Rows>> subscribe_to_all(Tab& tab, bool wanted)
{
    Subscriptions& own = tab.part<Subscriptions>();
    own.to_all = wanted;
    own.new_channels.clear();
    return settle(tab.shared_from_this(), wanted,
                  tab.ask({.name = wanted ? "channelsubscribeall" : "channelunsubscribeall",
                           .is_wanted = [&own, wanted] { return own.to_all == wanted; }}));
}

void note_new_channel(Tab& tab, std::int64_t id)
{
    Subscriptions& own = tab.part<Subscriptions>();
    if (!tab.connected() || !own.to_all)
        return;
    own.new_channels.push_back(id);
    if (!own.is_following)
        tab.tasks.spawn(follow(tab.shared_from_this()));
}

} // namespace orvane_yorn::session
