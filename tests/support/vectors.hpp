#pragma once
#include "base/json.hpp"
#include "base/text.hpp"
#include "support/files.hpp"

// Known answers of the wire protocol, made by other means: tests/vectors/NAME.json.
namespace orvane_yorn::tests {

inline json known_answers(const std::string& name)
{
    return parse_json(contents(source_folder() / "tests/vectors" / (name + ".json"))).value();
}

inline std::string unhex(const json& digits)
{
    return from_hex(digits.get<std::string>()).value();
}

inline std::string unbase64(const json& text)
{
    return from_base64(text.get<std::string>()).value();
}

} // namespace orvane_yorn::tests
