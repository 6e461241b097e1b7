/*
 * Simulates a whole voice server in memory: clients, channels, groups, and who hears of what. Real
 * clients have a seat, through which lines and voice reach them; simulated people have none and
 * are merely seen and heard. A real one gets a number on arrival, stays in channel 0 until its
 * first command admits it, and from then on its commands are checked, carried out and answered
 * here. Changes go out as notifications to those who see the channel concerned. When client
 * numbers change or end, listeners are told, so that they can keep their own tables in step.
 */
#include "standin/world.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "codec/codec.hpp"
#include "identity/identity.hpp"
#include "protocol/escape.hpp"
#include "standin/world_commands.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// The group ids 6, 8 and 5 named here must exist in the lists that the constructor of World
// builds.
const Row usual_server =
    rows_of(R"(virtualserver_name=Stand-in virtualserver_unique_identifier=c3RhbmQtaW4gdm9pY2Ugc2VydmU= )"
            R"(virtualserver_platform=Linux virtualserver_version=1.0.0\s[Build:\s1] virtualserver_maxclients=4096 )"
            R"(virtualserver_welcomemessage=Welcome\sto\sthe\s[b]stand-in[\/b]\sserver. virtualserver_hostmessage )"
            "virtualserver_hostmessage_mode=0 virtualserver_codec_encryption_mode=0 virtualserver_icon_id=0 "
            "virtualserver_default_server_group=6 virtualserver_default_channel_group=8 virtualserver_id=1 "
            "virtualserver_default_channel_admin_group=5 virtualserver_needed_identity_security_level=0 "
            "virtualserver_priority_speaker_dimm_modificator=-18.0000 virtualserver_antiflood_points_tick_reduce=5 "
            "virtualserver_download_quota=18446744073709551615 virtualserver_upload_quota=18446744073709551615")[0];

// Also the list of what a client may set about itself: admission takes over a property of
// "clientinit" if it has an entry here. Adding one therefore opens it to clients.
const Row usual_client =
    rows_of("client_type=0 client_input_muted=0 client_output_muted=0 client_input_hardware=1 client_output_hardware=1 "
            "client_away=0 client_away_message client_is_recording=0 client_is_talker=0 client_is_channel_commander=0 "
            "client_talk_request=0 client_talk_request_msg client_description client_meta_data client_flag_avatar "
            "client_servergroups=8 client_channel_group_id=8 client_icon_id=0 client_country client_badges "
            "client_talk_power=10 client_version=1.0.0 client_platform=Linux")[0];

// The reason is laid over the details, so a "reasonid" among them is replaced.
Row because(Reason reason, const Row& details)
{
    return with(details, {{"reasonid", to_string(int(reason))}});
}

constexpr int client_is_flooding = 524, flood_ban = 3331;

} // namespace

// Rows are joined by "|" and properties by spaces: the name "x" with the rows a=1 b and a=2 gives
// "x a=1 b|a=2". An empty value leaves the bare property. Without rows the name stands alone, as
// for "channellistfinished".
std::string line_of(std::string_view name, const Rows& rows)
{
    std::string line(name);
    for (const Row& row : rows) {
        // Compares addresses, not contents, so a later row equal to the first still gets its
        // separator.
        if (&row != &rows.front())
            line += '|';
        for (const auto& [property, value] : row) {
            // Only its "=" tells the first token of a reply from a name.
            const bool opens_reply = line.empty();
            if (!opens_reply && !line.ends_with('|'))
                line += ' ';
            line += property;
            if (opens_reply || !value.empty())
                line += '=' + protocol::escape_cmd(value);
        }
    }
    return line;
}

Rows rows_of(std::string_view line)
{
    Rows rows;
    for (codec::ParsedCommand& item : codec::parse(line))
        rows.push_back(std::move(item.row));
    return rows;
}

// Values of the second row win: a=1 b=2 with b=3 c=4 gives a=1 b=3 c=4. The first is taken by
// value, so the shared templates stay as they are.
Row with(Row row, const Row& more)
{
    for (const auto& [property, value] : more)
        row[property] = value;
    return row;
}

World::World()
    : server(usual_server)
    , server_groups(rows_of(R"(sgid=6 name=Server\sAdmin type=1 iconid=300 sortid=10 namemode=0|)"
                            "sgid=7 name=Normal type=1 iconid=0 sortid=20 namemode=0|"
                            "sgid=8 name=Guest type=1 iconid=0 sortid=30 namemode=0"))
    , channel_groups(rows_of(R"(cgid=5 name=Channel\sAdmin type=1 iconid=100 sortid=10 namemode=0|)"
                             "cgid=6 name=Operator type=1 iconid=200 sortid=20 namemode=0|"
                             "cgid=8 name=Guest type=1 iconid=0 sortid=30 namemode=0"))
    , started_ms(now_ms())
{
    // Newcomers without a usable wish land in the default channel, so one has to exist before
    // anybody arrives.
    add_channel("Lobby", 0, {{"channel_flag_default", "1"}});
}

Client& World::new_client()
{
    // Numbers are reused: with 1, 2 and 4 taken, the next is 3. The database id below counts on
    // instead, so it tells apart two clients that had the same number.
    int lowest_free = 1;
    while (clients.contains(lowest_free))
        ++lowest_free;
    // Must stay at or above every number in use, because shuffling relies on it.
    highest_client = std::max(highest_client, lowest_free);
    const Row own = {{"client_database_id", to_string(++last_person)},
                     {"client_lastconnected", to_string(clock_ms() / 1000)}};
    return clients[lowest_free] = {.id = lowest_free, .row = with(usual_client, own)};
}

int World::arrive(Seat seat)
{
    // Nobody is told yet. The client has no channel until its "clientinit" is accepted, and
    // broadcasts pass it by.
    Client& client = new_client();
    client.row["client_unique_identifier"] = identity::unique_id(seat.public_key);
    client.seat = std::move(seat);
    return client.id;
}

int World::add_person(std::string nickname, int channel_id, const Row& properties)
{
    Client& client = new_client();
    // Read before the nickname is moved away in the next statement. The given properties come last
    // and may replace anything set here.
    client.row["client_unique_identifier"] = identity::unique_id(nickname);
    client.row["client_nickname"] = std::move(nickname);
    client.row = with(client.row, properties);
    enter(client, channel_id);
    return client.id;
}

void World::take(int client_id, std::string_view line)
{
    const std::vector<codec::ParsedCommand> rows = codec::parse(line);
    if (rows.empty() || !clients.contains(client_id))
        return;
    const auto& [name, first] = rows.front();
    Client& sender = clients.at(client_id);
    // A script that returns true has dealt with the line: no checks follow, and no closing "error"
    // line is sent.
    if (script && script(sender, name, first))
        return;
    // Without a channel the client isn't admitted yet, and anything but "clientinit" ends its
    // stay.
    if (sender.channel == 0) {
        is_answering = true;
        name == "clientinit" ? admit(sender, first) : remove(client_id, Reason::Left);
        is_answering = false;
        return;
    }

    // Leaving is exempt from the pace, so a client that has sent too much can still say goodbye.
    Result<> outcome = name == "clientdisconnect" ? Result<>() : check_pace(sender);
    // The pace check may have banned and removed the sender, and then the reference to it is dead.
    if (!clients.contains(client_id))
        return;
    // Applies only if the pace was fine, so a flooding error isn't covered up by a prepared
    // refusal.
    if (auto refusal = refusals.find(name); outcome && refusal != refusals.end())
        outcome = fail(refusal->second);
    // What the first row says holds for the later ones too.
    for (const codec::ParsedCommand& item : rows)
        if (outcome && clients.contains(client_id))
            outcome = carry_out(name, {*this, sender, with(first, item.row)});
    Row closing = error_row(outcome);
    if (first.contains("return_code"))
        closing["return_code"] = arg(first, "return_code");
    if (!outcome && outcome.error().id == missing_permission)
        closing["failed_permid"] = to_string(permission_for(name));
    if (clients.contains(client_id))
        answer(sender, "error", {closing});
    // These wait until the closing line is out. The list is emptied first, so what an act adds to
    // it is kept for the next command.
    for (const auto& act : std::exchange(afterwards, {}))
        act();
}

// Counts the commands of the last second, this one included: with a limit of 10 the eleventh is
// refused. A limit of 0 for refusals turns off the ban too.
Result<> World::check_pace(Client& sender)
{
    if (pace.refused_above == 0)
        return {};
    const Loop::Time now = Loop::here().now();
    sender.lately.push_back(now);
    // The time just added is newer than the limit, so the loop ends before the queue is empty.
    while (sender.lately.front() <= now - 1s)
        sender.lately.pop_front();
    const int sent = int(sender.lately.size());
    if (pace.banned_above > 0 && sent > pace.banned_above) {
        // The address has to be read before the removal, which destroys the sender. After it, only
        // the local count is used.
        banned_until[address_of(sender)] = now + pace.ban;
        remove(sender.id, Reason::Ban,
               {{"reasonmsg", "flooding"}, {"invokername", "Server"}, {"bantime", to_string(pace.ban.count())}});
    }
    return sent > pace.refused_above ? fail(verbatim("client is flooding", client_is_flooding)) : Result<>();
}

Row World::error_row(const Result<>& outcome) const
{
    if (outcome)
        return {{"id", "0"}, {"msg", "ok"}};
    Row row = {{"id", to_string(outcome.error().id)}, {"msg", outcome.error().words}};
    if (outcome.error().id == 519)
        row["extra_msg"] = arg(server, "virtualserver_needed_identity_security_level");
    else if (outcome.error().id == client_is_flooding)
        row["extra_msg"] = "please wait 1 seconds";
    else if (outcome.error().id == flood_ban)
        row["extra_msg"] = fmt::format("you may retry in {} seconds", pace.ban.count());
    return row;
}

// The first check that fails decides what the client is told, so their order matters: a banned
// client with a wrong password hears of the ban.
Result<> World::check_hello(const Client& client, const Row& hello)
{
    if (auto refusal = refusals.find("clientinit"); refusal != refusals.end())
        return fail(refusal->second);
    // A ban that has run out stays in the map but no longer counts.
    if (const auto ban = banned_until.find(address_of(client));
        ban != banned_until.end() && ban->second > Loop::here().now())
        return fail(verbatim("flood ban", flood_ban));
    if (const std::optional<Row> ban = meet_ban(*this, client, arg(hello, "client_nickname")))
        return fail(verbatim("connection failed, you are banned", 3329));
    const std::string& shown = arg(hello, "client_server_password");
    if (!password.empty() && shown != password && !is_temporary_password(*this, shown))
        return fail(verbatim("invalid server password", 1028));
    if (identity::security_bits(client.seat->public_key, num(hello, "client_key_offset"))
        < num(server, "virtualserver_needed_identity_security_level"))
        return fail(verbatim("could not validate client identity", 519));
    // The newcomer is already among the clients, hence "more than": with a maximum of 1, the first
    // is counted as 1 and gets in, the second as 2 and is refused. Simulated people take up places
    // as well.
    if (std::ssize(clients) > num(server, "virtualserver_maxclients"))
        return fail(verbatim("server maxclient reached", 1027));
    return {};
}

// "/7" or "Games/Room 1"; whoever may not go there lands in the default channel.
int World::first_channel(const Row& hello) const
{
    const std::string& wish = arg(hello, "client_default_channel");
    for (const auto& [id, channel] : channels) {
        std::string path = arg(channel.row, "channel_name");
        // Climbs from parent to parent until 0 and puts each name in front: "Room 1" below "Games"
        // becomes "Games/Room 1".
        for (int above = num(channel.row, "cpid"); above != 0; above = num(channels.at(above).row, "cpid"))
            path = arg(channels.at(above).row, "channel_name") + "/" + path;
        if ((wish == path || wish == fmt::format("/{}", id))
            && (channel.password.empty() || channel.password == arg(hello, "client_default_channel_password")))
            return id;
    }
    return default_channel();
}

// The client stays in channel 0 while it gets the server, the groups and the channels, so no
// notification can mention something it hasn't been told about. Only then does it enter, and it
// sees the people of its channel after its own arrival.
void World::admit(Client& client, const Row& hello)
{
    if (Result<> welcome = check_hello(client, hello); !welcome) {
        tell(client, "error", {error_row(welcome)});
        return remove(client.id, Reason::Left);
    }
    std::string nickname = arg(hello, "client_nickname");
    // The number is put after the name asked for, not after the last attempt: Bob, Bob1, Bob2.
    for (int twin = 1; client_named(nickname); ++twin)
        nickname = arg(hello, "client_nickname") + to_string(twin);
    // Passwords and the key offset have no entry in the template and so stay out of the row, which
    // is shown to others.
    for (const auto& [property, value] : hello)
        if (usual_client.contains(property))
            client.row[property] = value;
    // The nickname and the server group are set after the loop, so what the client claimed about
    // its groups doesn't last.
    client.row["client_nickname"] = nickname;
    client.row["client_servergroups"] = arg(server, "virtualserver_default_server_group");

    // The rest of the variables comes only when it is asked for.
    Row welcome = with(variables(), {{"aclid", to_string(client.id)}, {"acn", nickname}});
    std::erase_if(welcome, [](const auto& entry) { return entry.first.contains("antiflood"); });
    tell(client, "initserver", {welcome});
    tell(client, "notifyservergrouplist", server_groups);
    tell(client, "notifychannelgrouplist", channel_groups);
    Rows listing;
    for (const auto& [id, channel] : channels)
        listing.push_back(channel.row);
    tell(client, "channellist", listing);
    tell(client, "channellistfinished", {});
    enter(client, first_channel(hello));
    show_channels(client, {client.channel}, true);
    tell(client, "notifyclientneededpermissions", own_permissions(*this, client));
}

void World::enter(Client& client, int channel_id)
{
    // Comes first because it makes the client count as present: a real one gets the notification
    // of its own arrival too.
    client.channel = channel_id;
    register_visit(*this, client);
    remember_groups(*this, client);
    // Simulated people keep the talk power they were given.
    if (client.seat)
        client.row["client_talk_power"] = to_string(talk_power(*this, client));
    tell_all("notifycliententerview", with(listed(client), because(Reason::Own, {{"cfid", "0"}})), channel_id);
}

void World::remove(int client_id, Reason reason, const Row& details)
{
    if (!clients.contains(client_id))
        return;
    // Sent while the client is still listed, so that it can hear of its own end. One that was
    // never admitted has no channel, and nobody is told.
    if (const int from = clients.at(client_id).channel)
        tell_all(
            "notifyclientleftview",
            with(because(reason, details), {{"clid", to_string(client_id)}, {"cfid", to_string(from)}, {"ctid", "0"}}),
            from);
    // From here on, references to this client are dead. The seat is kept aside because it is
    // needed once more at the end.
    const std::optional<Seat> seat = std::move(clients.extract(client_id).mapped().seat);
    std::erase_if(music.bots, [&](const auto& entry) { return entry.second.client == client_id; });
    // The new number 0 means that the client is gone.
    for (const auto& hear : on_renumbered)
        hear({{client_id, 0}});
    // Last, when the world no longer knows the client, so whatever this sets off finds it already
    // removed.
    if (seat && seat->hang_up)
        seat->hang_up();
}

void World::stop(std::string_view message)
{
    // Takes admitted real clients; simulated people stay in the world.
    const std::vector<int> present = real_clients();
    std::map<int, Client> leaving;
    for (int id : present)
        leaving.insert(clients.extract(id));
    // One at a time, so that each only hears of its own end.
    for (int id : present) {
        clients.insert(leaving.extract(id));
        remove(id, Reason::Stopped, {{"reasonmsg", std::string(message)}});
    }
}

void World::shuffle_numbers()
{
    Renumbering changes;
    // With a highest number of 4, 1 becomes 2, 2 becomes 3, 3 becomes 4 and 4 becomes 1. No two
    // meet as long as no number exceeds the highest.
    for (const auto& [id, client] : clients)
        changes[id] = id % highest_client + 1;
    renumber(clients, changes);
    for (auto& [id, client] : clients)
        client.id = id;
    for (auto& [id, bot] : music.bots)
        bot.client = changes.at(bot.client);
    // Taken from the numbers now in use, so it can shrink: 1 and 3 out of 4 become 2 and 4, and
    // the next shuffle makes them 3 and 1, with 3 as the highest.
    highest_client = clients.empty() ? 0 : clients.rbegin()->first;
    for (const auto& hear : on_renumbered)
        hear(changes);
}

void World::move(int client_id, int channel_id, Reason reason, const Row& details)
{
    Client& mover = clients.at(client_id);
    const int from = mover.channel;
    const Row step = with(because(reason, details), {{"clid", to_string(client_id)}, {"ctid", to_string(channel_id)}});
    const Row crossing = with(step, {{"cfid", to_string(from)}});
    // Has to be asked before the channel changes, since being in a channel may be what makes it
    // visible.
    const bool saw_target = mover.sees(channel_id);
    mover.channel = channel_id;
    for (int id : real_clients()) {
        const Client& viewer = clients.at(id);
        // The mover and those who see both channels hear of a move. For those who see just one of
        // them, the same step is a departure or an arrival.
        if (id == client_id || (viewer.sees(from) && viewer.sees(channel_id)))
            tell(viewer, "notifyclientmoved", {step});
        else if (viewer.sees(from))
            tell(viewer, "notifyclientleftview", {crossing});
        else if (viewer.sees(channel_id))
            tell(viewer, "notifycliententerview", {with(listed(mover), crossing)});
    }
    // The mover's own view follows: it is shown a channel it didn't see before, and loses the old
    // one unless it still sees that.
    if (!saw_target)
        show_channels(mover, {channel_id}, true);
    if (!mover.sees(from))
        show_channels(mover, {from}, false);
}

void World::update(int client_id, const Row& properties)
{
    Client& client = clients.at(client_id);
    client.row = with(client.row, properties);
    // Sends the changed properties alone, not the whole row.
    tell_all("notifyclientupdated", with(properties, {{"clid", to_string(client_id)}}), client.channel);
}

void World::subscribe(Client& viewer, const std::vector<int>& channel_ids, bool wanted)
{
    std::vector<int> changed;
    // Counts real changes, so a repeated id or subscription causes no message. For the viewer's
    // own channel the wish is recorded without a word.
    for (int id : channel_ids)
        if ((wanted ? viewer.subscribed.insert(id).second : viewer.subscribed.erase(id) > 0) && id != viewer.channel)
            changed.push_back(id);
    if (!changed.empty())
        show_channels(viewer, changed, wanted);
}

void World::show_channels(const Client& viewer, const std::vector<int>& channel_ids, bool shown) const
{
    if (!viewer.seat)
        return;
    Rows ids, people;
    for (int id : channel_ids)
        ids.push_back({{"cid", to_string(id)}});
    tell(viewer, shown ? "notifychannelsubscribed" : "notifychannelunsubscribed", ids);
    const std::set<int> concerned(channel_ids.begin(), channel_ids.end());
    // People are listed only when channels come into view, and the viewer itself is left out.
    for (const auto& [id, client] : clients)
        if (shown && id != viewer.id && concerned.contains(client.channel))
            people.push_back(with(listed(client), because(Reason::InView, {{"cfid", "0"}})));
    constexpr std::ptrdiff_t rows_a_line = 100;
    // 250 people make lines of 100, 100 and 50; with nobody there, no line is sent.
    for (std::ptrdiff_t at = 0; at < std::ssize(people); at += rows_a_line)
        tell(viewer, "notifycliententerview",
             Rows(people.begin() + at, people.begin() + std::min(at + rows_a_line, std::ssize(people))));
}

// "Ann, Bob, #Lobby": whoever has these numbers now.
std::string World::names_of(const protocol::WhisperTargets& targets) const
{
    std::vector<std::string> names;
    for (const int id : targets.clients)
        names.push_back(clients.contains(id) ? arg(clients.at(id).row, "client_nickname") : "nobody");
    for (const std::uint64_t id : targets.channels)
        names.push_back("#" + (channels.contains(int(id)) ? arg(channels.at(int(id)).row, "channel_name") : "nowhere"));
    return join(names, ", ");
}

void World::take_voice(int client_id, protocol::VoiceFrame frame, const protocol::WhisperTargets& targets)
{
    auto found = clients.find(client_id);
    if (found == clients.end() || found->second.channel == 0)
        return;
    Client& speaker = found->second;
    // Frames are counted before it is known whether anybody may hear them, so those of a speaker
    // without the right to talk count too.
    ++speaker.voice_frames;
    std::string audience = arg(channels.at(speaker.channel).row, "channel_name");
    if (frame.whisper)
        audience = names_of(targets);
    ++speaker.said[audience];
    frame.client_id = client_id;
    // Either the talker flag or enough talk power will do. This governs speech in the channel;
    // whispers aren't held to it.
    const bool may_talk = num(speaker.row, "client_is_talker")
        || num(speaker.row, "client_talk_power") >= num(channels.at(speaker.channel).row, "channel_needed_talk_power");
    for (int id : real_clients()) {
        const Client& listener = clients.at(id);
        // A whisper reaches the clients named and those in the channels named, wherever the
        // speaker is. Nobody hears themselves, and a listener with muted output gets nothing.
        const bool addressed = frame.whisper
            ? std::ranges::count(targets.clients, id) || std::ranges::count(targets.channels, listener.channel)
            : may_talk && listener.channel == speaker.channel;
        if (addressed && id != client_id && !num(listener.row, "client_output_muted") && listener.seat->play)
            listener.seat->play(frame);
    }
}

void World::tell(const Client& client, std::string_view name, const Rows& rows) const
{
    if (client.seat)
        client.seat->say(line_of(name, rows));
}

void World::answer(const Client& client, std::string_view name, const Rows& rows)
{
    // The old value is put back rather than false, so an answer given within another leaves the
    // outer one marked as such.
    const bool was_answering = std::exchange(is_answering, true);
    tell(client, name, rows);
    is_answering = was_answering;
}

// Channel 0 stands for everyone who has been admitted.
void World::tell_all(std::string_view name, const Row& row, int channel_id) const
{
    for (int id : real_clients())
        if (channel_id == 0 || clients.at(id).sees(channel_id))
            tell(clients.at(id), name, {row});
}

std::vector<int> World::real_clients() const
{
    std::vector<int> ids;
    for (const auto& [id, client] : clients)
        if (client.seat && client.channel != 0)
            ids.push_back(id);
    return ids;
}

// Unlike the list of real clients, this one includes simulated people.
std::vector<int> World::clients_in(int channel_id) const
{
    std::vector<int> ids;
    for (const auto& [id, client] : clients)
        if (client.channel == channel_id)
            ids.push_back(id);
    return ids;
}

// Gives 0 when there is none, which callers can use as false because numbers start at 1. Clients
// not yet admitted don't occupy a name.
int World::client_named(std::string_view nickname) const
{
    for (const auto& [id, client] : clients)
        if (client.channel != 0 && arg(client.row, "client_nickname") == nickname)
            return id;
    return 0;
}

// The whole row goes out to viewers, so nothing private may be stored in it.
Row World::listed(const Client& client) const
{
    return with(client.row, {{"clid", to_string(client.id)}, {"ctid", to_string(client.channel)}});
}

// The live counts replace any stored ones. The uptime starts at an hour, so 90 seconds in it is
// 3690, and it ignores the shift of the world's clock.
Row World::variables() const
{
    return with(server,
                {{"virtualserver_clientsonline", to_string(clients.size())},
                 {"virtualserver_channelsonline", to_string(channels.size())},
                 {"virtualserver_uptime", to_string(3600 + (now_ms() - started_ms) / 1000)}});
}

std::int64_t World::clock_ms() const
{
    return now_ms() + clock_ahead_ms;
}

} // namespace orvane_yorn::standin
