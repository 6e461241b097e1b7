#pragma once
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Bytes travel as strings here; libraries want them unsigned. Numbers on the wire are big-endian.
namespace orvane_yorn::protocol {

inline const std::uint8_t* octets(std::string_view bytes)
{
    return reinterpret_cast<const std::uint8_t*>(bytes.data());
}

inline std::uint8_t* writable(std::string& bytes)
{
    return reinterpret_cast<std::uint8_t*>(bytes.data());
}

inline std::string_view as_text(std::span<const std::uint8_t> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

template <std::unsigned_integral T> void append(std::string& bytes, T number)
{
    for (int shift = 8 * (sizeof(T) - 1); shift >= 0; shift -= 8)
        bytes += static_cast<char>(number >> shift);
}

// Reads from the front. Past the end it gives zeros and empty texts, and is no longer `ok`.
class Reader {
public:
    explicit Reader(std::string_view bytes)
        : left(bytes)
    {
    }

    std::string_view take(std::size_t count)
    {
        if (count > left.size()) {
            overrun = true;
            return left = {};
        }
        const std::string_view taken = left.substr(0, count);
        left.remove_prefix(count);
        return taken;
    }

    template <std::unsigned_integral T> T number()
    {
        T value = 0;
        for (char byte : take(sizeof(T)))
            value = static_cast<T>(value << 8 | static_cast<std::uint8_t>(byte));
        return value;
    }

    std::string_view rest() const { return left; }
    bool ok() const { return !overrun; }

private:
    std::string_view left;
    bool overrun = false;
};

} // namespace orvane_yorn::protocol
