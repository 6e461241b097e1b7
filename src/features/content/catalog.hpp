#pragma once
#include "base/json.hpp"
#include "base/result.hpp"

#include <cstdint>
#include <vector>

// The list of sound packs, themes and plugins that the catalog service offers, and the rules for its pictures.
namespace orvane_yorn::features::content {

struct CatalogItem {
    std::string id;
    std::string type; // "soundpack", "theme" or "plugin"
    std::string name;
    std::string download_url;
    std::string image_url; // "" when it has none
    std::int64_t size = 0;
};
json to_json(const CatalogItem& item);

// The service's answer, sorted by name. Entries without a name or an address are left out.
Result<std::vector<CatalogItem>> parse_catalog(std::string_view body, int status);

// "dvk-catalog-img://localhost/cache/HASH", under which a page gets a picture of the catalog.
std::string picture_address(std::string_view hash);
// The hash in such an address or its path, in lower case.
std::optional<std::string> picture_hash(std::string_view path);

// An http address as it is hashed, without its fragment; nothing for all others.
std::optional<std::string> cacheable(std::string_view url);
std::string address_hash(const std::string& url);

// With their dot: ".png" when neither media type nor address tell.
std::string image_extension(std::string_view media_type, std::string_view url);
// The same for a picture in a pack's folder, which is never an SVG.
std::string pack_image_extension(std::string_view media_type, std::string_view url);
std::string media_type_of(std::string_view extension);

} // namespace orvane_yorn::features::content
