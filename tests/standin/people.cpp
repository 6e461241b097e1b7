/*
 * Fills a World with made-up people and keeps them busy. The settling functions add channels and
 * people at once, and the endless tasks then make them talk, write, move, leave and return. Some
 * actions go in as command lines through World::take(), as a client would send them, others change
 * the world directly. People are found again by nickname: residents by their full name, since they
 * can be thrown out between two turns, and the crowd by the prefix "Person ". Those who leave the
 * crowd wait in a queue kept in the world until they are called back.
 */
#include "standin/people.hpp"

#include "identity/identity.hpp"
#include "runtime/wait.hpp"
#include "standin/broadcasts.hpp"
#include "standin/past.hpp"

#include <random>

namespace orvane_yorn::standin {
namespace {

// `groups` holds the server group's id. `voice` and `sentences` stay empty for those who don't
// talk.
struct Resident {
    const char *nickname, *voice, *country, *groups;
    std::vector<std::string> sentences;
};

// The first three stay in the lobby and talk.
const std::vector<Resident> residents = {
    {"Mara", "slt", "DE", "6", {"Good evening, everybody. Welcome to the lobby.", "Can you all hear me well?"}},
    {"Jonas", "rms", "SE", "7", {"Loud and clear. Who is up for a round later?", "Give me five minutes for my tea."}},
    {"Alasdair", "awb", "GB", "7", {"I am in. It has been raining here all day.", "Try the channels on the left."}},
    {"Priya", "", "IN", "7"},
    {"Tomek", "", "PL", "8"},
    {"Inès", "", "FR", "7"},
    {"Kenji", "", "JP", "8"},
};
// Has to match the number of residents at the front of the list with a voice and two sentences, as
// live() and settle_talkers() index by it.
constexpr std::size_t speakers = 3;

const std::vector<std::string> remarks = {
    "Evening all :)",
    "Anyone up for a round at [b]nine[/b]?",
    "The new map is [color=#2e9e5b]really[/color] good",
    "Notes from last time: [url]https://example.org/notes[/url]",
    "brb, the kettle is calling",
    "The password of the [i]Back room[/i] is [b]sesame[/b] ;)",
    "Who left the lights on in the Music channel?",
    "I can host from [b]eight[/b], if nobody minds my old router",
    "That was close!",
    "Found it: you have to hold the key [u]before[/u] you jump",
    "Somebody should answer the complaints from last week",
    "Back. What did I miss?",
    "There is a photo of the harbour in the files of this channel",
    "Two more and we have a full team",
    "My neighbour says hello. Through the wall",
    "See you on Thursday then",
};

// Mode 1 is a private message and needs the client's id as `target`. Modes 2 and 3, to the channel
// and to the whole server, leave it at 0.
void write(World& world, int author, int mode, const std::string& text, int target = 0)
{
    const Row message = {{"targetmode", std::to_string(mode)}, {"target", std::to_string(target)}, {"msg", text}};
    world.take(author, line_of("sendtextmessage", {message}));
}

// Returns a copy, which stays valid when the world changes afterwards. `items` must not be empty,
// or the remainder would divide by 0.
template <typename Items> auto any_of(const Items& items, std::mt19937& dice)
{
    return *std::next(items.begin(), dice() % items.size());
}

// The client must exist, as at() throws otherwise. A property that is missing from the row or 0 is
// meant to be switched on.
void flip(World& world, int client_id, const char* property)
{
    world.update(client_id, {{property, num(world.clients.at(client_id).row, property) ? "0" : "1"}});
}

void wander(World& world, int client_id, int channel_id)
{
    world.take(client_id, fmt::format("clientmove clid={} cid={}", client_id, channel_id));
}

// Each newcomer gets a private message.
void greet(World& world, std::set<int>& greeted)
{
    // insert() tells whether the id is new, so each id is greeted once for as long as live() keeps
    // the set.
    for (int id : world.real_clients())
        if (greeted.insert(id).second)
            write(world, world.client_named("Mara"), 1,
                  fmt::format("Hello {}! We are all made up, but make yourself at home.",
                              arg(world.clients.at(id).row, "client_nickname")),
                  id);
}

void arrive(World& world, const Resident& resident, int channel_id)
{
    world.add_person(resident.nickname, channel_id,
                     {{"client_country", resident.country}, {"client_servergroups", resident.groups}});
}

// Who was thrown out tries to come back.
void return_to(World& world)
{
    // client_named() gives 0 for those who aren't there. They are checked against the bans by
    // identity and database id first, and who may enter arrives in channel 1, not in the channel
    // they had at the start.
    for (const Resident& resident : residents) {
        if (world.client_named(resident.nickname) != 0)
            continue;
        const std::string uid = identity::unique_id(resident.nickname);
        const Client visitor{.row = {{"client_unique_identifier", uid},
                                     {"client_database_id", std::to_string(world.records.visitor(uid))}}};
        if (!meet_ban(world, visitor, resident.nickname))
            arrive(world, resident, 1);
    }
}

// Kept as a part of the world, so that leave_together() and come_back_together() share it. Who
// left first comes back first.
struct Absent {
    std::deque<std::string> nicknames;
};

// Gives fewer than `count` if the crowd is smaller, and nothing if there is none. The ids are
// gathered beforehand, so callers can remove clients while they go through the result.
std::vector<int> some_of_crowd(const World& world, int count, std::mt19937& dice)
{
    std::vector<int> crowd, chosen;
    for (const auto& [id, client] : world.clients)
        if (arg(client.row, "client_nickname").starts_with("Person "))
            crowd.push_back(id);
    std::ranges::sample(crowd, std::back_inserter(chosen), count, dice);
    return chosen;
}

// Counts from the beginning and not from the last turn, so delays don't add up. At 3 turns a
// second, number 4 is due after 1000 * 5 / 3 = 1666 ms. A turn that is already late sleeps for 0
// ms. The rate must not be 0.
Task<> wait_for_turn(Loop::Time began, std::int64_t number, int turns_a_second)
{
    const Loop::Time due = began + Loop::Time(1000 * (number + 1) / turns_a_second);
    co_await sleep(std::max(0ms, due - Loop::here().now()));
}

} // namespace

void settle_community(World& world)
{
    world.server["virtualserver_name"] = "The Lighthouse";
    world.server["virtualserver_maxclients"] = "64";
    world.server["virtualserver_welcomemessage"] = "Welcome to [b]The Lighthouse[/b], a server on your own computer.";
    world.edit_channel(1,
                       {{"channel_topic", "Say hello"},
                        {"channel_description", "[b]Everybody[/b] arrives here.\n[i]Be kind, and use a headset.[/i]"}});
    world.add_channel("[cspacer]Play");
    const int games = world.add_channel("Games", 0, {{"channel_topic", "Tonight at nine"}});
    const int red = world.add_channel("Team Red", games);
    world.add_channel("Team Blue", games, {{"channel_flag_maxclients_unlimited", "0"}, {"channel_maxclients", "5"}});
    world.add_channel("[cspacer]Rest");
    const int music = world.add_channel("Music", 0, {{"channel_codec", "5"}, {"channel_codec_quality", "10"}});
    world.add_channel("Back room", 0,
                      {{"channel_password", identity::hash_password("sesame")}, {"channel_codec_is_unencrypted", "0"}});
    const int away = world.add_channel("Away", 0, {{"channel_needed_talk_power", "100"}});

    // One home for each resident, in the order of the list: the speakers in the lobby, Priya and
    // Tomek in Team Red, Inès in Music, Kenji in Games. at() throws if a resident is added without
    // a home.
    const std::array homes = {1, 1, 1, red, red, music, games};
    for (std::size_t at = 0; at < residents.size(); ++at)
        arrive(world, residents[at], homes.at(at));
    world.add_person("Odile", away, {{"client_away", "1"}, {"client_away_message", "Walking the dog"}});
    world.update(world.client_named("Priya"), {{"client_is_channel_commander", "1"}, {"client_channel_group_id", "5"}});
    settle_belongings(world);
    world.part<Broadcasts>().show(world.client_named("Mara"), Picture::Screen);
    settle_music(world, music);
    world.update(world.client_named("Kenji"),
                 {{"client_meta_data", R"({"orvAct":{"d":"","k":"game","n":"Stardew Valley"}})"}});
    world.update(world.client_named("Inès"),
                 {{"client_meta_data", R"({"orvAct":{"d":"Nina Simone - Sinnerman","k":"music","n":"Spotify"}})"}});
    write(world, world.client_named("Mara"), 3, "The server moves to a bigger machine on Sunday.");
    write(world, world.client_named("Jonas"), 2, "Good game yesterday!");
    write(world, world.client_named("Mara"), 2,
          "The harbour this morning [url=ts3file://127.0.0.1?channel=1&path=%2Fchat-images&filename=harbour.png]"
          "harbour.png[/url]");
    // Comes last because the complaints look up residents who must have arrived by then.
    write_past(world);
}

// Takes a turn every 6 seconds. Turn 9, for example, lets residents return (9 % 5 is 4), plays
// Mara's second sentence (9 % 6 is 3), has her write remark 4 to her channel, and flips the
// microphone of one of the others, if present.
Task<> live(World* world, Mouths* mouths)
{
    std::vector<std::pair<const char*, Recording>> conversation;
    // Goes round the speakers sentence by sentence: turn 4 is Jonas (4 % 3) with his second
    // sentence (4 / 3).
    for (std::size_t turn = 0; turn < 2 * speakers; ++turn) {
        const Resident& speaker = residents[turn % speakers];
        conversation.emplace_back(speaker.nickname, speak(speaker.voice, speaker.sentences[turn / speakers]));
    }
    std::mt19937 dice;
    std::set<int> greeted;
    for (std::size_t turn = 0;; ++turn) {
        co_await sleep(6s);
        greet(*world, greeted);
        if (turn % 5 == 4)
            return_to(*world);
        const auto& [nickname, recording] = conversation[turn % conversation.size()];
        const int speaker = world->client_named(nickname);
        mouths->begin(speaker, {recording});
        if (turn % 2 == 1)
            write(*world, speaker, turn % 4 == 1 ? 2 : 3, remarks[turn / 2 % remarks.size()]);
        // Picks from those behind the speakers, indexes 3 to 6, so the speakers never wander off.
        const int other = world->client_named(residents[speakers + dice() % (residents.size() - speakers)].nickname);
        const Row place = any_of(world->channels, dice).second.row;
        if (other != 0 && turn % 3 == 0)
            flip(*world, other, "client_input_muted");
        else if (!arg(place, "channel_name").contains("spacer"))
            wander(*world, other, int(num(place, "cid")));
    }
}

// `channels` is the total, so those already there count and none are added if there are enough.
// Starting from one channel, "Area 1" comes first, then "Room 2" to "Room 10" inside it, then
// "Area 2" at 11. If the count starts elsewhere, family == 0 makes an area first.
void settle_crowd(World& world, int channels, int people)
{
    for (int family = 0; std::ssize(world.channels) < channels;) {
        const std::size_t number = world.channels.size();
        if (number % 10 == 1 || family == 0)
            family = world.add_channel(fmt::format("Area {}", number / 10 + 1));
        else
            world.add_channel(fmt::format("Room {}", number), family);
    }
    // Raises the limit by the size of the crowd, so that 64 and 200 people make 264.
    world.server["virtualserver_maxclients"] = std::to_string(num(world.server, "virtualserver_maxclients") + people);
    // People go round the channels in turn, and every 25th gets group 6.
    auto home = world.channels.begin();
    for (int number = 1; number <= people; ++number) {
        world.add_person(fmt::format("Person {}", number), home->first,
                         {{"client_servergroups", number % 25 == 0 ? "6" : "8"}});
        if (++home == world.channels.end())
            home = world.channels.begin();
    }
}

Task<> stir(World* world, int changes_a_second)
{
    std::mt19937 dice;
    const Loop::Time began = Loop::here().now();
    for (std::int64_t done = 0;; ++done) {
        co_await wait_for_turn(began, done, changes_a_second);
        for (int person : some_of_crowd(*world, 1, dice)) {
            const int channel = any_of(world->channels, dice).first;
            // Even turns move the person. If the dice give the channel they are in, "client_away"
            // is flipped instead, so the turn still changes something. Odd turns alternate between
            // the microphone and "client_away".
            if (done % 2 == 0 && channel != world->clients.at(person).channel)
                world->move(person, channel);
            else
                flip(*world, person, done % 4 == 1 ? "client_input_muted" : "client_away");
        }
    }
}

// Leaving and returning take turns, so 10 times a second means 5 of each.
Task<> come_and_go(World* world, int times_a_second)
{
    const Loop::Time began = Loop::here().now();
    for (std::int64_t done = 0;; ++done) {
        co_await wait_for_turn(began, done, times_a_second);
        done % 2 == 0 ? leave_together(*world, 1, Reason::Left) : come_back_together(*world, 1);
    }
}

void leave_together(World& world, int count, Reason reason)
{
    // Seeded from the clock, as the dice are made anew in each call and a fixed seed would repeat
    // the same draw.
    std::mt19937 dice(unsigned(world.clock_ms()));
    for (int person : some_of_crowd(world, count, dice)) {
        // The nickname has to be read before remove() takes the client away.
        world.part<Absent>().nicknames.push_back(arg(world.clients.at(person).row, "client_nickname"));
        world.remove(person, reason);
    }
}

void come_back_together(World& world, int count)
{
    auto& nicknames = world.part<Absent>().nicknames;
    // Stops early when nobody is left in the queue.
    for (; count > 0 && !nicknames.empty(); --count) {
        world.add_person(nicknames.front(), world.default_channel(), {{"client_servergroups", "8"}});
        nicknames.pop_front();
    }
}

// Makes at most three recordings, whatever the count, and shares them in turn. The names don't
// start with "Person ", so stir() and come_and_go() leave these people alone.
void settle_talkers(World& world, Mouths& mouths, int count, bool in_bursts)
{
    constexpr std::size_t burst = 12, breath = 25; // frames of 20 ms
    std::vector<Recording> recordings;
    for (int number = 0; number < count; ++number) {
        if (recordings.size() < speakers)
            recordings.push_back(speak(residents[number].voice, residents[number].sentences[0]));
        Mouths::Speech speech{recordings[number % speakers], true};
        // Shifts each by 7 more frames, so that those with the same recording don't speak in
        // unison: the fourth reuses the first recording from frame 21.
        speech.begins_at = std::size_t(number) * 7;
        if (in_bursts) {
            // A burst is 12 frames or 240 ms, followed by a pause of 25 frames or 500 ms.
            speech.recording.resize(burst);
            speech.pause = breath;
        }
        const std::string nickname = fmt::format("{} {}", in_bursts ? "Cheerer" : "Talker", number + 1);
        mouths.begin(world.add_person(nickname, world.default_channel()), speech);
    }
}

} // namespace orvane_yorn::standin
