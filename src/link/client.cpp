/*
 * Runs the client's side of one connection in stages, from cookie, puzzle and keys to being
 * accepted and leaving. It reads no clock and owns no socket: datagrams come in through receive,
 * time comes in as `now`, and sending and puzzle solving go out through `outside`. Commands are
 * taken out with next_line, which also moves the stage on when the keys or "initserver" arrive.
 * The caller has to keep calling tick, which repeats the open question, checks the limits and
 * tells when it wants to be called again. Stages are compared by their order, so that order
 * matters.
 */
#include "link/client.hpp"

#include "base/number.hpp"
#include "link/command.hpp"
#include "platform/build.hpp"
#include "protocol/bytes.hpp"

namespace orvane_yorn::link {

using namespace protocol;

// A server that makes the client answer, and never acknowledges, must not fill the memory.
constexpr std::size_t most_unacknowledged_packets = 100'000;

// The initialisers below read this->params and this->outside because the parameters have been
// moved from. Those members must therefore be declared before the ones that use them.
Client::Client(ConnectParams params, Limits limits, Outside outside, Moment now)
    : params(std::move(params))
    , limits(limits)
    , outside(std::move(outside))
    , version(static_cast<std::uint32_t>(platform::app_version().timestamp.value_or(0) / 1000))
    , identity(identity::Identity::parse(this->params.private_key))
    , deadline(now + limits.handshake)
    , endpoint(Direction::ToServer, this->outside.transmit, limits.pace)
{
    // The question below is still prepared after a bad key, but tick sends nothing once `end` is
    // set.
    if (!identity)
        finish(fail(identity.error()));
    ask(Stage::AskingForCookie, init_step_0(version, chance), now);
}

void Client::finish(Result<> how)
{
    // The first reason stays; whatever fails afterwards doesn't replace it.
    if (!end)
        end = std::move(how);
}

void Client::ask(Stage next, std::string_view payload, Moment when)
{
    // Nothing is sent here: tick sends the question once `when` has come, and repeats it until
    // another one takes its place.
    stage = next;
    question = init_packet(Direction::ToServer, payload);
    ask_again = when;
    times_asked = 0;
}

void Client::receive(std::string_view datagram, Moment now)
{
    const std::optional<Packet> packet = read_packet(Direction::FromServer, datagram);
    if (!packet || end)
        return;
    if (is_init(*packet))
        return on_init(packet->payload, now);
    // The endpoint gets no packets before step 4 has been prepared. From then on it also takes in
    // the server's commands, which wait there for next_line; only voice is handed on from here.
    const auto payload = has_asked_for_keys ? endpoint.receive(*packet, now) : std::nullopt;
    if (!payload || !is_accepted())
        return;
    if (const std::optional<VoiceFrame> frame = read_voice(packet->header, *payload))
        outside.on_voice(*frame);
}

void Client::on_init(std::string_view payload, Moment now)
{
    // While a puzzle is being solved even a call to start again is ignored, and once the keys are
    // agreed a late init packet can't throw the connection back.
    if (stage == Stage::Solving || stage > Stage::AskingForKeys)
        return;
    Reader reader(payload);
    const auto step = reader.number<std::uint8_t>();
    if (step == start_again) {
        // The pause keeps a server that answers each first step with "start again" from setting
        // off an exchange without rest.
        ask(Stage::AskingForCookie, init_step_0(version, chance), now + limits.pace.shortest_resend);
    } else if (step == 1 && stage == Stage::AskingForCookie) {
        if (const auto answer = init_step_2(version, reader.rest()))
            ask(Stage::AskingForPuzzle, *answer, now);
    } else if (step == 3 && stage == Stage::AskingForPuzzle) {
        on_puzzle(reader.rest(), now);
    }
}

void Client::on_puzzle(std::string_view step_3, Moment now)
{
    std::optional<Puzzle> puzzle = read_puzzle(step_3);
    if (!puzzle)
        return;
    // The levels are one budget for the whole connection. With 20 left, a puzzle of level 12
    // leaves 8, and a second one of level 12 after a new start ends the connection.
    if (puzzle->level > levels_left)
        return finish(fail("error.puzzleTooHard"));
    levels_left -= puzzle->level;
    stage = Stage::Solving;
    puzzle_step = step_3;
    // Time spent on solving doesn't count against the handshake. With 3 seconds left the deadline
    // is lifted, and solved sets it to 3 seconds after the solution arrives, however long that
    // took.
    time_left = std::exchange(deadline, Moment::max()) - now;
    outside.solve(std::move(*puzzle));
}

void Client::solved(std::optional<std::string> solution, Moment now)
{
    // The answer to an earlier step 4 may have come in the meantime.
    if (stage != Stage::Solving)
        return;
    if (!solution)
        return finish(fail("error.puzzleInvalid"));
    deadline = now + time_left;
    has_asked_for_keys = true;
    ask(Stage::AskingForKeys, init_step_4(version, puzzle_step, *solution, chance, *identity), now);
}

// Later on it may be a passing trouble, or forged: then only silence counts.
void Client::port_is_closed()
{
    if (stage == Stage::AskingForCookie)
        finish(fail("error.serverUnreachable"));
}

std::optional<codec::Line> Client::next_line(Moment now)
{
    std::optional<Result<std::string>> command = end ? std::nullopt : endpoint.next_command();
    if (!command)
        return {};
    if (!*command) {
        finish(fail(command->error()));
        return {};
    }
    // An empty line, not nothing, so that a caller who reads until nothing comes still gets to the
    // commands behind this one.
    if (is_leaving() || codec::is_blank(**command))
        return codec::Line();
    codec::Line line = codec::parse(**command);
    // Going on without it would leave a gap that nobody knows of.
    if (line.empty()) {
        finish(fail("error.serverCommandTooLarge"));
        return {};
    }
    // The first command before Entering is taken as the server's answer about the keys and is not
    // handed out.
    if (stage < Stage::Entering) {
        on_keys(line.front(), now);
        return {};
    }
    if (stage == Stage::Entering && line.front().name == "initserver")
        on_accepted(line.front().row);
    // "initserver" is handed out as well, after it has been dealt with here, but not if it lacked
    // a usable id and so ended the connection.
    return end ? std::nullopt : std::optional(std::move(line));
}

void Client::on_keys(const codec::ParsedCommand& answer, Moment now)
{
    Result<AgreedKeys> keys = agree_on_keys(answer, chance, *identity, params.license_root_key);
    if (!keys)
        return finish(fail(keys.error()));
    // The order matters: the reply belongs to the talk before the keys are agreed, client_init to
    // the one after.
    if (keys->reply)
        endpoint.send_command(*keys->reply);
    endpoint.agree(keys->shared_iv, now);
    endpoint.send_command(client_init(params));
    stage = Stage::Entering;
    deadline = now + limits.entering;
}

void Client::on_accepted(const Row& server)
{
    // The id must fit 16 bits: a missing one or 70000 ends the connection.
    const auto own_id = parse_integer<std::uint16_t>(arg(server, "aclid"));
    if (!own_id)
        return finish(fail("error.noClientId"));
    endpoint.entered_as(*own_id);
    stage = Stage::Accepted;
    // From here on no deadline applies; only the endpoint's is_lost tells that the server has
    // gone.
    deadline = Moment::max();
}

void Client::send(std::string line)
{
    if (end || !is_accepted())
        return;
    endpoint.send_command(std::move(line));
    if (endpoint.unacknowledged() > most_unacknowledged_packets)
        finish(fail("error.noMoreCommands"));
}

void Client::send_voice(const Uplink& frame, bool encrypted)
{
    if (!end && is_accepted())
        voice.send(endpoint, frame, encrypted);
}

void Client::leave(const std::string& quit_message, Moment now)
{
    // A slow server may have taken the client in already. Unless it's told, others see them there for half a minute.
    if (stage < Stage::Entering)
        return finish({});
    endpoint.send_command(build_command({"clientdisconnect", {{"reasonid", "8"}, {"reasonmsg", quit_message}}}));
    stage = Stage::Leaving;
    // The connection ends well as soon as all packets are acknowledged. If that takes longer than
    // this, check_limits ends it with "error.noAnswer".
    deadline = now + limits.goodbye;
}

void Client::check_limits(Moment now)
{
    // Comes before the deadline, so that a goodbye acknowledged at the last moment still counts as
    // a proper end.
    if (is_leaving() && endpoint.unacknowledged() == 0)
        finish({});
    else if (now >= deadline)
        finish(fail("error.noAnswer"));
    else if (endpoint.is_lost(now))
        finish(fail("error.connectionLost"));
}

Moment Client::tick(Moment now)
{
    check_limits(now);
    if (end)
        return now;
    if (stage == Stage::Solving)
        return Moment::max();
    // Once the keys are agreed there is no open question any more, and the endpoint sees to its
    // own repeats.
    if (stage > Stage::AskingForKeys)
        return std::min(deadline, endpoint.tick(now));
    if (now >= ask_again) {
        outside.transmit(question);
        // No round trip has been measured at this point, so a fresh RoundTrip and the number of
        // tries set the pause.
        ask_again = now + RoundTrip().patience(limits.pace, ++times_asked);
    }
    return std::min(deadline, ask_again);
}

} // namespace orvane_yorn::link
