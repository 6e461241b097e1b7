#pragma once
#include "session/people.hpp"

// A chat is named "server-root", "ch-7", "pm-uid-" and the partner's encoded unique id, or "pm-7" without one.
namespace orvane_yorn::session {

inline constexpr std::string_view server_chat = "server-root";

// The "targetmode" of a text message.
enum TargetMode { to_client = 1, to_channel = 2, to_server = 3 };

// "pm-7" becomes "pm-uid-…" when client 7 is in view; every other name stays.
std::string normalize_chat_channel(const Tab& tab, const std::string& chat);
// Whether only its partner's number is known, which is another's on the next visit.
bool is_by_number(std::string_view chat);
// Whom a private chat is with, unless they are out of view. "pm-7" is taken at its word.
std::optional<Person> chat_partner(const Tab& tab, std::string_view chat);
// The same for those out of view, too. No server tells when they leave and a stranger gets their number, so it is
// asked.
Task<Result<Person>> find_chat_partner(TabRef tab, std::string chat);
// The same by identity, for the next command to them. "error.partnerGone": they aren't on the server.
Task<Result<Person>> find_out_of_view(TabRef tab, std::string unique_id);
// Asks or tells somebody something, also out of view.
template <typename Ask> std::invoke_result_t<Ask, Person> reach(TabRef tab, Person person, Ask ask)
{
    auto answer = co_await ask(person);
    if (answer || !has_left(answer.error()) || person.unique_id.empty())
        co_return answer;
    const Result<Person> out_of_view = co_await find_out_of_view(tab, person.unique_id);
    if (out_of_view)
        answer = co_await ask(*out_of_view);
    co_return answer;
}
// That somebody has turned to the user, from there.
void note_partner(Tab& tab, const std::string& unique_id, std::int64_t client_id, Loop::Time told = Loop::here().now());
// Of several with the partner's identity the last one counts who has written, or was named here.
void choose_partner(Tab& tab, std::string_view chat, std::int64_t client_id);

// How often the server has sent that text of the user's own back: everybody has it then.
std::ptrdiff_t times_said(const Tab& tab, const std::string& chat, std::string_view message);

// The server sends a text of the user's own back. Should one for this channel come from another, the user hears it, and
// the server counts as one that only knows the user's own.
void expect_back(Tab& tab, std::int64_t channel, const std::string& message);
// It hasn't gone out.
void expect_no_more(Tab& tab, std::int64_t channel, const std::string& message);

// The last texts in a channel, as the server keeps them. Channel 0 is the server's own chat.
Task<Result<Rows>> fetch_history(TabRef tab, std::int64_t channel_id, std::size_t count);

// "notifytextmessage": keeps the message and hands it to the page.
void take_chat_message(Tab& tab, const Row& row);

} // namespace orvane_yorn::session
