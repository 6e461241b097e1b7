#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// Regular expressions that know Unicode and look around. Texts must be valid UTF-8.
namespace orvane_yorn {

class Pattern {
public:
    // The whole match, then its groups; one that took no part is empty.
    using Groups = std::vector<std::string_view>;
    using Rule = std::function<std::string(const Groups&)>;

    // Throws when it doesn't compile.
    explicit Pattern(const std::string& expression);

    // Empty when there is no match, or when the engine gives up.
    Groups find(std::string_view text) const;
    bool matches(std::string_view text) const { return !find(text).empty(); }
    // False when the engine gives up; the text is unchanged then.
    [[nodiscard]] bool replace_all(std::string& text, const Rule& rule) const;

    // An expression that matches just this text.
    static std::string escape(std::string_view text);

private:
    std::optional<Groups> search(std::string_view text, std::size_t from) const;

    std::shared_ptr<void> code;
};

} // namespace orvane_yorn
