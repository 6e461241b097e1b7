#include "session/chat.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "base/url.hpp"

namespace orvane_yorn::session {
namespace {

constexpr std::string_view by_unique_id = "pm-uid-";
constexpr std::string_view by_client_id = "pm-";

// A tab stays open for weeks; beyond this the fullest chat loses its oldest messages. Private ones can't be fetched
// again.
constexpr std::size_t most_messages = 10'000;

std::string private_chat(std::int64_t client_id, std::string_view unique_id)
{
    return unique_id.empty() ? fmt::format("{}{}", by_client_id, client_id)
                             : fmt::format("{}{}", by_unique_id, url_encode(unique_id));
}

std::string chat_of(const Tab& tab, const Row& row, bool own)
{
    const std::int64_t mode = num(row, "targetmode");
    if (mode == to_client && own)
        return private_chat(num(row, "target"), arg(tab.clients[num(row, "target")], "client_unique_identifier"));
    if (mode == to_client)
        return private_chat(num(row, "invokerid"), arg(row, "invokeruid"));
    const std::int64_t channel = num(row, "cid") > 0 ? num(row, "cid") : tab.own_channel_id;
    return mode == to_server || channel <= 0 ? std::string(server_chat) : fmt::format("ch-{}", channel);
}

void make_room(std::vector<json>& messages)
{
    std::map<std::string_view, std::size_t> sizes;
    for (const json& message : messages)
        ++sizes[message["channelId"].get_ref<const std::string&>()];
    const auto fullest = std::ranges::max_element(sizes, {}, [](const auto& chat) { return chat.second; });
    const std::string name(fullest->first);
    std::size_t leaving = std::min(most_messages / 10, (fullest->second + 1) / 2);
    std::erase_if(messages,
                  [&](const json& message) { return leaving > 0 && message["channelId"] == name && leaving-- > 0; });
}

} // namespace

std::string normalize_chat_channel(const Tab& tab, const std::string& chat)
{
    const std::int64_t partner = chat.starts_with(by_unique_id) ? 0 : chat_partner(tab, chat).value_or(0);
    const std::string_view unique_id = trim(arg(tab.clients[partner], "client_unique_identifier"));
    return unique_id.empty() ? chat : private_chat(partner, unique_id);
}

std::optional<std::int64_t> chat_partner(const Tab& tab, std::string_view chat)
{
    std::int64_t id = 0;
    if (chat.starts_with(by_unique_id)) {
        const std::string unique_id = trimmed(url_decode(chat.substr(by_unique_id.size())));
        const auto wrote_last = tab.chat_partners.find(unique_id);
        const std::int64_t writer = wrote_last == tab.chat_partners.end() ? 0 : wrote_last->second;
        const Row* client = unique_id.empty() ? nullptr : tab.client_with_uid(unique_id);
        // Who is in a channel that isn't subscribed to is out of sight, but writes; and one identity may be here twice.
        const Row* holder = tab.clients.find(writer);
        const bool is_writer = holder ? arg(*holder, "client_unique_identifier") == unique_id : !client;
        id = is_writer ? writer : client ? num(*client, "clid") : 0;
    } else if (chat.starts_with(by_client_id)) {
        id = parse_integer(chat.substr(by_client_id.size())).value_or(0);
    }
    return id > 0 ? std::optional(id) : std::nullopt;
}

void take_chat_message(Tab& tab, const Row& row)
{
    if (tab.chat_messages.size() >= most_messages)
        make_room(tab.chat_messages);
    const bool own = num(row, "invokerid") == tab.own_client_id;
    if (num(row, "targetmode") == to_client && !own && !arg(row, "invokeruid").empty()) {
        if (tab.chat_partners.size() >= most_messages)
            tab.chat_partners.clear();
        tab.chat_partners[arg(row, "invokeruid")] = num(row, "invokerid");
    }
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
    tab.emit("chat:on-message", tab.chat_messages.back());
}

} // namespace orvane_yorn::session
