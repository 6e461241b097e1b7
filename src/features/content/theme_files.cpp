#include "base/log.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/content/commands.hpp"
#include "features/pictures.hpp"
#include "platform/paths.hpp"

// What a theme's rules show. The page sends all their addresses here, as "yorn-theme://localhost/ID/ADDRESS": so
// nothing is ever loaded from elsewhere, and no picture comes to the page as its author made it.
namespace orvane_yorn::features::content {
namespace {

constexpr std::size_t largest_file = 32 << 20;
constexpr pictures::Place place{"theme", 25'000'000, largest_file, 9'000'000};

const std::map<std::string_view, const char*> font_types = {
    {"ttf", "font/ttf"}, {"otf", "font/otf"}, {"woff", "font/woff"}, {"woff2", "font/woff2"}};

// "data:font/woff2;base64,…" says so too.
const char* font_type(std::string_view address)
{
    if (address.starts_with("data:"))
        address = address.substr(0, address.find_first_of(";,"));
    const auto type = font_types.find(ascii_lower(address.substr(address.find_last_of("./-") + 1)));
    return type == font_types.end() ? nullptr : type->second;
}

// The web view runs no scripts in one, and loads nothing for it.
bool is_drawing(std::string_view bytes)
{
    return trim(bytes.substr(0, 1000)).starts_with('<') && bytes.substr(0, 1000).contains("<svg");
}

std::string in_data_url(std::string_view address)
{
    const std::size_t comma = std::min(address.find(','), address.size() - 1);
    const std::string payload = url_decode(address.substr(comma + 1));
    return address.substr(0, comma).ends_with(";base64") ? from_base64(trim(payload)).value_or("") : payload;
}

std::string file_of(const Themes& themes, const std::string& id, std::string_view address)
{
    const auto folder = themes.folder_of(id);
    const auto file = folder ? platform::file_within(*folder, url_decode(address)) : std::nullopt;
    return file ? store::read_file(*file, largest_file).value_or(std::nullopt).value_or("") : "";
}

} // namespace

Task<desktop::SchemeResponse> serve_theme_file(App* app, desktop::SchemeRequest request)
{
    const Url asked = Url::parse(request.address).value_or(Url{});
    const std::string_view path = std::string_view(asked.path).substr(std::min<std::size_t>(1, asked.path.size()));
    const std::size_t end = std::min(path.find('/'), path.size());
    const std::string id = url_decode(path.substr(0, end));
    std::string address(path.substr(std::min(end + 1, path.size())));
    const bool is_inside = address.starts_with("data:");
    if (is_inside && asked.query)
        address += "?" + *asked.query;
    std::string bytes = co_await on(app->pool, [themes = Themes{app->store.folder()}, id, address, is_inside] {
        return is_inside ? in_data_url(address) : file_of(themes, id, address);
    });
    const std::string shown = cut_chars(address, 100);
    if (bytes.empty()) {
        log::warn("[themes] {} has no file \"{}\"", id, shown);
        co_return not_found();
    }
    if (const char* type = font_type(address))
        co_return found(type, std::move(bytes), "no-cache");
    if (is_drawing(bytes))
        co_return found("image/svg+xml", std::move(bytes), "no-cache");
    pictures::Picture picture = co_await pictures::prepare(app, place, std::move(bytes));
    if (picture.type.empty()) {
        log::warn("[themes] {} of {} is no picture that can be shown", shown, id);
        co_return not_found();
    }
    co_return found(std::string(picture.type), std::move(picture.bytes), "no-cache");
}

} // namespace orvane_yorn::features::content
