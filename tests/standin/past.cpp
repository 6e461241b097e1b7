/*
 * Invents the history of a server and writes it into the records of a World. A single Past holds
 * the reference to those records, the present time and the dice, and its methods run one after the
 * other, each filling its own lists. Dates are given as ages and counted back from that one
 * moment, so they fit together whenever the server starts. People are tied together by nickname:
 * the identity comes from the name, so a ban, a complaint and a visitor that spell it alike mean
 * the same person.
 */
#include "standin/past.hpp"

#include "identity/identity.hpp"

#include <fmt/format.h>
#include <random>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// In seconds, like the dates in the records, except for the log, which counts in milliseconds.
constexpr std::int64_t hour = 3600, day = 24 * hour;

// The position gives the database id: "Ada" is 2001 and "Trickster", at index 50, is 2051. A name
// put in between shifts the ids after it and changes what the dice give to later ones. Bans and
// complaints repeat some of these names and must spell them the same way.
const std::vector<std::string> former = {
    "Ada",     "Bram",   "Célia", "Dario", "Elif",  "Fenn",      "Greta",      "Hugo",       "Ivo",
    "Jolanda", "Kofi",   "Lotte", "Milan", "Noor",  "Ozan",      "Petra",      "Quentin",    "Rosa",
    "Søren",   "Tilda",  "Umar",  "Vesna", "Wim",   "Xenia",     "Yara",       "Zoltán",     "Anouk",
    "Bjarne",  "Chiara", "Dunja", "Einar", "Farid", "Ginevra",   "Hanne",      "Isko",       "Jorun",
    "Kasimir", "Linnea", "Mateo", "Nils",  "Oona",  "Pavel",     "Runa",       "Sanna",      "Teo",
    "Ulla",    "Viggo",  "Wanda", "Ylva",  "Zeno",  "Trickster", "FreeGold4U", "Loud Larry", "xX_Night_Xx"};

// The members are initialised in the order they are declared, so `world` has to stay ahead of
// `records` and `now`, which read it. The dice keep their default seed, and so each run draws the
// same numbers.
struct Past {
    World& world;
    Records& records = world.records;
    std::int64_t now = world.clock_ms() / 1000;
    std::mt19937 dice;

    // "…name" and "…uid" as the lists call whoever did it.
    Row by(const std::string& nickname) const
    {
        return {{"invokername", nickname}, {"invokeruid", identity::unique_id(nickname)}};
    }

    void remember_visitors()
    {
        for (int id = 2001; const std::string& nickname : former) {
            // First seen 20 to 359 days ago, with 1 to 400 visits.
            const std::int64_t created = now - day * (20 + dice() % 340), visits = 1 + dice() % 400;
            // Falls between the first visit and just before now. The first visit is at least 20
            // days back, so the divisor is never 0.
            const std::int64_t last = created + std::int64_t(dice()) % (now - created);
            records.visitors[id] = {{"cldbid", to_string(id)},
                                    {"client_unique_identifier", identity::unique_id(nickname)},
                                    {"client_nickname", nickname},
                                    {"client_created", to_string(created)},
                                    {"client_lastconnected", to_string(last)},
                                    {"client_totalconnections", to_string(visits)},
                                    {"client_lastip", fmt::format("198.51.100.{}", 1 + id % 250)},
                                    {"client_description", id % 9 == 0 ? "Plays on Thursdays" : ""}};
            ++id;
        }
    }

    // `what` holds the fields that the ban goes by, such as "uid" or "ip", and the rest is added
    // to it. `age` and `duration` are in seconds. `nickname` is only used for the rejected
    // attempts.
    void ban(Row what, std::int64_t age, std::int64_t duration, std::string reason, const std::string& invoker,
             int attempts, const std::string& nickname)
    {
        const int id = records.next("ban");
        const Row facts = {{"banid", to_string(id)},
                           {"created", to_string(now - age)},
                           {"duration", to_string(duration)},
                           {"reason", std::move(reason)}};
        records.bans[id] = with(with(what, facts), by(invoker));
        // Counts down so that the oldest attempt is stored first, and spreads them evenly between
        // the ban and now, touching neither end. Three attempts in 2 days lie 36, 24 and 12 hours
        // back. Without attempts, no entry for the ban is made in `rejected`.
        for (int attempt = attempts; attempt > 0; --attempt)
            records.rejected[id].push_back({{"client_nickname", nickname},
                                            {"client_unique_identifier", identity::unique_id(nickname)},
                                            {"client_hardware_identifier", identity::unique_id("of " + nickname)},
                                            {"connection_client_ip", "198.51.100.77"},
                                            {"timestamp", to_string(now - age * attempt / (attempts + 1))}});
    }

    // Covers different cases: bans by identity, address, name pattern and hardware, one by two of
    // these at once, a long list of 130 attempts, and one ban with neither reason nor attempts.
    // Those with a duration are still running: the second has 5 of its 7 days left, Larry's 19 of
    // its 24 hours.
    void impose_bans()
    {
        ban({{"uid", identity::unique_id("FreeGold4U")}}, 90 * day, 0, "Advertising", "Mara", 130, "FreeGold4U");
        ban({{"ip", "198.51.100.77"}}, 2 * day, 7 * day, "Came back under another name", "Mara", 3, "FreeGold5U");
        ban({{"name", "^Admin.*"}}, 200 * day, 0, "Nobody is called like us", "Jonas", 1, "Administrator");
        ban({{"uid", identity::unique_id("Loud Larry")}, {"hwid", identity::unique_id("computer of Larry")}}, 5 * hour,
            day, "Shouting into the microphone, twice", "Jonas", 2, "Loud Larry");
        ban({{"hwid", identity::unique_id("of Trickster")}}, 30 * day, 60 * day, "", "Mara", 0, "");
    }

    // Stores the database ids next to the names, looked up by the identity that belongs to each
    // name. The accused below are former visitors, while those who complain are residents, whom
    // settle_community() lets in before it calls write_past().
    void complain(std::string_view about, std::string_view from, std::int64_t age, std::string message)
    {
        records.complaints.push_back({{"tcldbid", to_string(records.visitor(identity::unique_id(about)))},
                                      {"tname", std::string(about)},
                                      {"fcldbid", to_string(records.visitor(identity::unique_id(from)))},
                                      {"fname", std::string(from)},
                                      {"message", std::move(message)},
                                      {"timestamp", to_string(now - age)}});
    }

    void file_complaints()
    {
        complain("Loud Larry", "Priya", 6 * hour, "He shouts whenever he loses a round.");
        complain("Loud Larry", "Tomek", 7 * hour, "My ears!");
        complain("Trickster", "Inès", 31 * day, "Moved everybody into the back room and locked the door.");
        complain("xX_Night_Xx", "Kenji", 3 * day, "Plays music over the microphone at two in the morning.");
    }

    // The token is the key of the map, so a second key with the same token would replace the
    // first.
    void make_key(std::string token, std::string group, std::int64_t age, std::string description, int type = 0,
                  int channel = 0)
    {
        records.keys[token] = {{"token", token},
                               {"token_id", to_string(records.next("key"))},
                               {"token_type", to_string(type)},
                               {"token_id1", std::move(group)},
                               {"token_id2", to_string(channel)},
                               {"token_created", to_string(now - age)},
                               {"token_description", std::move(description)}};
    }

    void make_keys()
    {
        make_key("mTq8vYw2ZrL5kXc0Jf7sNbH3pGd9aUe6", "7", 2 * day, "For Ylva, who comes back on Friday");
        make_key("Rk4nWz7uPq1xVb8yCt5mLs2hJg6dFa9e", "6", 40 * day, "Second administrator");
        make_key("Hx3bTe9rMw6qKz1pYv8cNs5jLf2gDu7a", "7", 9 * day, "");
        // The only key of type 1, which pairs a group with a channel. The 4 has to match the id
        // that "Team Red" gets in settle_community(), as does the 4 among the passwords below.
        make_key("team-red-captain-2024", "5", 12 * hour, "Captain of Team Red", 1, 4);
        // The group stands in its actions only.
        make_key("Zc6kQa0vBn4tXr8wEm1yUj5iOp9sLd3f", "0", 5 * day, "Helpers at the summer party");
        // The token must be the same as in the line above, as it is all that links the actions to
        // their key. The two rows, parted by "|", name groups 7 and 8.
        records.key_actions["Zc6kQa0vBn4tXr8wEm1yUj5iOp9sLd3f"] =
            rows_of("action_id=1 action_type=1 action_id1=7 action_id2=0 action_text|"
                    "action_id=2 action_type=2 action_id1=8 action_id2=0 action_text");
    }

    void give_passwords_and_logins()
    {
        // The last two values are the seconds left and the channel. The negative one gives a
        // password that ran out two hours ago.
        const std::tuple<const char*, const char*, const char*, std::int64_t, int> passwords[] = {
            {"summer-party", "Guests of the summer party", "Mara", 5 * day, 0},
            {"try-out-7", "New players of Team Red", "Jonas", 3 * hour, 4},
            {"9f3c27ab51e04d68", "", "Mara", -2 * hour, 0},
        };
        for (const auto& [password, description, creator, left, channel] : passwords)
            records.passwords.push_back({{"pw_clear", password},
                                         {"desc", description},
                                         {"uid", identity::unique_id(creator)},
                                         {"nickname", creator},
                                         {"start", to_string(now - day)},
                                         {"end", to_string(now + left)},
                                         {"tcid", to_string(channel)}});
        // The first pair spells out its type because the type of the whole list is deduced from
        // it; the others follow.
        for (const auto& [name, owner] : {std::pair{"statusbot", "Mara"}, {"backup", "Mara"}, {"webviewer", "Jonas"}})
            records.logins.push_back({{"client_login_name", name},
                                      {"client_unique_identifier", identity::unique_id(owner)},
                                      {"client_bound_server", "1"}});
    }

    void leave_letters()
    {
        const std::tuple<const char*, const char*, const char*, std::int64_t> letters[] = {
            {"Mara", "Welcome aboard",
             "Hello!\n\nNice that you found us. The rules are short: be kind, and use a headset.\n\nMara", 2 * day},
            {"Jonas", "Thursday at nine", "We are one short for Thursday. Are you in?", 5 * hour},
            {"Priya", "Your recording", "I have put the recording of our last round into the Music channel.", hour},
        };
        for (const auto& [from, subject, message, age] : letters)
            records.letters.push_back({{"cluid", identity::unique_id(from)},
                                       {"subject", subject},
                                       {"message", message},
                                       {"timestamp", to_string(now - age)}});
    }

    // Writes 260 entries half an hour apart, the first 130 hours back and the last 30 minutes,
    // each with a random event and a random former visitor.
    void write_year_into_log()
    {
        const std::vector<std::pair<const char*, Row>> events = {
            {"ClientConnected", {{"ip", "198.51.100.20"}}},
            {"ClientDisconnected", {{"reason", "leaving"}}},
            {"ChannelEdited", {{"cid", "3"}}},
            {"ClientConnected", {{"ip", "198.51.100.41"}}},
            {"QueryLoginFailed", {{"client_login_name", "statusbot"}}},
            {"ClientKicked", {{"reason", "idle"}}},
            {"WarningSlowDatabase", {{"ms", "412"}}},
        };
        constexpr int entries = 260;
        for (int number = 0; number < entries; ++number) {
            const auto& [action, details] = events[dice() % events.size()];
            // Computed in seconds, then turned into milliseconds with a random rest below one
            // second. That rest can't change the order, as the entries are 1800 seconds apart.
            const std::int64_t when = (now - (entries - number) * hour / 2) * 1000 + dice() % 1000;
            records.log.push_back(with(details,
                                       {{"timestamp", to_string(when)},
                                        {"action", action},
                                        {"invoker_nickname", former[dice() % former.size()]},
                                        {"sid", "1"}}));
        }
        // Sorts the whole log, so entries that were there before end up in their place among the
        // new ones.
        std::ranges::sort(records.log, {}, [](const Row& entry) { return num(entry, "timestamp"); });
    }
};

} // namespace

// Meant for one call per world: a second one would write the same visitors again under their ids,
// but double the complaints, letters and log.
void write_past(World& world)
{
    Past past{world};
    past.remember_visitors();
    past.impose_bans();
    past.file_complaints();
    past.make_keys();
    past.give_passwords_and_logins();
    past.leave_letters();
    past.write_year_into_log();
}

} // namespace orvane_yorn::standin
