#pragma once
#include <expected>
#include <string>

namespace orvane_yorn {

struct Error {
    std::string text;
    int id = 0; // the server's number, when it gave one

    bool operator==(const Error&) const = default;
};

template <typename T = void> struct [[nodiscard]] Result : std::expected<T, Error> {
    using std::expected<T, Error>::expected;
};

inline std::unexpected<Error> fail(Error error)
{
    return std::unexpected(std::move(error));
}

inline std::unexpected<Error> fail(std::string text, int id = 0)
{
    return fail(Error{std::move(text), id});
}

} // namespace orvane_yorn
