#include "features/content/catalog.hpp"

#include "base/number.hpp"
#include "base/pattern.hpp"
#include "base/payload.hpp"
#include "base/sort.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/content/documents.hpp"
#include "features/short_texts.hpp"
#include "protocol/hash.hpp"

namespace orvane_yorn::features::content {
namespace {

constexpr char picture_scheme[] = "dvk-catalog-img";

// What media types and addresses call them, in the order in which they are looked for, and their extensions.
constexpr std::pair<std::string_view, const char*> picture_kinds[] = {
    {"jpeg", ".jpg"}, {"jpg", ".jpg"}, {"webp", ".webp"}, {"gif", ".gif"}, {"svg", ".svg"}, {"png", ".png"}};

const std::map<std::string, std::string, std::less<>> media_types = {
    {".png", "image/png"}, {".jpg", "image/jpeg"},    {".jpeg", "image/jpeg"},       {".webp", "image/webp"},
    {".gif", "image/gif"}, {".svg", "image/svg+xml"}, {".wav", "audio/wav"},         {".mp3", "audio/mpeg"},
    {".ogg", "audio/ogg"}, {".css", "text/css"},      {".json", "application/json"},
};

std::string id_of(const json& entry)
{
    const json& id = member(entry, "id");
    if (id.is_number())
        return to_text(id);
    if (const std::string named = text(entry, "id"); !trim(named).empty())
        return named;
    static const Pattern in_query(R"((?i)[?&]id=([0-9]+))");
    const std::string url = text(entry, "download_url");
    const Pattern::Groups found = in_query.find(url);
    return found.empty() ? address_hash(url).substr(0, 12) : std::string(found[1]);
}

std::string type_of(const json& entry)
{
    const std::string type = lower(trim(text(entry, "type")));
    for (const char* known : {"theme", "plugin"})
        if (type == known || type == std::string(known) + "s")
            return known;
    return "soundpack";
}

std::optional<CatalogItem> read_item(const json& entry)
{
    CatalogItem item{.name = short_name(trim(text(entry, "name"))),
                     .download_url = trimmed(text(entry, "download_url"))};
    if (item.name.empty() || item.download_url.empty())
        return {};
    item.id = id_of(entry);
    item.type = type_of(entry);
    item.image_url = trimmed(text(entry, "image_url"));
    const auto size = number(entry, "size_bytes").or_else([&] { return number(entry, "size"); });
    item.size = std::max<std::int64_t>(saturate(size.value_or(0)), 0);
    return item;
}

bool is_picture_address(std::string_view url)
{
    // Some web views show their own schemes as hosts.
    const std::string lowered = ascii_lower(trim(url)), scheme = picture_scheme;
    return lowered.starts_with(scheme + ":") || lowered.starts_with("http://" + scheme + ".localhost")
        || lowered.starts_with("https://" + scheme + ".localhost");
}

} // namespace

json to_json(const CatalogItem& item)
{
    json object = {{"catalogId", item.id},
                   {"type", item.type},
                   {"name", item.name},
                   {"downloadUrl", item.download_url},
                   {"sizeBytes", item.size}};
    add_known(object, {{"imageUrl", item.image_url}});
    return object;
}

Result<std::vector<CatalogItem>> parse_catalog(std::string_view body, int status)
{
    const std::string text_body = valid_utf8(body);
    const std::optional<json> reply = parse_json(trim(text_body).empty() ? "{}" : trim(text_body));
    if (!reply)
        return fail("error.serviceAnswerInvalid", {{"service", Error{"error.serviceCatalog"}}, {"status", status}});
    if (status < 200 || status > 299 || !boolean(*reply, "ok", true)) {
        for (const char* name : {"error", "message"})
            if (std::string reason = text(*reply, name); !reason.empty())
                return fail(verbatim(reason));
        return fail("error.serviceFailed", {{"service", Error{"error.serviceCatalog"}}, {"status", status}});
    }
    std::vector<CatalogItem> items;
    if (const json& entries = member(*reply, "items"); entries.is_array())
        for (const json& entry : entries)
            if (auto item = read_item(entry))
                items.push_back(std::move(*item));
    sort_by(items, [](const CatalogItem& item) { return name_order(item.name); });
    return items;
}

std::string picture_address(std::string_view hash)
{
    return fmt::format("{}://localhost/cache/{}", picture_scheme, hash);
}

std::optional<std::string> picture_hash(std::string_view path)
{
    path = path.substr(0, path.find_first_of("?#"));
    std::string hash;
    for (std::string_view piece : split(path, '/'))
        if (!piece.empty())
            hash = ascii_lower(piece);
    const bool is_hash = hash.size() == 40 && hash.find_first_not_of("0123456789abcdef") == hash.npos;
    return is_hash ? std::optional(hash) : std::nullopt;
}

std::optional<std::string> cacheable(std::string_view url)
{
    std::optional<Url> parsed = Url::parse(trim(url));
    if (!parsed || is_picture_address(url) || (parsed->scheme != "http" && parsed->scheme != "https"))
        return {};
    parsed->fragment.reset();
    return parsed->text();
}

std::string address_hash(const std::string& url)
{
    return to_hex(protocol::sha1(url));
}

std::string image_extension(std::string_view media_type, std::string_view url)
{
    const std::string type = ascii_lower(media_type), address = ascii_lower(url.substr(0, url.find('?')));
    for (const auto& [name, extension] : picture_kinds)
        if (type.contains(name))
            return extension;
    for (const auto& [name, extension] : picture_kinds)
        if (address.ends_with(fmt::format(".{}", name)))
            return extension;
    return ".png";
}

std::string pack_image_extension(std::string_view media_type, std::string_view url)
{
    const std::string extension = image_extension(media_type, url);
    return extension == ".svg" ? ".png" : extension;
}

std::string media_type_of(std::string_view extension)
{
    const auto known = media_types.find(ascii_lower(extension));
    return known == media_types.end() ? "application/octet-stream" : known->second;
}

} // namespace orvane_yorn::features::content
