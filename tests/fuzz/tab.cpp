/*
 * Turns fuzz input into server commands and says them to a tab that is already connected in a test
 * rig. Each byte mostly picks from lists of known command names, properties and values, so that
 * even short inputs reach the code behind them. The tab first gets a small server with two
 * channels and two clients, then the made lines, and at the end its tree and chat are read. No
 * result is compared: an input fails by crashing or by an exception that gets out.
 */
#include "base/log.hpp"
#include "protocol/escape.hpp"
#include "rig/rig.hpp"
#include "target.hpp"

#include <random>

namespace orvane_yorn {
namespace {

// What changes a tab and its features. Random letters would hardly ever say any of it.
constexpr std::string_view names[] = {
    "initserver",
    "notifyserveredited",
    "channellist",
    "notifychannelcreated",
    "notifychanneledited",
    "notifychannelmoved",
    "notifychannelshow",
    "notifychannelhide",
    "notifychanneldeleted",
    "notifychannelunsubscribed",
    "notifychanneldescriptionchanged",
    "notifycliententerview",
    "notifyclientleftview",
    "notifyclientmoved",
    "notifyclientupdated",
    "notifyclientpoke",
    "notifyclientchatcomposing",
    "notifyclientchannelgroupchanged",
    "notifytextmessage",
    "notifyservergrouplist",
    "notifychannelgrouplist",
    "notifyservergroupclientadded",
    "notifyservergroupclientdeleted",
    "notifybroadcastvideo",
    "notifystreamjoined",
    "notifystreamleft",
    "notifyrtcstreamassignment",
    "notifyrtcsessiondescription",
    "notifyrtcicecandidate",
    "notifyplugincmd",
    "notifymusicplayerinfo",
    "notifymusicstatusupdate",
    "notifyplaylistsonglist",
    "notifyplaylistsongadd",
    "notifyplaylistsongremove",
    "notifyplaylistinfo",
    "notifystartupload",
    "notifystatusfiletransfer",
    "notifypermissionlist",
    "error",
};
// Names are paired with commands at random, so a command often lacks what it needs or carries what
// belongs to another.
constexpr std::string_view properties[] = {"cid",
                                           "cpid",
                                           "pid",
                                           "ctid",
                                           "cfid",
                                           "order",
                                           "channel_order",
                                           "channel_name",
                                           "channel_description",
                                           "channel_icon_id",
                                           "clid",
                                           "aclid",
                                           "reasonid",
                                           "reasonmsg",
                                           "invokerid",
                                           "invokername",
                                           "invokeruid",
                                           "client_nickname",
                                           "client_unique_identifier",
                                           "client_type",
                                           "client_servergroups",
                                           "client_channel_group_id",
                                           "client_badges",
                                           "client_meta_data",
                                           "client_away",
                                           "client_database_id",
                                           "client_playlist_id",
                                           "sgid",
                                           "cgid",
                                           "name",
                                           "iconid",
                                           "targetmode",
                                           "target",
                                           "msg",
                                           "id",
                                           "virtualserver_name",
                                           "virtualserver_uptime",
                                           "virtualserver_hostbanner_gfx_url",
                                           "streamid",
                                           "sclid",
                                           "bt",
                                           "bid",
                                           "clname",
                                           "sdp",
                                           "mode",
                                           "data",
                                           "bot_id",
                                           "playlist_id",
                                           "song_id",
                                           "song_url",
                                           "song_title",
                                           "player_state",
                                           "player_title",
                                           "ftkey",
                                           "port",
                                           "ip",
                                           "size",
                                           "clientftfid",
                                           "status",
                                           "permid",
                                           "permsid",
                                           "permvalue"};
// Small numbers often hit the channels and clients set up below. The others sit at the edges of
// parsing: the largest and smallest 64-bit integers, a number too big for a double, NaN, a list
// with a gap and a word in it, a link with brackets inside, letters of several bytes, and JSON of
// an unexpected shape.
constexpr std::string_view values[] = {"",
                                       "0",
                                       "1",
                                       "2",
                                       "3",
                                       "4",
                                       "5",
                                       "-1",
                                       "77",
                                       "9223372036854775807",
                                       "-9223372036854775808",
                                       "1e999",
                                       "NaN",
                                       "Kim",
                                       "me=",
                                       "1,2,3,,x",
                                       "[URL=client://1/a~b]c[/URL]",
                                       "http://127.0.0.1/",
                                       "\xd8\xa7\xf0\x9f\x99\x82",
                                       "{\"a\":[]}"};

// Reading past the end gives zeros and empty texts instead of failing, so a line that has been
// started can always be finished.
class Reader {
public:
    explicit Reader(std::string_view bytes)
        : rest(bytes)
    {
    }

    bool ended() const { return rest.empty(); }
    std::size_t byte()
    {
        const std::size_t value = rest.empty() ? 0 : static_cast<unsigned char>(rest[0]);
        // The min keeps this defined at the end of the input, where there is no byte left to
        // remove.
        rest.remove_prefix(std::min<std::size_t>(1, rest.size()));
        return value;
    }
    template <std::size_t Size> std::string_view one_of(const std::string_view (&list)[Size])
    {
        // Each list has fewer than 256 entries, so one byte can reach all of them.
        return list[byte() % Size];
    }
    std::string text()
    {
        // The length byte counts in steps of eight, so 3 asks for 24 bytes and 255 for 2040, cut
        // to what is left.
        const std::size_t length = std::min(byte() * 8, rest.size());
        const std::string taken(rest.substr(0, length));
        rest.remove_prefix(length);
        return taken;
    }

private:
    // Only a view: the bytes must outlive the reader.
    std::string_view rest;
};

// NAME PROPERTY=VALUE … | …
std::string line_from(Reader& input)
{
    // The name is written once and holds for all rows. This read also takes at least one byte
    // while there are any, so the loop over the input comes to an end.
    std::string line(input.one_of(names));
    // One to four rows: a byte of 5 gives 5 % 4 + 1 = 2. At the end of the input the zero gives a
    // single row without properties.
    for (std::size_t rows = input.byte() % 4 + 1; rows > 0; --rows) {
        for (std::size_t count = input.byte() % 8; count > 0; --count) {
            const std::string_view property = input.one_of(properties);
            // There is one choice more than there are values. With 20 values, a byte of 20 or 41
            // gives choice 20, which stands for free text from the input.
            const std::size_t choice = input.byte() % (std::size(values) + 1);
            const std::string value = choice < std::size(values) ? std::string(values[choice]) : input.text();
            // Escaping keeps free text within its value, so rows and properties come only from the
            // counts read above.
            line += fmt::format(" {}={}", property, protocol::escape_cmd(value));
        }
        if (rows > 1)
            line += "|";
    }
    return line;
}

} // namespace

// A hostile server speaks to a connected tab: its tree, chats, broadcasts, bots, files and information.
void fuzz::try_input(std::string_view bytes)
{
    // Broken commands may be logged in great number, which would slow the fuzzer and drown its own
    // output.
    log::set_sink([](log::Level, std::string_view, std::string_view) {});
    // A new rig for each input, so that no tab state carries over and a failing input fails alone
    // as well.
    tests::Rig rig;
    rig.loop->advance(0s);
    // Has to come before rig.server(), which gives the connection made by this call.
    rig.get("connection:connect", {{"address", "one.example"}, {"nickname", "Me"}});
    tests::MadeUpConnection& server = rig.server();
    // Answers the tab's own commands, so that features waiting for a reply go on. It is set before
    // the first line is said, as that may already make the tab send some.
    server.on_command = [&server](const codec::ParsedCommand& command) { server.answer(command); };
    // The tab learns here that it is client 1, which the client list below then names Me.
    server.say("initserver virtualserver_name=One virtualserver_unique_identifier=S aclid=1");
    server.say("channellist cid=1 cpid=0 channel_order=0 channel_name=Lobby|cid=2 cpid=0 channel_order=1");
    // Clients come after the channels, since both enter channel 1.
    server.say("notifycliententerview ctid=1 clid=1 client_nickname=Me|clid=2 client_nickname=Kim");
    // Lets the tab finish its own start before the made lines arrive.
    rig.loop.settle();
    // Without traces the fuzzer never learns that longer inputs say more.
    std::string stretched(bytes);
    // The generator is seeded from the input itself, so the same input is stretched in the same
    // way and a failure can be repeated. Inputs of 1500 bytes or more stay as they are.
    for (std::mt19937 random(std::uint32_t(std::hash<std::string_view>()(bytes))); stretched.size() < 1500;)
        stretched += char(random());
    for (Reader input(stretched); !input.ended();)
        server.say(line_from(input));
    // Work that the lines have set off must be done before the state is read.
    rig.loop.settle();
    // The lines may have deleted any of these nodes, so an error is a fine answer and the results
    // are dropped.
    for (const char* node : {"server", "ch-1", "u-2"})
        (void)rig.call("connection:get-tree", node);
    (void)rig.call("chat:get-messages", "ch-1");
}

} // namespace orvane_yorn
