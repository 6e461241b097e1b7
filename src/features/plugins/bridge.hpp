#pragma once
#include "features/plugins/host.hpp"

// What a plugin's page can ask of the program: named operations, most of them behind a permission of its manifest.
namespace orvane_yorn::features::plugins {

struct Refusal {
    std::string text;
    const char* code = nullptr; // as Node's, such as "ENOENT"
};
using Outcome = std::expected<json, Refusal>;

inline std::unexpected<Refusal> refuse(std::string text, const char* code = nullptr)
{
    return std::unexpected(Refusal{std::move(text), code});
}
inline std::unexpected<Refusal> refuse(const Error& error)
{
    return refuse(i18n::plain(error, "de"));
}
// An answer that goes out as it is, and not as a text of JSON. The subtype tells it from one that is written already.
inline json bytes_alone(std::string_view bytes)
{
    return json::binary({bytes.begin(), bytes.end()}, 1);
}

struct Caller {
    App* app;
    HostRef host;
};

// Work on the plugin's files. It happens on the pool.
using Deed = std::move_only_function<Outcome()>;

// One that is only planned is done on the pool.
struct Operation : Handler<Caller, Outcome> {
    using Handler::Handler;
    Operation(Deed (*planned)(const Caller&, json))
        : Handler([] {})
        , planned(planned)
    {
    }

    Deed (*planned)(const Caller&, json) = nullptr;
};
using Operations = std::vector<std::pair<std::string_view, Operation>>;

Task<Outcome> operate(Caller caller, std::string name, json arguments);
// The same for many, [{"op", "args"}, …], in their order. It ends early once the outcomes are that long.
Task<std::vector<Outcome>> operate_all(Caller caller, json calls, std::size_t most);
// Of an outcome that may be long.
std::size_t length_of(const Outcome& outcome);

// The argument as it came beside the call, or decoded into `room`. Nothing when it is neither bytes nor Base64.
std::optional<std::string_view> bytes_in(const json& arguments, std::string_view name, std::string& room);

// No link leaves the program sooner after another.
inline constexpr Loop::Time link_pause = 1s;

// The operations' own homes.
extern const Operations file_operations;
extern const Operations storage_operations;
extern const Operations desktop_operations; // dialogs, links and shortcuts
extern const Operations window_operations;
extern const Operations connection_operations;
extern const Operations voice_operations;

} // namespace orvane_yorn::features::plugins
