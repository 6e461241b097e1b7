/*
 * Keeps an output stream, and an input stream while one is wanted, open on the device that the
 * preferences lead to. A wish only marks a side as stale; settle() then starts a single round that
 * closes and opens the stale sides on the devices' thread and notes the outcome on the core. Every
 * two seconds, and when a sound system reports a change, look() compares where a side is open with
 * where it should be and marks it stale if they differ. Errors of a running stream are posted to
 * the core and lead to the same round.
 */
#include "voice/devices.hpp"

#include "i18n/i18n.hpp"
#include "runtime/wait.hpp"
#include "voice/device_samples.hpp"
#include "voice/playback.hpp"

namespace orvane_yorn::voice {
namespace {

constexpr std::string_view id_prefix = "ma-";

// One text key for each point at which open() can give up, in the order in which it gets there,
// with the side's name for logs.
struct Words {
    std::string_view name;
    TextKey missing, not_usable, wrong_format, failed, not_started;
};

const Words& words_for(Direction direction)
{
    static constexpr Words input{.name = "input",
                                 .missing = "error.noMicrophone",
                                 .not_usable = "error.microphoneUnusable",
                                 .wrong_format = "error.microphoneFormat",
                                 .failed = "error.microphoneFailed",
                                 .not_started = "error.microphoneNotStarted"};
    static constexpr Words output{.name = "output",
                                  .missing = "error.noSpeaker",
                                  .not_usable = "error.speakerUnusable",
                                  .wrong_format = "error.speakerFormat",
                                  .failed = "error.speakerFailed",
                                  .not_started = "error.speakerNotStarted"};
    return direction == Direction::Input ? input : output;
}

// Undoes what entries() puts before a name: "ma-x" gives "x", while an id without the prefix is
// taken as it is.
std::string device_name(const DeviceChoice& choice)
{
    return choice.id.substr(choice.id.starts_with(id_prefix) ? id_prefix.size() : 0);
}

} // namespace

// The answer is empty both when the choice follows the default and when the chosen device is not
// in the list. A caller that has to tell these apart must ask follows_default() itself, as
// described() does.
std::optional<std::string> pick_device(const std::vector<Device>& devices, const DeviceChoice& choice)
{
    if (choice.follows_default())
        return {};
    auto found = std::ranges::find(devices, device_name(choice), &Device::name);
    if (found == devices.end())
        found = std::ranges::find(devices, choice.name, &Device::label);
    return found == devices.end() ? std::nullopt : std::optional(found->name);
}

Devices::Devices(SoundSystems given, const AudioPrefs& prefs, Mixer& mixer, Capture& capture, Events events)
    : systems(std::move(given))
    , prefs(prefs)
    , mixer(mixer)
    , capture(capture)
    , events(std::move(events))
{
    // A system's callback does no more than post; the members are touched in the posted work, on
    // the core.
    auto look_again = [this, core = home.road()] {
        core.post([this] {
            this->events.on_list_change();
            tasks.spawn(look());
        });
    };
    for (SoundSystem* system : {systems.server.get(), systems.cards.get()})
        if (system)
            system->on_change(look_again);
    tasks.spawn(watch());
}

Devices::~Devices()
{
    // The tasks end first, so that none asks for another opening after the closing below. The
    // streams belong to the devices' thread and are closed there.
    tasks.end_now();
    thread.post([this] {
        close(input);
        close(output);
    });
}

void Devices::reopen()
{
    // An input that is not wanted is closed by the round and not opened again.
    input.stale = output.stale = true;
    settle();
}

void Devices::want_input(bool wanted)
{
    // The engine repeats its wish after every change of its own, so an unchanged one must not
    // disturb the open stream.
    if (std::exchange(input.wanted, wanted) == wanted)
        return;
    input.stale = true;
    settle();
}

const std::optional<Error>& Devices::error() const
{
    // If the microphone failed and then the speakers, the speakers' error is given; once that is
    // gone, the microphone's shows again.
    return failed_last->error ? failed_last->error : (failed_last == &input ? output : input).error;
}

Task<json> Devices::list()
{
    // After what is being opened, unless that takes long: a card may lead to a sound server that hangs.
    co_await within(500ms, on(thread, [] { return true; }));
    // The choices are copied here, as `prefs` refers to what the core may change while the lister
    // is at work.
    auto look = [this, input = choice_for(Direction::Input), output = choice_for(Direction::Output)] {
        return json{{"inputs", entries(Direction::Input, input)}, {"outputs", entries(Direction::Output, output)}};
    };
    // The lister is a separate thread, so an opening that hangs on the devices' thread does not
    // keep the list from being made.
    co_return co_await on(lister, look);
}

json Devices::entries(Direction direction, const DeviceChoice& choice) const
{
    json entries = json::array();
    for (const Device& device : system_for(choice).devices(direction))
        entries.push_back({{"driver", "wasapi"}, // what the page takes for a native device, on every system
                           {"id", std::string(id_prefix) + device.name},
                           {"name", device.label},
                           {"isDefault", device.is_usual},
                           {fmt::format("{}Default", words_for(direction).name), device.is_usual}});
    return entries;
}

void Devices::settle()
{
    // A running round needs no second one: its loop looks at the stale flags again before it ends.
    if (!renewing)
        tasks.spawn(renew_stale());
}

// However many wishes come in meanwhile, one more round fulfils them all.
Task<> Devices::renew_stale()
{
    renewing = true;
    while (input.stale || output.stale) {
        // The flags are cleared before the work starts, so a wish that comes in during the round
        // sets them anew and gets another pass.
        std::vector<Side*> sides;
        for (Side* side : {&output, &input})
            if (std::exchange(side->stale, false))
                sides.push_back(side);
        // Both are closed first: hardware that does both directions may not change its rate while one is open.
        thread.post([this, sides] {
            // With two sides the input is closed before the output. With one, front and back are
            // the same side, and the second close() finds no stream.
            for (Side* side : {sides.back(), sides.front()})
                close(*side);
        });
        for (Side* side : sides) {
            // The place is emptied here, before on_change, so listeners already see the side as
            // closed while it is being opened again. A waiting retry is dropped, since this round
            // does its work.
            side->retry = nullptr;
            side->opened = Loop::here().now();
            if (!std::exchange(side->place, {}).name.empty())
                side->error.reset(); // it was about the silence of what was open
        }
        events.on_change();

        for (Side* side : sides)
            if (side->wanted) {
                // The choice is read for each side just before its opening, so the second one gets
                // what was chosen while the first was opened.
                auto work = [this, side, choice = choice_for(side->direction)] { return open(*side, choice); };
                note_outcome(*side, co_await on(thread, work));
            }
    }
    renewing = false;
    // A look that came during the round gave up at once; it is made up for now.
    if (std::exchange(changed_meanwhile, false))
        tasks.spawn(look());
}

// Whoever pulls out a headset may want to be out of the conversation, and is now heard with the whole room.
void Devices::note_stand_in(Side& side, const Opened& opened)
{
    const std::string away = opened.stand_in.empty() ? "" : opened.chosen;
    const std::string before = std::exchange(side.away, away);
    if (away != before && (!away.empty() || before == opened.chosen))
        events.on_stand_in(side.direction, opened.chosen, opened.stand_in);
}

void Devices::note_outcome(Side& side, const Result<Opened>& opened)
{
    if (opened)
        note_stand_in(side, *opened);
    // A failure leaves the place empty, which makes look() mark the side stale at its next turn
    // and so try again.
    side.place = opened ? opened->place : Place();
    const std::optional<Error> error = opened ? std::nullopt : std::optional(opened.error());
    // As a failing device is tried every few seconds, an unchanged error is neither logged again
    // nor counted as the newest.
    if (std::exchange(side.error, error) != error && error) {
        log::warn("[audio] {}", i18n::plain(*error));
        failed_last = &side;
    }
    events.on_change();
}

// At once, but not more than once a second. What has come or gone with the stream is in the lists a moment later.
void Devices::stream_failed(Side& side, const std::string& why)
{
    // One retry is enough for a stream that reports several errors, and a side that is already
    // closed needs none.
    if (side.retry || side.place.name.empty())
        return;
    log::warn("[audio] {} stream: {}", words_for(side.direction).name, why);
    const Loop::Time now = Loop::here().now();
    // A stream opened 300 ms ago is tried again in 700 ms, one opened ten seconds ago in 100 ms.
    side.retry = Loop::here().after(std::max<Loop::Time>(side.opened + 1s - now, 100ms), [this, &side] {
        side.stale = true;
        settle();
    });
}

void Devices::input_stalled(bool stands_still)
{
    // The news was posted, so the stream may have been closed since. A silent stream stays open
    // and keeps its place, with the error beside it.
    if (!is_input_open())
        return;
    input.error = stands_still ? std::optional(Error{"error.microphoneSilent"}) : std::nullopt;
    log::warn("[audio] input {}", stands_still ? "gives no sound" : "gives sound again");
    if (stands_still)
        failed_last = &input;
    events.on_change();
}

Task<> Devices::watch()
{
    for (;;) {
        co_await sleep(2s);
        co_await look();
    }
}

// Tries again what failed, follows the default, and goes back to a chosen device that was away.
Task<> Devices::look()
{
    for (Side* side : {&output, &input}) {
        // Asked for each side, since a round may have begun while the first side's place was being
        // worked out on the other thread.
        if (renewing) {
            changed_meanwhile = true;
            co_return;
        }
        const Place place = side->place;
        if (!side->wanted)
            continue;
        auto work = [this, side, choice = choice_for(side->direction)] { return resolve(side->direction, choice); };
        // A side without a place is tried again without asking where it belongs. Otherwise the
        // answer counts only if the side is still where it was before the wait; `place` is a copy
        // for that reason.
        if (place.name.empty() || (co_await on(thread, work) != place && side->place == place))
            side->stale = true;
    }
    settle();
}

SoundSystem& Devices::system_for(const DeviceChoice& choice) const
{
    // The choice "pulse" takes the server without asking whether it is there, and "alsa" takes the
    // cards even if it is. Any other choice takes the server while it is there.
    const bool by_server =
        systems.server && choice.backend != "alsa" && (choice.backend == "pulse" || systems.server->is_there());
    return by_server ? *systems.server : *systems.cards;
}

Devices::Place Devices::resolve(Direction direction, const DeviceChoice& choice) const
{
    SoundSystem& system = system_for(choice);
    // A chosen device that is missing gives way to the default. When it returns, the result
    // differs from the open place, and that is how look() finds the way back.
    const auto chosen = choice.follows_default() ? std::nullopt : pick_device(system.devices(direction), choice);
    return {&system, chosen ? *chosen : system.default_device(direction)};
}

// Runs on the devices' thread after close(), so an early return leaves the side without a stream.
// The new stream is handed to the side only once it has started; until then a failure destroys it.
Result<Devices::Opened> Devices::open(Side& side, const DeviceChoice& choice)
{
    const Words& words = words_for(side.direction);
    const Place place = resolve(side.direction, choice);
    const auto& [system, name] = place;
    if (name.empty())
        return fail(words.missing);
    Result<std::unique_ptr<DeviceStream>> opened = system->open(side.direction, name);
    if (!opened)
        return fail(words.not_usable, {{"error", opened.error()}});
    DeviceStream& stream = **opened;
    const StreamFormat format = stream.format();
    if (!is_supported(format.sample))
        return fail(words.wrong_format, {{"format", name_of(format.sample)}});
    if (Result<> prepared = stream.prepare(); !prepared)
        return fail(words.failed, {{"error", prepared.error()}});

    auto on_error = [this, &side](std::string why) { home.post([this, &side, why] { stream_failed(side, why); }); };
    // The capture is told directly, from whatever thread this is called on, so the encoder need
    // not wait for the core. Only the error for the user goes through the core.
    auto on_stall = [this](bool stands_still) {
        if (stands_still)
            capture.input_closed();
        home.post([this, stands_still] { input_stalled(stands_still); });
    };
    DeviceStream::Callbacks callbacks{.is_quiet = [this] { return mixer.is_quiet(); },
                                      .news = &mixer.news,
                                      .on_error = on_error,
                                      .on_stall = on_stall};
    // Each opened output gets a Playback made for its format, which lives as long as the callback.
    // The capture is only pointed to and must outlive the stream.
    if (side.direction == Direction::Input)
        callbacks.on_data = std::bind_front(&Capture::take, &capture, format);
    else
        callbacks.on_data = std::bind_front(&Playback::fill, std::make_shared<Playback>(mixer, format));
    if (Result<> started = stream.start(std::move(callbacks)); !started)
        return fail(words.not_started, {{"error", started.error()}});
    log::info("[audio] {} {} @ {} Hz × {}", words.name, name, format.rate, format.channels);
    side.stream = std::move(*opened);
    return described(side, choice, place);
}

Devices::Opened Devices::described(Side& side, const DeviceChoice& choice, const Place& place) const
{
    const std::vector<Device> devices = place.system->devices(side.direction);
    auto used = std::ranges::find(devices, place.name, &Device::name);
    if (used == devices.end()) // behind the name "default" may be any
        used = std::ranges::find(devices, true, &Device::is_usual);
    const std::string label = used == devices.end() ? place.name : used->label;
    if (!choice.follows_default()) {
        // Forgotten, so that a later return to the default is not compared with a device followed
        // long ago.
        side.followed.clear();
        const std::string chosen = choice.name.empty() ? device_name(choice) : choice.name;
        return {place, chosen, pick_device(devices, choice) ? "" : label};
    }
    // Speakers that follow the desktop are moved without a word to this program.
    const bool is_gone = side.direction == Direction::Input && !side.followed.empty() && side.followed != label
        && std::ranges::count(devices, side.followed, &Device::label) == 0;
    if (!is_gone)
        side.followed = label;
    return {place, side.followed, is_gone ? label : ""};
}

void Devices::close(Side& side)
{
    if (!side.stream)
        return;
    // The stream goes first, so that input_closed() comes after its last sound.
    side.stream = nullptr;
    if (side.direction == Direction::Input)
        capture.input_closed();
}

} // namespace orvane_yorn::voice
