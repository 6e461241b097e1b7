#pragma once
#include <concepts>
#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace orvane_yorn {

// The key of a text in the page's catalogs, such as "error.notConnected". A sentence in its place doesn't compile.
struct TextKey : std::string_view {
    constexpr TextKey() = default;
    consteval TextKey(const char* key)
        : std::string_view(key)
    {
        if (!contains('.') || find_first_of(" :\n") != npos)
            throw "A failure is told by a key of page/i18n/catalogs; for somebody else's words there is verbatim()";
    }
};

struct Value;
// What a text names: {{"name", "Anna"}, {"error", refusal}}
using Values = std::vector<Value>;

// Put into the user's words where it leaves the core.
struct Error {
    TextKey key;
    Values values;
    int id = 0; // the server's number, when it gave one
    std::string words; // of a server, the system or a library; shown when there is no key

    bool operator==(const Error&) const;
};

struct Value {
    Value(std::string_view name, const std::convertible_to<std::string_view> auto& text)
        : name(name)
        , is(std::in_place_type<std::string>, std::string_view(text))
    {
    }
    Value(std::string_view name, Error error)
        : name(name)
        , is(std::in_place_type<Error>, std::move(error))
    {
    }
    Value(std::string_view name, std::integral auto number)
        : Value(name, std::to_string(number))
    {
    }

    bool operator==(const Value&) const = default;

    std::string_view name;
    std::variant<std::string, Error> is;
};

inline bool Error::operator==(const Error&) const = default;

template <typename T = void> struct [[nodiscard]] Result : std::expected<T, Error> {
    using std::expected<T, Error>::expected;
};

inline std::unexpected<Error> fail(Error error)
{
    return std::unexpected(std::move(error));
}

inline std::unexpected<Error> fail(TextKey key, Values values = {}, int id = 0)
{
    return fail(Error{key, std::move(values), id});
}

// The value of a Result, or the way out of the function with its failure: const Row client = TRY(find(id));
// CO_TRY is the same for coroutines, and may wait inside: CO_TRY(co_await tab->ask(command)).
#define TRY_BY(way_out, ...)                                                                                           \
    ({                                                                                                                 \
        auto&& outcome_of_try = __VA_ARGS__;                                                                           \
        if (!outcome_of_try)                                                                                           \
            way_out std::unexpected(outcome_of_try.error());                                                           \
        *std::forward<decltype(outcome_of_try)>(outcome_of_try);                                                       \
    })
#define TRY(...) TRY_BY(return, __VA_ARGS__)
#define CO_TRY(...) TRY_BY(co_return, __VA_ARGS__)

// What stays as it is in every language: words of a server, the system or a library, and codes that the page knows.
inline Error verbatim(std::string words, int id = 0)
{
    return {.id = id, .words = std::move(words)};
}

} // namespace orvane_yorn
