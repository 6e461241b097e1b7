/*
 * Turns notifications about clients and channels into sentences for a tab's event log. The log
 * functions choose a text key by reason id or notification name; for clients, Line then fills in
 * names, channels, invoker and reason before the sentence goes to tab.log. Nicknames lose their
 * brackets and channel names their client links on the way, so neither can form a link of its own.
 * The tab's tables are read here and not changed, so a caller has to log a departure before it
 * erases the row that holds the name.
 */
#include "session/event_log.hpp"

#include "base/text.hpp"
#include "base/url.hpp"
#include "session/directory.hpp"
#include "session/reasons.hpp"
#include "session/texts.hpp"

namespace orvane_yorn::session {
namespace {

std::string without_brackets(std::string text)
{
    // Brackets would open or end a tag inside the link. Trimming comes last because "[ Kim ]"
    // leaves spaces at both ends.
    std::erase_if(text, [](char c) { return c == '[' || c == ']'; });
    return trimmed(text);
}

std::string channel_label(const Tab& tab, std::int64_t channel_id)
{
    return tab.t(channel_id == tab.own_channel_id ? "log.ownChannelLabel" : "log.channelLabel",
                 {{"channel", channel_name(tab, channel_id)}});
}

// A sentence about a client, without its key.
struct Line {
    Tab& tab;
    const Row& row;
    std::string name, from, to;
    // Goes to tab.log negated. Only log_switch sets it; appearances and departures keep false.
    bool is_of_user = false;
    // Built from `row`, which is initialised before it because members are set in the order of
    // declaration.
    std::string invoker = invoker_tag(row);

    // All placeholders are filled whatever the key is, so a text may use any of them. Those that
    // don't apply are mostly "".
    void write(const std::string& key, Level level = Level::Info, LogKind kind = LogKind::Other) const
    {
        tab.log(tab.t(key,
                      {{"name", name},
                       {"from", from},
                       {"to", to},
                       {"invoker", invoker},
                       {"msgSuffix", msg_suffix(row)},
                       {"duration", format_duration(num(row, "bantime"), tab.directory.texts)}}),
                level, kind, !is_of_user);
    }

    // The form "…By" when the notification says who did it.
    void removed(const std::string& key, Level level) const
    {
        // With an invoker "log.clientMoved" becomes "log.clientMovedBy", so each key passed here
        // needs both forms among the texts.
        write(invoker.empty() ? key : key + "By", level, LogKind::MovedOrKicked);
    }
};

} // namespace

std::string chat_tag(std::int64_t client_id, std::string_view nickname, std::string_view unique_id)
{
    std::string name = trimmed(nickname), plain = without_brackets(name);
    // A nickname such as "[]" has nothing left to click on, so both the encoded and the visible
    // name become "Client 7", or "Client ?" without a positive id.
    if (plain.empty())
        name = plain = client_id > 0 ? fmt::format("Client {}", client_id) : "Client ?";
    // The encoded part keeps the brackets of the nickname, as %5B and %5D, while the visible part
    // goes without them. A negative id is written as 0.
    return fmt::format("[URL=client://{}/{}~{}]{}[/URL]", std::max<std::int64_t>(client_id, 0),
                       without_brackets(std::string(unique_id)), url_encode(name), plain);
}

std::string client_link(const Tab& tab, std::int64_t client_id, const Row& row)
{
    // Decided for each property by itself: a row with a nickname but no unique id still gets the
    // id that the tab knows.
    auto newest = [&](std::string_view property) -> std::string_view {
        return arg(arg(row, property).empty() ? tab.clients[client_id] : row, property);
    };
    return chat_tag(client_id, newest("client_nickname"), newest("client_unique_identifier"));
}

std::string invoker_tag(const Row& row)
{
    const std::string& name = arg(row, "invokername");
    return trim(name).empty() ? "" : chat_tag(num(row, "invokerid"), name, arg(row, "invokeruid"));
}

std::string channel_name(const Tab& tab, std::int64_t channel_id)
{
    const std::string& name = arg(tab.channels[channel_id], "channel_name");
    return name.empty() ? fmt::format("Channel {}", channel_id) : without_client_links(name);
}

std::string msg_suffix(const Row& row)
{
    // Tags go first, then what is left of client links, then the spaces around it. A message of
    // nothing but tags thus gives "" and no empty parentheses.
    const std::string message = trimmed(without_client_links(strip_bbcode(arg(row, "reasonmsg"))));
    return message.empty() ? "" : " (" + message + ")";
}

std::string without_client_links(std::string_view text)
{
    // Looks at the result, not the source: taking one opening out may join the halves of another.
    constexpr std::string_view opening = "[url=client://";
    std::string plain;
    for (char c : text) {
        plain += c;
        if (c == '/' && plain.size() >= opening.size()
            && ascii_lower(std::string_view(plain).substr(plain.size() - opening.size())) == opening)
            plain.resize(plain.size() - opening.size());
    }
    return plain;
}

void log_switch(Tab& tab, std::int64_t client_id, std::int64_t from, std::int64_t to, const Row& row)
{
    const bool self = client_id == tab.own_client_id;
    const Line line{tab, row, client_link(tab, client_id), channel_name(tab, from), channel_name(tab, to), self};
    // A reason that isn't listed writes nothing.
    switch (num(row, "reasonid")) {
    case reason::own_will:
        return self ? line.write("log.selfSwitched")
                    : line.write("log.clientSwitched", Level::Info, LogKind::MovedOrKicked);
    case reason::moved:
        return line.removed(self ? "log.selfMoved" : "log.clientMoved", Level::Info);
    case reason::channel_kick:
        return line.removed(self ? "log.selfKickedChannel" : "log.clientKickedBetween", Level::Warn);
    }
}

void log_appearance(Tab& tab, std::int64_t client_id, std::int64_t from, std::int64_t to, const Row& row)
{
    const Line line{tab, row, client_link(tab, client_id, row), channel_name(tab, from), channel_label(tab, to)};
    // Without an invoker a move or kick has nobody to name, so it is told like an arrival of the
    // client's own will.
    const std::int64_t why = line.invoker.empty() ? reason::own_will : num(row, "reasonid");
    const LogKind arrival = to == tab.own_channel_id ? LogKind::InOwnChannel : LogKind::InView;
    // `from` picks the form: above 0 the sentence can name the channel of origin, and 0 without a
    // move or kick means that the client has just connected.
    if (why == reason::moved)
        line.write(from > 0 ? "log.clientAppearedMovedFrom" : "log.clientAppearedMoved", Level::Info,
                   LogKind::MovedOrKicked);
    else if (why == reason::channel_kick)
        line.write(from > 0 ? "log.clientAppearedKickedFrom" : "log.clientAppearedKicked", Level::Info,
                   LogKind::MovedOrKicked);
    else if (from == 0)
        line.write("log.clientConnectedTo", Level::Info, arrival);
    else
        line.write(from > 0 ? "log.clientAppearedFrom" : "log.clientAppeared", Level::Info, arrival);
}

void log_leave(Tab& tab, std::int64_t client_id, const Row& row)
{
    const std::int64_t from = num(row, "cfid"), to = num(row, "ctid"), why = num(row, "reasonid");
    // After a channel kick the old channel goes by its bare name; otherwise the label also tells
    // whether it is the user's own channel.
    auto describe = why == reason::channel_kick ? channel_name : channel_label;
    const Line line{tab, row, client_link(tab, client_id, row), from > 0 ? describe(tab, from) : "?",
                    channel_label(tab, to)};
    switch (why) {
    case reason::own_will:
    case reason::moved:
        // Without a target channel these two reasons write nothing.
        if (to > 0)
            line.write(why == reason::moved && !line.invoker.empty() ? "log.clientDisappearedMoved"
                                                                     : "log.clientDisappeared",
                       Level::Info, LogKind::MovedOrKicked);
        return;
    case reason::timed_out:
        return line.write("log.clientTimedOut");
    case reason::channel_kick:
        return line.removed("log.clientKickedChannel", Level::Warn);
    case reason::server_kick:
        return line.removed("log.clientKickedServer", Level::Warn);
    case reason::ban:
        // A bantime of 600 picks "log.clientBannedFor" and 0 picks "log.clientBanned"; removed()
        // may still add "By".
        return line.removed(num(row, "bantime") > 0 ? "log.clientBannedFor" : "log.clientBanned", Level::Warn);
    case reason::left:
        return line.write("log.clientLeft");
    }
}

void log_channel_change(Tab& tab, std::string_view notification, std::string_view name, const Row& row)
{
    struct Keys {
        std::string_view notification, plain, with_invoker;
    };
    // Showing and hiding have the same key twice, so an invoker makes no difference to them.
    constexpr Keys changes[] = {
        {"notifychannelshow", "log.channelAppeared", "log.channelAppeared"},
        {"notifychannelhide", "log.channelDisappeared", "log.channelDisappeared"},
        {"notifychannelcreated", "log.channelCreated", "log.channelCreatedBy"},
        {"notifychanneldeleted", "log.channelDeleted", "log.channelDeletedBy"},
    };
    const std::int64_t invoker_id = num(row, "invokerid");
    // The user's own doing is told without an invoker.
    const std::string invoker = invoker_id > 0 && invoker_id != tab.own_client_id ? invoker_tag(row) : "";
    const std::string channel = trim(name).empty() ? fmt::format("#{}", num(row, "cid")) : without_client_links(name);
    // A notification outside the table, such as "notifychanneledited" for an unknown channel,
    // leaves no line.
    for (const Keys& keys : changes)
        if (keys.notification == notification)
            tab.log(
                tab.t(invoker.empty() ? keys.plain : keys.with_invoker, {{"channel", channel}, {"invoker", invoker}}),
                Level::Info, LogKind::Other, true);
}

} // namespace orvane_yorn::session
