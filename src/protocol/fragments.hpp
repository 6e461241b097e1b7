#pragma once
#include "base/result.hpp"
#include "protocol/packet.hpp"

#include <map>
#include <vector>

// Commands into packets and back.
namespace orvane_yorn::protocol {

inline constexpr std::size_t largest_command = 4 << 20;

struct Fragment {
    std::uint8_t flags = 0;
    std::string payload;

    bool operator==(const Fragment&) const = default;
};

// A command too long for one packet is compressed when that makes it shorter, then split.
std::vector<Fragment> fragments_of(std::string line, Direction direction);

// The packets of one command type, put in order and joined. What nobody takes fills the window and stops the sender.
class Assembler {
public:
    static constexpr Serial window = 1024;

    // Without a first id it begins with the first packet that has `flag::new_protocol`.
    explicit Assembler(std::optional<Serial> first);

    Serial next_serial() const { return expected.value_or(0); }
    // True when the packet is to be acknowledged: it is kept, or it is a repeat.
    bool add(Serial serial, Fragment fragment);
    // The next whole command. A failure can't be got over: there would be a gap.
    std::optional<Result<std::string>> next();
    void forget_waiting();

private:
    std::optional<Serial> expected;
    std::map<Serial, Fragment> waiting;
    std::optional<Fragment> begun;
};

} // namespace orvane_yorn::protocol
