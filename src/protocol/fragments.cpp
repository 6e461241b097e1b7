/*
 * Splits outgoing commands into packet-sized fragments and joins incoming ones again. The
 * Assembler stores packets by serial in add and hands out whole commands in next, which stops at
 * the first gap and resumes there on a later call.
 */
#include "protocol/fragments.hpp"

#include "qlz/qlz.hpp"

#include <utility>

namespace orvane_yorn::protocol {
namespace {

Result<std::string> unpacked(Fragment whole)
{
    if (!(whole.flags & flag::compressed))
        return std::move(whole.payload);
    // The limit applies to the decompressed size, so a small packet can't grow into a line beyond
    // largest_command.
    Result<std::string> line = qlz::decompress(whole.payload, largest_command);
    if (!line)
        return fail("error.serverCommandUnreadable", {{"detail", line.error()}});
    return line;
}

} // namespace

// Only the first and the last fragment are marked as such; the other flags stand on the first alone.
std::vector<Fragment> fragments_of(std::string line, Direction direction)
{
    const std::size_t room = largest_payload(direction);
    std::uint8_t flags = flag::new_protocol;
    if (line.size() > room) {
        if (std::string packed = qlz::compress(line); packed.size() < line.size()) {
            line = std::move(packed);
            flags |= flag::compressed;
        }
    }
    if (line.size() <= room)
        return {{flags, std::move(line)}};
    // More than one fragment is certain here, so front and back differ. To the server there is
    // room for 487 bytes: 1000 bytes become 487, 487 and 26.
    std::vector<Fragment> fragments;
    for (std::size_t at = 0; at < line.size(); at += room)
        fragments.push_back({0, line.substr(at, room)});
    fragments.front().flags = flags | flag::fragmented;
    fragments.back().flags = flag::fragmented;
    return fragments;
}

Assembler::Assembler(std::optional<Serial> first)
    : expected(first)
{
}

bool Assembler::add(Serial serial, Fragment fragment)
{
    if (!expected && (fragment.flags & flag::new_protocol))
        expected = serial;
    // When 5 is expected, 1028 is still kept and 1029 refused.
    if (!expected || serial >= *expected + window)
        return false;
    // Lower serials were handed on already; they are only acknowledged again.
    if (serial >= *expected)
        waiting.try_emplace(serial, std::move(fragment));
    return true;
}

std::optional<Result<std::string>> Assembler::next()
{
    while (!waiting.empty() && waiting.begin()->first == expected) {
        Fragment fragment = std::move(waiting.extract((*expected)++).mapped());
        // The mark opens a command when none has begun and closes it otherwise. A packet without
        // it is a whole command or a middle piece, depending on begun.
        const bool is_edge = fragment.flags & flag::fragmented;
        if (!begun && !is_edge)
            return unpacked(std::move(fragment));
        if (!begun) {
            begun = std::move(fragment);
            continue;
        }
        if (begun->payload.size() + fragment.payload.size() > largest_command)
            return fail("error.serverCommandTooLarge");
        begun->payload += fragment.payload;
        // The joined command keeps the flags of its first fragment, which tell whether it is
        // compressed.
        if (is_edge)
            return unpacked(*std::exchange(begun, {}));
    }
    return {};
}

void Assembler::forget_waiting()
{
    // The expected serial stays, so the count goes on.
    waiting.clear();
    begun.reset();
}

} // namespace orvane_yorn::protocol
