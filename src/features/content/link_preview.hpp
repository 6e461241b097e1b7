#pragma once
#include "base/json.hpp"
#include "base/url.hpp"

// What a chat shows of a linked page.
namespace orvane_yorn::features::content {

struct LinkPreview {
    std::string title, description, site_name;
    std::string image; // an address, not yet checked; "" when there is none
};

// From the head of the page at that address.
LinkPreview read_preview(std::string_view html, const Url& page);

// White space becomes single blanks, and what is longer ends in "…".
std::string clip(std::string_view text, std::size_t most_chars);

} // namespace orvane_yorn::features::content
