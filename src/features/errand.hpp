#pragma once
#include "session/tab.hpp"

namespace orvane_yorn {

class App;

// What a form has set going on a server. Until the server has some of it, the form's "Cancel" takes all of it back.
class Errand : public std::enable_shared_from_this<Errand> {
public:
    // `tell` hears when the server gets some of it, and when it has refused that for its pace: then all waits again.
    explicit Errand(std::function<void(bool is_sent)> tell)
        : tell(std::move(tell))
    {
    }

    // Makes the command a part of it.
    void take_in(link::Command& command);
    // Whoever waits for the command's answer hears at once when it is taken back.
    void follow(const Later<Result<Rows>>& answer) { waiting.push_back(answer.giver()); }
    bool is_taken_back() const { return taken_back; }
    // False when the server has some of it.
    bool take_back();

private:
    void count(int change);

    const std::function<void(bool)> tell;
    std::vector<Later<Result<Rows>>::Giver> waiting;
    int sent = 0;
    bool taken_back = false;
};

// The one to which a page call belongs, by the name that its form has given it; null without a name.
std::shared_ptr<Errand> errand_named(App& app, const std::string& name);
// Also one of which no call has come yet. False when the server has some of it.
bool take_back_errand(App& app, const std::string& name);

} // namespace orvane_yorn
