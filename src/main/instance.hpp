#pragma once
#include "base/glib.hpp"
#include "runtime/task.hpp"
#include "store/files.hpp"

namespace orvane_yorn {

// One program for each data folder: a lock on the folder, and a socket in it for later starts.
class Instance {
public:
    // Null when another program has the folder; it got the arguments then.
    static std::unique_ptr<Instance> claim(const fs::path& folder, const std::vector<std::string>& arguments);

    // Hands on the arguments of later starts, also of those that came before this call.
    Task<> serve(std::function<void(std::vector<std::string>)> on_launch);

    // Gets what lets this program's window come to the front for a later start, before its arguments.
    std::function<void(std::string)> on_activation_token = [](const std::string&) {};

    // This program is ending: a later start waits for that, and then runs itself.
    void send_away();

private:
    Instance() = default;

    Descriptor folder;
    Ref<GSocket> socket;
};

} // namespace orvane_yorn
