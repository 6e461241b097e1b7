#pragma once
#include "base/either.hpp"
#include "base/json.hpp"

#include <cmath>

// How the records read what a server wrote: white space before a number and anything after it don't matter.
namespace orvane_yorn::features::info::model {

inline const std::string unknown = "Unbekannt";

// Always finite, unless `otherwise` isn't.
double parse_float(std::string_view text, double otherwise = 0);

double float_of(const Row& row, std::string_view property, double otherwise = 0);
// A number, or "unlimited".
json quota_of(const Row& row, std::string_view property);

const std::string& or_unknown(const std::string& text [[clang::lifetimebound]]);
// The way back: a value from the page as a property's text.
std::string value_text(const json& value);
std::string flag01(bool on);

} // namespace orvane_yorn::features::info::model
