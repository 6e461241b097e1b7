#include "features/coalesced.hpp"

namespace orvane_yorn {
namespace {

struct Inflight {
    std::map<std::string, std::vector<Later<Reply>::Giver>> waiting;
};

// However the work ends, those who wait hear of it, and the next one begins anew.
struct InflightGuard {
    App& app;
    const std::string key;
    Reply reply = fail("error.requestCancelled");

    ~InflightGuard()
    {
        for (const auto others = app.part<Inflight>().waiting.extract(key); const auto& give : others.mapped())
            give(reply);
    }
};

} // namespace

Task<Reply> coalesced(App* app, std::string key, Task<Reply> work)
{
    auto& waiting = app->part<Inflight>().waiting;
    if (auto running = waiting.find(key); running != waiting.end()) {
        Later<Reply> reply;
        running->second.push_back(reply.giver());
        co_return co_await reply;
    }
    waiting[key];
    InflightGuard guard{*app, key};
    guard.reply = co_await work;
    co_return guard.reply;
}

} // namespace orvane_yorn
