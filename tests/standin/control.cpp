/*
 * Carries out orders that arrive as JSON objects, by changing a simulated server and its world.
 * obey() looks the order's "do" up in a table, runs the handler found there, and wraps its result,
 * or the text of an exception, as the reply. Handlers that act on clients share addressed(), which
 * turns "who" into client numbers. Those that set how the server behaves write straight into the
 * Host, where the new values hold until the next such order. Meanwhile the lines that clients send
 * gather in `heard`, for an order to fetch.
 */
#include "standin/control.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "runtime/wait.hpp"
#include "standin/broadcasts.hpp"
#include "standin/people.hpp"

namespace orvane_yorn::standin {
namespace {

constexpr std::size_t most_heard = 10000;

// Those whom the order names by "who"; without a name, the real clients.
std::vector<int> addressed(const World& world, const json& order)
{
    // A world number of 0 counts as "not found" here. The exception for an unknown name ends up as
    // the "error" text of obey()'s reply.
    const std::string nickname = text(order, "who");
    if (nickname.empty())
        return world.real_clients();
    if (const int id = world.client_named(nickname))
        return {id};
    throw std::runtime_error("nobody is called " + nickname);
}

Row properties(const json& order)
{
    // Strings go in as they are, without JSON's quotes; numbers and other values are first written
    // out as text.
    Row row;
    for (const auto& [name, value] : member(order, "properties").items())
        row[name] = value.is_string() ? value.get<std::string>() : to_text(value);
    return row;
}

json say(Control& control, const json& order)
{
    for (int id : addressed(control.host.world, order))
        control.host.world.clients.at(id).seat.value().say(text(order, "line"));
    return {};
}

json act(Control& control, const json& order)
{
    // Takes the line the way Host::take() does for one from the network, but goes round it: no
    // mood delays or drops the answer, and the line doesn't show up in `heard`.
    for (int id : addressed(control.host.world, order))
        control.host.world.take(id, text(order, "line"));
    return {};
}

json kick(Control& control, const json& order)
{
    const Row details = {{"invokerid", "0"}, {"invokername", "Server"}, {"reasonmsg", text(order, "message")}};
    // addressed() returns a list of its own, so removing clients can't disturb this loop.
    for (int id : addressed(control.host.world, order))
        control.host.world.remove(id, Reason::Kick, details);
    return {};
}

json crowd(Control& control, const json& order)
{
    World& world = control.host.world;
    // Leaving comes before returning, so one order can do both. A count that isn't given is 0.
    leave_together(world, int(integer(order, "timeOut").value_or(0)), Reason::TimedOut);
    come_back_together(world, int(integer(order, "return").value_or(0)));
    return {};
}

json add_channel(Control& control, const json& order)
{
    return control.host.world.add_channel(text(order, "name"), int(integer(order, "parent").value_or(0)),
                                          properties(order));
}

json add_person(Control& control, const json& order)
{
    return control.host.world.add_person(text(order, "name"), int(integer(order, "channel").value_or(1)),
                                         properties(order));
}

json refuse(Control& control, const json& order)
{
    auto& refusals = control.host.world.refusals;
    // Erasing first makes an order without "id" lift the refusal of that command, while one with
    // "id" replaces what was there.
    refusals.erase(text(order, "command"));
    if (const auto id = integer(order, "id"))
        refusals[text(order, "command")] = verbatim(text(order, "message"), int(*id));
    return {};
}

json put_file(Control& control, const json& order)
{
    control.host.world.files.put(int(integer(order, "channel").value_or(0)), text(order, "path"),
                                 from_base64(text(order, "base64")).value());
    return {};
}

json treat_files(Control& control, const json& order)
{
    Files& files = control.host.world.files;
    // Both settings are written each time: leaving out "breaksOffAfter" takes the limit away, and
    // leaving out "delay" sets it to 0. Transfers read the delay again at each piece, so those
    // under way feel the change too.
    files.delay = std::chrono::milliseconds(integer(order, "delay").value_or(0));
    files.breaks_off_after = integer(order, "breaksOffAfter");
    return {};
}

json talk(Control& control, const json& order)
{
    const World& world = control.host.world;
    const auto sentence = opt_text(order, "sentence");
    // A sentence wins over "hertz"; with neither, it's a tone of 440 Hz. The second member is true
    // for a tone and false for a sentence.
    Mouths::Speech speech{sentence ? speak("slt", *sentence) : tone(int(integer(order, "hertz").value_or(440))),
                          !sentence};
    if (boolean(order, "whisper")) {
        // A whisper goes to the real clients, whoever "who" names as its speakers.
        const std::vector<int> listeners = world.real_clients();
        speech.whisper = {.clients = {listeners.begin(), listeners.end()}};
    }
    for (int id : addressed(world, order))
        control.mouths.begin(id, speech);
    return {};
}

json hush(Control& control, const json& order)
{
    for (int id : addressed(control.host.world, order))
        control.mouths.end(id);
    return {};
}

json show_video(Control& control, const json& order)
{
    const Pattern usual;
    // What the order leaves out comes from Pattern's own defaults: with only "width" 640, the
    // picture is "smpte" at 640 by 540.
    const Pattern pattern{opt_text(order, "pattern").value_or(usual.name),
                          int(integer(order, "width").value_or(usual.width)),
                          int(integer(order, "height").value_or(usual.height))};
    for (int id : addressed(control.host.world, order))
        control.host.world.part<Broadcasts>().show(id, boolean(order, "camera") ? Picture::Camera : Picture::Screen,
                                                   pattern);
    return {};
}

json relay_video(Control& control, const json&)
{
    control.host.world.part<Broadcasts>().leave_to_others();
    return {};
}

json cut_video(Control& control, const json& order)
{
    for (int id : addressed(control.host.world, order))
        control.host.world.part<Broadcasts>().cut(id);
    return {};
}

json clients(Control& control, const json& order)
{
    // Starts as an array, so that an empty result reads [] and not null.
    json list = json::array();
    for (int id : addressed(control.host.world, order)) {
        const Client& client = control.host.world.clients.at(id);
        list.push_back({{"id", id},
                        {"nickname", arg(client.row, "client_nickname")},
                        {"channel", client.channel},
                        {"voiceFrames", client.voice_frames},
                        {"said", client.said},
                        {"properties", client.row}});
    }
    return list;
}

json weather(Control& control, const json& order)
{
    auto share = [&](const char* name) { return number(order, name).value_or(0); };
    // All three shares are replaced together, so an order without any of them brings back calm
    // weather.
    control.host.server.weather = {share("lost"), share("doubled"), share("reordered")};
    return {};
}

json mood(Control& control, const json& order)
{
    auto ms = [&](const char* name) { return Loop::Time(integer(order, name).value_or(0)); };
    // Left-out times and "lost" become 0. With "most" and "lost" at 0 and "inParts" off,
    // Host::take() lets answers through directly, whatever the other two say.
    control.host.mood = {ms("least"), ms("most"), number(order, "lost").value_or(0), boolean(order, "shuffled"),
                         boolean(order, "inParts")};
    return {};
}

json pace(Control& control, const json& order)
{
    auto whole = [&](const char* name) { return int(integer(order, name).value_or(0)); };
    control.host.world.pace = {whole("refusedAbove"), whole("bannedAbove"),
                               std::chrono::seconds(integer(order, "ban").value_or(10))};
    return {};
}

json silence(Control& control, const json& order)
{
    // Without "on" this switches silence on. The new state is also the reply's value.
    return control.host.server.silent = boolean(order, "on", true);
}

json stop(Control& control, const json&)
{
    control.host.switch_off();
    return {};
}

json start(Control& control, const json&)
{
    control.host.server.start();
    return {};
}

// Handlers run to their end without suspending; what needs to wait belongs in obey(). Those that
// return {} give {"value": null}.
const std::map<std::string, json (*)(Control&, const json&)> orders = {
    {"say", say},
    {"act", act},
    {"kick", kick},
    {"crowd", crowd},
    {"addChannel", add_channel},
    {"addPerson", add_person},
    {"refuse", refuse},
    {"putFile", put_file},
    {"treatFiles", treat_files},
    {"talk", talk},
    {"hush", hush},
    {"showVideo", show_video},
    {"cutVideo", cut_video},
    {"relayVideo", relay_video},
    {"clients", clients},
    {"heard", [](Control& control, const json&) { return json(control.heard); }},
    {"weather", weather},
    {"mood", mood},
    {"pace", pace},
    {"silence", silence},
    {"stop", stop},
    {"start", start},
};

} // namespace

Control::Control(Options options)
    : host(options)
{
    // The callback keeps `this`, so a Control has to stay where it was made.
    host.on_line = [this](const std::string& line) {
        // At 10000 lines the oldest 5000 go in one sweep, which spares moving the whole vector for
        // each new line. From then on it holds between 5001 and 10000.
        if (heard.size() == most_heard)
            heard.erase(heard.begin(), heard.begin() + most_heard / 2);
        heard.push_back(line);
    };
}

// Takes the order by value, since the coroutine may sleep and still needs it afterwards.
Task<json> Control::obey(json order)
{
    const std::string name = text(order, "do");
    if (!orders.contains(name))
        co_return json{{"error", "unknown order: " + name}};
    // A stop with a message first tells the world, then gives the server time to deliver: up to
    // 1000 rounds of 10 ms, so about 10 seconds. After that it goes on to the "stop" handler even
    // if something hasn't arrived.
    if (name == "stop" && order.contains("message")) {
        host.world.stop(text(order, "message"));
        for (int patience = 0; patience < 1000 && !host.server.all_arrived(); ++patience)
            co_await sleep(10ms);
    }
    try {
        // When a handler throws halfway through several clients, what it did to the earlier ones
        // stays done.
        co_return json{{"value", orders.at(name)(*this, order)}};
    } catch (const std::exception& failure) {
        co_return json{{"error", failure.what()}};
    }
}

} // namespace orvane_yorn::standin
