/*
 * Resolves typed addresses against made-up nickname, service and host tables, comparing the
 * ordered address list or the error key. A lookup that sleeps for an hour shows the time limits
 * under a clock the test moves, and one last test uses the system's own lookup for localhost.
 */
#include "base/text.hpp"
#include "resolve/resolve.hpp"
#include "support/loop.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::resolve {
namespace {

// The table and name are taken by value because the coroutine may outlive the caller's temporaries
// while it sleeps. An unknown name gives a default value: no target, or an empty list.
template <typename T> Task<T> entry(std::map<std::string, T> table, std::string name)
{
    if (name.contains("silent"))
        co_await sleep(1h);
    co_return table[name];
}

Lookups made_up()
{
    using Found = std::optional<Target>;
    using Targets = std::vector<Target>;
    return {
        .nickname =
            [](std::string name) {
                // The thief's address would show up in the results if a nickname were allowed to
                // replace localhost or a dotted host name.
                const Target clan{"clan.example", 1}, thief{"6.6.6.6", 6};
                return entry<Found>({{"clan", clan}, {"plain.example", thief}, {"localhost", thief}}, name);
            },
        .service =
            [](std::string service, std::string host) {
                // Keys join service and host with a space. For both.example the ts3 record on port
                // 2 has to win over the dvk one on port 3.
                return entry<Targets>(
                    {{"ts3 both.example", {{"plain.example", 2}}},
                     {"dvk both.example", {{"plain.example", 3}}},
                     {"dvk clan.example", {{"10.0.0.4", 4}}},
                     {"ts3 twice.example", {{"gone.example", 5}, {"plain.example", 6}, {"clan.example", 7}}}},
                    service + " " + host);
            },
        .host =
            [](std::string host) {
                // plain.example lists IPv6 first on purpose, since the expected result puts IPv4
                // first.
                return entry<std::vector<std::string>>({{"plain.example", {"fd00::1", "10.0.0.1"}},
                                                        {"clan.example", {"10.0.0.2"}},
                                                        {"both.example", {"10.0.0.3"}},
                                                        {"intranet", {"fd00::2"}},
                                                        {"localhost", {"127.0.0.1"}}},
                                                       host);
            },
    };
}

TEST(Resolve, FindsTheAddressOfWhatWasTyped)
{
    const std::pair<const char*, const char*> cases[] = {
        {" 10.1.2.3 ", "10.1.2.3:9987"},
        {"10.1.2.3:5", "10.1.2.3:5"},
        {"::1", "[::1]:9987"},
        {"[::1]", "[::1]:9987"},
        {"[::1]:5", "[::1]:5"},
        {"oynserver://10.1.2.3?port=5", "10.1.2.3:5"},
        {"localhost", "127.0.0.1:9987"},
        {"plain.example", "10.0.0.1:9987 [fd00::1]:9987"},
        {"clan", "10.0.0.2:1"},
        {"intranet", "[fd00::2]:9987"},
        {"both.example", "10.0.0.1:2 [fd00::1]:2"},
        {"twice.example", "10.0.0.1:6 [fd00::1]:6 10.0.0.2:7"},
        {"clan.example", "10.0.0.4:4"},
        {"both.example:5", "10.0.0.3:5"},
        {"clan:5", "error.hostNotFound"},
        {"oynserver://?password=secret", "error.noAddress"},
        {"host:0", "error.badAddress"},
        {"host:65536", "error.badAddress"},
        {"[::1", "error.badAddress"},
        {"[::1]55", "error.badAddress"},
    };
    tests::TestLoop loop;
    for (const auto& [typed, expected] : cases) {
        const Result<std::vector<Address>> found = loop.wait(resolve(typed, made_up()));
        std::vector<std::string> addresses;
        for (const Address& address : found.value_or(std::vector<Address>()))
            addresses.push_back(address.text());
        // Success and failure share one column: joined addresses or the error key.
        EXPECT_EQ(found ? join(addresses, " ") : std::string(found.error().key), expected) << typed;
    }
}

Task<> resolve_into(std::string text, std::optional<Result<std::vector<Address>>>* outcome)
{
    *outcome = co_await resolve(text, made_up());
}

TEST(Resolve, GivesNicknameServicesAndHostFiveSecondsEach)
{
    tests::TestLoop loop;
    loop->advance(0s);
    // Declared before tasks, so it is destroyed after them and the pointer held by the coroutine
    // stays good.
    std::optional<Result<std::vector<Address>>> outcome;
    Tasks tasks;
    tasks.spawn(resolve_into("silent", &outcome));
    // The outcome must still be missing after 0, 5 and 10 seconds and present after 15, so the
    // three limits run one after the other.
    for (int lookup = 0; lookup < 3; ++lookup) {
        EXPECT_FALSE(outcome);
        loop->advance(5s);
        loop.settle();
    }
    // value() throws if nothing has arrived by now; what did arrive must be an error.
    EXPECT_FALSE(outcome.value().has_value());
}

// GLib answers for this name itself, without a name server.
TEST(Resolve, AsksTheSystemForNames)
{
    tests::TestLoop loop;
    loop->advance(0s);
    EXPECT_EQ(loop.wait(resolve("localhost:5")).value().front(), (Address{"127.0.0.1", 5}));
}

} // namespace
} // namespace orvane_yorn::resolve
