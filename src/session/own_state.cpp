#include "session/own_state.hpp"

#include "session/audio.hpp"
#include "session/pace.hpp"

namespace orvane_yorn::session {
namespace {

// The numbers of the newest statements, by their first property.
struct Told {
    std::map<std::string, std::uint64_t> newest;
};

Task<> tell(Task<Result<Rows>> answer, Later<Result<Rows>>::Giver give)
{
    give(co_await answer);
}

} // namespace

Later<Result<Rows>> tell_server(Tab& tab, link::Parameters properties)
{
    const std::string about = properties.front().first;
    auto& newest = tab.part<Told>().newest;
    auto is_newest = [&newest, about, mine = ++newest[about]] { return newest.at(about) == mine; };
    Later<Result<Rows>> answer;
    // The directory's task: whoever waits gets an answer after the tab has been closed, too.
    tab.directory.tasks.spawn(
        tell(ask_patiently(tab, {.name = "clientupdate", .parameters = std::move(properties), .is_by_itself = true},
                           link::usual_patience, is_newest),
             answer.giver()));
    return answer;
}

Task<> tell_away(TabRef tab)
{
    constexpr int invalid_size = 1541;
    const Result<Rows> answer = co_await tell_server(
        *tab, {{"client_away", tab->away ? "1" : "0"}, {"client_away_message", tab->away_message}});
    if (!answer && answer.error().id == invalid_size && tab->away)
        std::ignore = co_await tell_server(*tab, {{"client_away", "1"}, {"client_away_message", ""}});
}

void tell_own_state(Tab& tab)
{
    audio_changed(tab.directory);
    sync_audio_flags_to(tab);
    if (tab.away)
        tab.tasks.spawn(tell_away(tab.shared_from_this()));
    if (tab.directory.recording)
        tell_server(tab, {{"client_is_recording", "1"}});
}

} // namespace orvane_yorn::session
