// The demo's music bot, and what it sounds like.
#include "runtime/wait.hpp"
#include "standin/people.hpp"

#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

// A beat is 20 frames of 20 ms each, so beat_ms comes to 400.
constexpr int beat_frames = 20;
constexpr std::int64_t beat_ms = beat_frames * 20;

struct Tune {
    const char* title;
    std::vector<int> notes; // in hertz
};

const std::vector<Tune> tunes = {
    {"Harbour at dawn", {392, 440, 494, 587, 494, 440, 392, 330}},
    {"The keeper's stairs", {262, 330, 392, 523, 392, 330, 294, 349, 440, 587, 440, 349}},
    {"Fog horn", {196, 196, 147, 147}},
};
// A song counts as 12 rounds of its tune: four notes give 12 * 400 * 4 = 19200 ms, while play()
// renders a single round.
constexpr int rounds = 12;

// Joins the first beat_frames frames of each note's tone, so eight notes become 160 frames. tone()
// must yield at least 20 frames, or the copy would run past its end.
Recording play(const Tune& tune)
{
    Recording recording;
    for (int note : tune.notes) {
        const Recording sound = tone(note);
        recording.insert(recording.end(), sound.begin(), sound.begin() + beat_frames);
    }
    return recording;
}

} // namespace

void settle_music(World& world, int channel)
{
    Music& music = world.music;
    Music::Bot& bot = music.add_bot(world, "DJ Tide", channel);
    for (const Tune& tune : tunes)
        music.add_song(bot.playlist, tune.title, fmt::format("https://music.example/{}.mp3", music.last_song + 1),
                       rounds * beat_ms * std::ssize(tune.notes));
    music.play(world, bot, Music::Playing);
}

// Polls the bots every 200 ms and calls the mouths only when what a bot should sound differs from
// `heard`. `world` and `mouths` must outlive it.
Task<> play_music(World* world, Mouths* mouths)
{
    std::vector<Recording> recordings;
    for (const Tune& tune : tunes)
        recordings.push_back(play(tune));
    std::map<int, int> heard; // by bot, the song that sounds
    for (;;) {
        for (auto& [id, bot] : world->music.bots) {
            const Music::Song* song = world->music.song_of(bot);
            if (song && song->length_ms > 0 && world->music.position_of(*world, bot) >= song->length_ms)
                world->music.skip(*world, bot, 1);
            // 0 stands for silence, so pausing ends the sound. A bot seen for the first time reads
            // 0 from `heard` as well.
            const int wanted = bot.state == Music::Playing ? bot.song : 0;
            if (wanted == heard[id])
                continue;
            heard[id] = wanted;
            if (wanted == 0)
                mouths->end(bot.client);
            else
                mouths->begin(bot.client, {recordings[wanted % recordings.size()], true});
        }
        co_await sleep(200ms);
    }
}

} // namespace orvane_yorn::standin
