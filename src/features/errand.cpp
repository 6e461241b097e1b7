/*
 * Keeps track, by name, of what a form has set going, so that it can be taken back while the
 * server has none of it. Commands report each sending and each refusal to count, which speaks up
 * only when the number leaves zero or returns to it: 0, 1, 2, 1, 0 tells twice.
 */
#include "features/errand.hpp"

#include "features/app.hpp"

namespace orvane_yorn {
namespace {

struct Errands {
    std::map<std::string, std::weak_ptr<Errand>> by_name;
    std::vector<std::shared_ptr<Errand>> taken_back; // their forms may be about to ask for more
};

} // namespace

void Errand::take_in(link::Command& command)
{
    // The commands hold the errand, as the map by name has only weak pointers.
    command.is_wanted = [self = shared_from_this(), is_wanted = std::move(command.is_wanted)] {
        return !self->taken_back && (!is_wanted || is_wanted());
    };
    command.on_way = [self = shared_from_this()](bool is_sent) { self->count(is_sent ? 1 : -1); };
}

void Errand::count(int change)
{
    const bool was_sent = sent > 0;
    sent += change;
    if (was_sent != (sent > 0))
        tell(sent > 0);
}

bool Errand::take_back()
{
    if (sent > 0)
        return false;
    taken_back = true;
    for (const auto& give : std::exchange(waiting, {}))
        give(fail(verbatim("taken-back")));
    return true;
}

std::shared_ptr<Errand> errand_named(App& app, const std::string& name)
{
    if (name.empty())
        return nullptr;
    auto& by_name = app.part<Errands>().by_name;
    std::erase_if(by_name, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr<Errand> errand = by_name[name].lock();
    if (!errand) {
        errand = std::make_shared<Errand>(
            [&app, name](bool is_sent) { app.emit("app:on-errand-sent", {{"errand", name}, {"isSent", is_sent}}); });
        by_name[name] = errand;
    }
    return errand;
}

bool take_back_errand(App& app, const std::string& name)
{
    const std::shared_ptr<Errand> errand = errand_named(app, name);
    if (!errand || !errand->take_back())
        return false;
    // Without this the errand could end here, and a later call of that name would get a fresh one
    // and be sent.
    app.part<Errands>().taken_back.push_back(errand);
    return true;
}

} // namespace orvane_yorn
