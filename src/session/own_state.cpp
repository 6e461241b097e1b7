#include "session/own_state.hpp"

#include "link/refusals.hpp"
#include "runtime/wait.hpp"
#include "session/audio.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// The numbers of the newest statements, by their first property.
struct Told {
    std::map<std::string, std::uint64_t> newest;
};

// Others see these beside the user's name, so they must come true, however late.
constexpr std::string_view switches[] = {"client_input_muted", "client_away", "client_is_recording",
                                         "client_input_hardware"};

// Whoever waits hears of a refusal after half a minute. A switch is told again all the same.
Task<> tell(TabRef tab, link::Command command, Later<Result<Rows>>::Giver give)
{
    const bool is_switch = std::ranges::count(switches, command.parameters.front().first) > 0;
    for (;;) {
        Result<Rows> answer = co_await tab->ask(command);
        const bool is_too_early = !answer && link::is_flooding(answer.error());
        give(std::move(answer));
        if (!is_switch || !is_too_early || !command.is_wanted())
            co_return;
        co_await sleep(10s);
    }
}

} // namespace

Later<Result<Rows>> update_self(Tab& tab, link::Command command)
{
    const std::string about = command.parameters.front().first;
    auto& newest = tab.part<Told>().newest;
    command.is_wanted = [&newest, about, mine = ++newest[about], is_wanted = std::move(command.is_wanted)] {
        return newest.at(about) == mine && (!is_wanted || is_wanted());
    };
    Later<Result<Rows>> answer;
    // The directory's task: whoever waits gets an answer after the tab has been closed, too.
    tab.directory.tasks.spawn(tell(tab.shared_from_this(), std::move(command), answer.giver()));
    return answer;
}

Later<Result<Rows>> tell_server(Tab& tab, link::Parameters properties)
{
    return update_self(tab, {"clientupdate", std::move(properties)});
}

Later<Result<Rows>> tell_unasked(Tab& tab, link::Parameters properties)
{
    return update_self(tab, {.name = "clientupdate", .parameters = std::move(properties), .is_by_itself = true});
}

Task<> tell_away(TabRef tab)
{
    constexpr int invalid_size = 1541;
    const Result<Rows> answer =
        co_await tell_server(*tab, {{"client_away", tab->away}, {"client_away_message", tab->away_message}});
    if (!answer && answer.error().id == invalid_size && tab->away)
        std::ignore = co_await tell_server(*tab, {{"client_away", "1"}, {"client_away_message", ""}});
}

void tell_hardware(Tab& tab)
{
    const auto& [microphone, speakers] = tab.directory.hardware;
    tell_unasked(tab, {{"client_input_hardware", microphone}, {"client_output_hardware", speakers}});
}

void tell_own_state(Tab& tab)
{
    audio_changed(tab.directory);
    sync_audio_flags_to(tab);
    if (tab.away)
        tab.tasks.spawn(tell_away(tab.shared_from_this()));
    if (tab.part<Commander>().is_on)
        tell_unasked(tab, {{"client_is_channel_commander", "1"}});
    if (tab.directory.recording)
        tell_unasked(tab, {{"client_is_recording", "1"}});
    if (tab.directory.hardware != voice::Hardware())
        tell_hardware(tab);
}

} // namespace orvane_yorn::session
