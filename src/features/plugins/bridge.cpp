/*
 * Runs the operations that a plugin calls by name. operate finds the name in one table built from
 * the lists of several features, checks the permission, and either awaits the operation or lets it
 * plan a deed. Deeds run on the pool, one batch at a time for each plugin, behind the host's
 * file_work gate. operate_all does the same for a list of calls and stops once the answers are
 * long. The operations defined here write the log, describe the host, take the page's replies and
 * keep its subscriptions.
 */
#include "features/plugins/bridge.hpp"

#include "base/text.hpp"
#include "features/plugins/server.hpp"
#include "platform/build.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// From operation to the permission that operate asks for: "voice.setClientMuted" needs
// "voice.volume". An operation without an entry passes that check, so a new one that needs a
// permission must be added here. The events check their own, as it depends on the kind.
const std::map<std::string_view, std::string_view> permissions = {
    {"connection.list", "connection.read"},       {"connection.state", "connection.read"},
    {"connection.serverUid", "connection.read"},  {"connection.findClient", "connection.read"},
    {"connection.move", "connection.move"},       {"connection.nickname", "connection.nickname"},
    {"voice.setClientVolume", "voice.volume"},    {"voice.setClientMuted", "voice.volume"},
    {"voice.setSpatialEnabled", "voice.spatial"}, {"voice.setListenerPose", "voice.spatial"},
    {"voice.setClientPose", "voice.spatial"},     {"voice.clearClientPose", "voice.spatial"},
    {"voice.resetSpatial", "voice.spatial"},      {"voice.setWhisperTargets", "voice.whisper"},
    {"voice.clearWhisper", "voice.whisper"},      {"voice.playSound", "voice.sound"},
    {"voice.stopSound", "voice.sound"},           {"voice.playTransmitSound", "voice.sound"},
    {"voice.stopTransmitSound", "voice.sound"},
};

// Without a limit a talkative plugin would fill the log, which then takes nothing more from anybody.
void write_log(const Caller& caller, const json& arguments)
{
    constexpr std::size_t longest = 16'000, most = 2 << 20;
    std::size_t& logged = caller.host->logged;
    // The line that crosses the limit is still written, after the warning below. From the next one
    // on the function ends here, so the warning comes once.
    if (logged > most)
        return;
    const std::string line = cut_chars(text(arguments, "text"), longest);
    logged += line.size();
    if (logged > most)
        log::warn("[plugin:{}] has written too much; the rest is left out", caller.host->id);
    const std::string level = text(arguments, "level");
    if (level == "error")
        log::error("[plugin:{}] {}", caller.host->id, line);
    else if (level == "warn")
        log::warn("[plugin:{}] {}", caller.host->id, line);
    else
        log::info("[plugin:{}] {}", caller.host->id, line);
}

Outcome describe_host(const Caller& caller)
{
    const auto& [id, name, version, description, declared, entry, ui] = caller.host->manifest;
    // The page loads the entry relative to its own address, where serve answers "plugin/". So
    // "\dist\main.js" becomes "./plugin/dist/main.js". An entry that is empty or all slashes has
    // no first other character, and the minimum keeps substr within the text.
    const std::string slashed = replace_all(entry, "\\", "/");
    const std::size_t start = std::min(slashed.find_first_not_of('/'), slashed.size());
    return json{{"appVersion", platform::app_version().text()},
                {"arch", "x64"},
                {"entryUrl", "./plugin/" + slashed.substr(start)},
                {"id", id},
                {"name", name},
                {"permissions", declared},
                {"platform", "linux"},
                {"pluginPath", valid_utf8(caller.host->folder.string())},
                {"version", version}};
}

// A server's answer can be long, so it isn't copied. Its body comes as the call's bytes.
Task<Outcome> page_replies(Caller caller, json arguments)
{
    // Begins as a failure: a missing module counts before the error's text, and without either the
    // general error stands. Just an "ok" that is exactly true replaces it.
    const json& number = member(arguments, "id");
    const std::string problem = trimmed(text(arguments, "error"));
    const std::string module = text(arguments, "missingModule");
    Reply reply = fail(!module.empty()       ? Error{"error.pluginModule", {{"name", module}}}
                           : problem.empty() ? Error{"error.pluginError"}
                                             : verbatim(problem));
    if (member(arguments, "ok") == json(true)) {
        reply = Reply(std::in_place, std::move(arguments["value"]));
        if (arguments.contains("data") && reply->is_object())
            (*reply)["body"] = std::move(arguments["data"]);
    }
    // An id that isn't an unsigned number is passed on as 0.
    take_reply(*caller.host, number.is_number_unsigned() ? number.get<std::uint64_t>() : 0, std::move(reply));
    co_return nullptr;
}

std::unexpected<Refusal> missing_permission(const Host& host, std::string_view name)
{
    return refuse(fmt::format("Plugin {} missing permission: {}", host.id, name));
}

template <bool wanted> Outcome subscribe(const Caller& caller, const json& arguments)
{
    const std::string kind = text(arguments, "kind");
    // Checked before the permission, so that a plugin learns that the kind is unknown and not that
    // it lacks a permission nobody can declare.
    if (kind != "talk" && kind != "mute" && kind != "connection")
        return refuse("Unbekanntes Plugin-Ereignis: " + kind);
    if (!caller.host->permissions.contains("events." + kind))
        return missing_permission(*caller.host, "events." + kind);
    if (wanted)
        caller.host->subscriptions.insert(kind);
    else
        caller.host->subscriptions.erase(kind);
    return nullptr;
}

const Operations own_operations = {
    {"log", write_log},
    {"host.info", describe_host},
    {"host.ready", [](const Caller& caller) { caller.host->on_ready(true); }}, // the first one counts
    {"host.reply", page_replies},
    {"events.subscribe", subscribe<true>},
    {"events.unsubscribe", subscribe<false>},
};

const Operation* find(std::string_view name)
{
    // Built at the first call and not at the program's start, when the lists from other source
    // files might not be constructed yet. Of two operations with the same name the earlier list's
    // stays. The table doesn't change afterwards, so pointers into it remain valid.
    static const auto all = [] {
        std::map<std::string_view, Operation> all;
        for (const Operations* some :
             {&own_operations, &file_operations, &storage_operations, &desktop_operations, &window_operations,
              &server_operations, &connection_operations, &voice_operations})
            all.insert(some->begin(), some->end());
        return all;
    }();
    const auto found = all.find(name);
    return found == all.end() ? nullptr : &found->second;
}

// One after the other for each plugin.
Task<std::vector<Outcome>> work_on_files(Caller caller, std::vector<Deed> deeds, std::size_t most)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    // Asked again, since the host may have been torn down while this waited for its turn. There is
    // still one outcome for each deed, as operate takes the first.
    if (caller.host->torn_down)
        co_return std::vector<Outcome>(deeds.size(), nullptr);
    co_return co_await on(caller.app->pool, [deeds = std::move(deeds), most]() mutable {
        std::vector<Deed> own = std::move(deeds); // their texts may be long, so they are freed there too
        std::vector<Outcome> outcomes;
        for (std::size_t length = 0; Deed & deed : own) {
            outcomes.push_back(deed());
            // Checked after the deed, so at least one runs even when most is 0. With a limit of
            // 1024 KB and answers of 600 KB, the second brings 1200 KB and the third deed isn't
            // started.
            if ((length += length_of(outcomes.back())) > most)
                break;
        }
        return outcomes;
    });
}

bool is_about_files(const json& call)
{
    // An unknown name isn't about files, so its list goes one by one through operate, which
    // refuses that call alone.
    const Operation* operation = find(text(call, "op"));
    return operation && operation->planned;
}

json arguments_of(json& call)
{
    // Something other than an object has no "args" to look up and gives null.
    return call.is_object() ? std::move(call["args"]) : json();
}

// As plugins must send it: padded, and without bits that belong to no byte.
std::optional<std::string> read_base64(std::string_view text)
{
    std::optional<std::string> bytes = from_base64(text);
    // Padding and spare bits occur in the last group of four characters, so that one alone is
    // written again and compared. For 5 bytes it begins at 4 / 3 * 3 = 3. "QR==" would stand for
    // the same byte as "QQ==", but to_base64 writes the latter, so the former is refused.
    if (bytes && !text.empty()
        && to_base64(std::string_view(*bytes).substr((bytes->size() - 1) / 3 * 3)) != text.substr(text.size() - 4))
        return {};
    return bytes;
}

} // namespace

std::size_t length_of(const Outcome& outcome)
{
    // Counts texts and binary. Errors, numbers and objects are 0 and use up nothing of a batch's
    // limit.
    return !outcome            ? 0
        : outcome->is_string() ? outcome->get_ref<const std::string&>().size()
        : outcome->is_binary() ? outcome->get_binary().size()
                               : 0;
}

Task<Outcome> operate(Caller caller, std::string name, json arguments)
{
    const Operation* operation = find(name);
    if (!operation)
        co_return refuse("Unbekannte Plugin-Funktion: " + name);
    if (const auto needed = permissions.find(name);
        needed != permissions.end() && !caller.host->permissions.contains(std::string(needed->second)))
        co_return missing_permission(*caller.host, needed->second);
    if (caller.host->torn_down) // whatever it began now would outlast it
        co_return nullptr;
    if (!operation->planned)
        co_return co_await (*operation)(caller, std::move(arguments));
    std::vector<Deed> deed;
    deed.push_back(operation->planned(caller, std::move(arguments)));
    // With a limit of 0 the one deed still runs, so there is a first outcome to return.
    std::vector<Outcome> outcome = co_await work_on_files(caller, std::move(deed), 0);
    co_return std::move(outcome.front());
}

Task<std::vector<Outcome>> operate_all(Caller caller, json calls, std::size_t most)
{
    // If all calls are about files they share one turn at the gate and one trip to the pool. The
    // check also means that find can't return null below. An empty list passes it and gives no
    // outcomes.
    if (std::ranges::all_of(calls, is_about_files)) {
        std::vector<Deed> deeds;
        for (json& call : calls)
            deeds.push_back(find(text(call, "op"))->planned(caller, arguments_of(call)));
        co_return co_await work_on_files(caller, std::move(deeds), most);
    }
    std::vector<Outcome> outcomes;
    for (std::size_t length = 0; json & call : calls) {
        // Each call is awaited before the next begins, so a later one can rely on what an earlier
        // one did.
        outcomes.push_back(co_await operate(caller, text(call, "op"), arguments_of(call)));
        if ((length += length_of(outcomes.back())) > most)
            break;
    }
    co_return outcomes;
}

std::optional<std::string_view> bytes_in(const json& arguments, std::string_view name, std::string& room)
{
    // Binary is viewed where it lies, in arguments; Base64 is decoded into room and viewed there.
    // The caller must keep both alive and unchanged for as long as it uses the view.
    const json& value = member(arguments, name);
    if (value.is_binary())
        return std::string_view(reinterpret_cast<const char*>(value.get_binary().data()), value.get_binary().size());
    std::optional<std::string> decoded = read_base64(text(arguments, name));
    if (!decoded)
        return {};
    room = std::move(*decoded);
    return room;
}

} // namespace orvane_yorn::features::plugins
