#pragma once
#include "base/text.hpp"

// What sound packs, themes and plugins say of themselves, and what web services list. Strangers write it, and one
// thread lays out the texts of all windows: a name of half a million letters would stop them until their page is ended,
// each time that it is shown. So these texts are cut where they are read, also those of packages that are installed
// already.
namespace orvane_yorn::features {

inline std::string short_name(std::string_view text)
{
    return cut_chars(text, 60);
}

// A description, an author or a version.
inline std::string short_note(std::string_view text)
{
    return cut_chars(text, 400);
}

} // namespace orvane_yorn::features
