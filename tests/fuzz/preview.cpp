/*
 * Reads any text as a linked page and requires a preview with valid, limited texts.
 */
#include "base/text.hpp"
#include "features/content/link_preview.hpp"
#include "target.hpp"

namespace orvane_yorn {

// A page of any site that somebody has linked.
void fuzz::try_input(std::string_view bytes)
{
    const Url page = *Url::parse("https://www.example.org/a/b");
    const features::content::LinkPreview preview = features::content::read_preview(valid_utf8(bytes), page);
    // The limits count characters, not bytes.
    for (const auto& [text, most] :
         {std::pair(preview.title, 160), {preview.description, 300}, {preview.site_name, 80}})
        require(valid_utf8(text) == text && count_chars(text) <= std::size_t(most));
    // A relative image address must have been resolved against the page or dropped.
    require(preview.image.empty() || preview.image.starts_with("http"));
}

} // namespace orvane_yorn
