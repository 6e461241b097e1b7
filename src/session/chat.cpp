#include "session/chat.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "link/refusals.hpp"
#include "session/directory.hpp"

namespace orvane_yorn::session {
namespace {

constexpr std::string_view by_unique_id = "pm-uid-";
constexpr std::string_view by_client_id = "pm-";

// A tab stays open for weeks; beyond this the fullest chat loses its oldest messages, or all do where none is large.
// Private ones can't be fetched again.
constexpr std::size_t most_messages = 10'000;

std::string private_chat(std::int64_t client_id, std::string_view unique_id)
{
    return unique_id.empty() ? fmt::format("{}{}", by_client_id, client_id)
                             : fmt::format("{}{}", by_unique_id, url_encode(unique_id));
}

std::string partner_in(std::string_view chat)
{
    return chat.starts_with(by_unique_id) ? trimmed(url_decode(chat.substr(by_unique_id.size()))) : "";
}

std::string unique_id_of(const Tab& tab, std::int64_t client_id)
{
    if (const Row* client = tab.clients.find(client_id))
        return arg(*client, "client_unique_identifier");
    auto is_theirs = [&](const auto& partner) { return partner.second.client_id == client_id; };
    const auto partner = std::ranges::find_if(tab.chat_partners, is_theirs);
    return partner == tab.chat_partners.end() ? "" : partner->first;
}

std::int64_t channel_of(const Tab& tab, const Row& row)
{
    return num(row, "cid") > 0 ? num(row, "cid") : tab.own_channel_id;
}

std::string chat_of(const Tab& tab, const Row& row, bool own)
{
    const std::int64_t mode = num(row, "targetmode");
    if (mode == to_client && own)
        return private_chat(num(row, "target"), unique_id_of(tab, num(row, "target")));
    if (mode == to_client)
        return private_chat(num(row, "invokerid"), arg(row, "invokeruid"));
    const std::int64_t channel = channel_of(tab, row);
    return mode == to_server || channel <= 0 ? std::string(server_chat) : fmt::format("ch-{}", channel);
}

// Texts of the user's own that the server hasn't sent back yet, and for which channels they are.
struct Expected {
    std::vector<std::pair<std::int64_t, std::string>> texts;
};

void take_own_text(Tab& tab, std::int64_t channel, const std::string& message)
{
    auto& texts = tab.part<Expected>().texts;
    if (const auto here = std::ranges::find(texts, std::pair(channel, message)); here != texts.end())
        return void(texts.erase(here));
    const auto other = std::ranges::find(texts, message, &std::pair<std::int64_t, std::string>::second);
    if (other == texts.end())
        return;
    texts.erase(other);
    tab.reads_in_own_channel = true;
    tab.keeps_conversations = false;
    tab.log(tab.t("error.readInOwnChannel", {{"channel", arg(tab.channels[channel], "channel_name")}}), Level::Error);
    tab.snapshot();
}

// For a page that is behind, of each private chat the last hundred messages wait. That holds for the first who write,
// and for all later ones together: 20,000 made-up names must not cost more than one.
std::string waiting_room(Tab& tab, const std::string& chat)
{
    struct Writers {
        std::set<std::string> first;
    };
    constexpr std::size_t most = 50;
    std::set<std::string>& first = tab.part<Writers>().first;
    if (first.size() < most)
        first.insert(chat);
    return tab.id + (first.contains(chat) ? chat : "pm-later");
}

// Of a script that writes; most can't be seen, so whoever writes unseen counts as one. The answer is for the owner
// then: their name stands above it.
bool has_owner_in_sight(const Tab& tab, const Row& row)
{
    if (const Row* writer = tab.clients.find(num(row, "invokerid")); writer && !is_script(*writer))
        return false;
    const Result<std::int64_t> owner = client_now(tab, {.unique_id = arg(row, "invokeruid")});
    return owner && *owner != tab.own_client_id; // nobody writes to themselves
}

void make_room(std::vector<json>& messages)
{
    std::map<std::string_view, std::size_t> sizes;
    for (const json& message : messages)
        ++sizes[message["channelId"].get_ref<const std::string&>()];
    const auto fullest = std::ranges::max_element(sizes, {}, [](const auto& chat) { return chat.second; });
    const std::string name(fullest->first);
    // Of thousands of small chats each would make room for a message or two, and all are counted each time.
    const bool are_all_small = fullest->second < most_messages / 100;
    std::size_t leaving = are_all_small ? most_messages / 10 : std::min(most_messages / 10, (fullest->second + 1) / 2);
    std::erase_if(messages, [&](const json& message) {
        return leaving > 0 && (are_all_small || message["channelId"] == name) && leaving-- > 0;
    });
}

// The server's list of somebody's connections doesn't say what they are. Nothing where it doesn't tell that either.
Task<std::optional<bool>> is_person_with(TabRef tab, std::int64_t client_id, std::string unique_id)
{
    if (is_script(tab->clients[client_id]))
        co_return false;
    const Result<Row> told = co_await client_row(*tab, {.client_id = client_id});
    if (!told)
        co_return std::nullopt;
    const std::string& now = arg(*told, "client_unique_identifier");
    co_return !is_script(*told) && (now.empty() || now == unique_id);
}

} // namespace

void note_partner(Tab& tab, const std::string& unique_id, std::int64_t client_id, Loop::Time told)
{
    if (tab.chat_partners.size() >= most_messages)
        tab.chat_partners.clear();
    std::erase_if(tab.chat_partners, [&](const auto& partner) { return partner.second.client_id == client_id; });
    tab.chat_partners[unique_id] = {client_id, told};
}

std::string normalize_chat_channel(const Tab& tab, const std::string& chat)
{
    const Person partner = chat.starts_with(by_unique_id) ? Person() : chat_partner(tab, chat).value_or(Person());
    const std::string_view unique_id = trim(partner.unique_id);
    return unique_id.empty() ? chat : private_chat(partner.client_id, unique_id);
}

bool is_by_number(std::string_view chat)
{
    return chat.starts_with(by_client_id) && !chat.starts_with(by_unique_id);
}

std::optional<Person> chat_partner(const Tab& tab, std::string_view chat)
{
    if (const std::string unique_id = partner_in(chat); !unique_id.empty()) {
        // One identity may be here twice.
        const auto writer = tab.chat_partners.find(unique_id);
        const Person partner = {.client_id = writer == tab.chat_partners.end() ? 0 : writer->second.client_id,
                                .unique_id = unique_id};
        return client_now(tab, partner) ? std::optional(partner) : std::nullopt;
    }
    const std::int64_t number =
        chat.starts_with(by_client_id) ? parse_integer(chat.substr(by_client_id.size())).value_or(0) : 0;
    return number > 0 ? std::optional(person_with(tab, number)) : std::nullopt;
}

void choose_partner(Tab& tab, std::string_view chat, std::int64_t client_id)
{
    const std::string unique_id = partner_in(chat);
    if (!unique_id.empty() && arg(tab.clients[client_id], "client_unique_identifier") == unique_id)
        note_partner(tab, unique_id, client_id);
}

Task<Result<Person>> find_chat_partner(TabRef tab, std::string chat)
{
    const std::string unique_id = partner_in(chat);
    if (const auto in_view = chat_partner(*tab, chat); in_view || unique_id.empty())
        co_return in_view ? Result<Person>(*in_view) : fail("error.partnerGone");
    co_return co_await find_out_of_view(tab, unique_id);
}

Task<Result<Person>> find_out_of_view(TabRef tab, std::string unique_id)
{
    const Result<Rows> found = co_await tab->ask({.name = "clientgetids",
                                                  .parameters = {{"cluid", unique_id}},
                                                  .gather = {"notifyclientids"},
                                                  .is_harmless = link::is_empty,
                                                  .about = {{"cluid", unique_id}},
                                                  .is_by_itself = true});
    Loop::Time told = Loop::here().now();
    const auto known = tab->chat_partners.find(unique_id);
    const std::int64_t last = known == tab->chat_partners.end() ? 0 : known->second.client_id;
    std::int64_t id = 0;
    for (const Row& row : found.value_or(Rows()))
        if (last > 0 && num(row, "clid") == last && !known->second.is_guess)
            id = last;
    std::vector<std::int64_t> untold;
    for (const Row& row : found.value_or(Rows()) | std::views::reverse) {
        if (id > 0)
            break;
        const std::int64_t theirs = num(row, "clid");
        const std::optional<bool> is_meant = co_await is_person_with(tab, theirs, unique_id);
        if (!is_meant)
            untold.push_back(theirs);
        else if (*is_meant) {
            id = theirs;
            told = Loop::here().now(); // a slow server has confirmed it only now
        }
    }
    if (id == 0 && untold.size() == 1) // of several, one may be a script
        id = untold.front();
    // Who may not ask where somebody is, or whose server doesn't know the question, may still ask who has a number.
    if (!found && last > 0 && co_await unique_id_of(tab, last) == unique_id) {
        id = last;
        told = Loop::here().now();
    }
    if (id <= 0 && !found)
        co_return found.error().id > 0 ? fail("error.partnerOutOfView") : fail(found.error());
    if (id <= 0 && !untold.empty())
        co_return fail("error.partnerOutOfView");
    if (id <= 0)
        co_return fail("error.partnerGone");
    note_partner(*tab, unique_id, id, told);
    tab->chat_partners[unique_id].is_guess = !untold.empty() && id == untold.front();
    co_return Person{.client_id = id, .unique_id = unique_id};
}

std::ptrdiff_t times_said(const Tab& tab, const std::string& chat, std::string_view message)
{
    return std::ranges::count_if(tab.chat_messages, [&, name = normalize_chat_channel(tab, chat)](const json& said) {
        return boolean(said, "own") && text(said, "channelId") == name && text(said, "text") == message;
    });
}

void expect_back(Tab& tab, std::int64_t channel, const std::string& message)
{
    auto& texts = tab.part<Expected>().texts;
    if (texts.size() >= 100) // the server sends none back
        texts.erase(texts.begin());
    texts.emplace_back(channel, message);
}

void expect_no_more(Tab& tab, std::int64_t channel, const std::string& message)
{
    auto& texts = tab.part<Expected>().texts;
    if (const auto it = std::ranges::find(texts, std::pair(channel, message)); it != texts.end())
        texts.erase(it);
}

Task<Result<Rows>> fetch_history(TabRef tab, std::int64_t channel_id, std::size_t count)
{
    constexpr std::size_t most_rows = 1000; // whatever a server sends
    const link::Command question{.name = "conversationhistory",
                                 .parameters = {{"cid", channel_id}, {"message_count", std::min(count, most_rows)}},
                                 .gather = {"notifyconversationhistory"},
                                 .is_harmless = link::is_empty_or_partial,
                                 .is_by_itself = true};
    Result<Rows> rows = co_await tab->ask(question);
    if (rows && rows->size() > most_rows)
        rows->resize(most_rows);
    co_return rows;
}

void take_chat_message(Tab& tab, const Row& row)
{
    if (tab.chat_messages.size() >= most_messages)
        make_room(tab.chat_messages);
    const bool own = num(row, "invokerid") == tab.own_client_id;
    if (num(row, "targetmode") == to_client && !own && !arg(row, "invokeruid").empty() && !has_owner_in_sight(tab, row))
        note_partner(tab, arg(row, "invokeruid"), num(row, "invokerid"));
    tab.chat_messages.push_back({
        {"id", "m-" + random_uuid()},
        {"channelId", chat_of(tab, row, own)},
        {"timestamp", now_ms()},
        {"author", arg(row, "invokername")},
        {"text", arg(row, "msg")},
        {"targetMode", num(row, "targetmode")},
        {"connectionId", tab.id},
        {"authorClid", num(row, "invokerid")},
        {"authorUid", arg(row, "invokeruid")},
        {"own", own},
    });
    // In a raid on a channel only the last of its messages reach the page, but all that were meant for the user.
    const json& message = tab.chat_messages.back();
    if (num(row, "targetmode") != to_client)
        tab.emit("chat:on-message", message);
    else if (!tab.closed)
        tab.directory.outbox.emit_recent(waiting_room(tab, text(message, "channelId")), 100, "chat:on-message",
                                         message);
    if (own && num(row, "targetmode") == to_channel)
        take_own_text(tab, channel_of(tab, row), arg(row, "msg"));
}

} // namespace orvane_yorn::session
