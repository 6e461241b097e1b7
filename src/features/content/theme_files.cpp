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

// By its first bytes, which are no picture's: a name could send a picture past its reader.
const char* font_type(std::string_view bytes)
{
    const std::pair<std::string_view, const char*> kinds[] = {{"wOFF", "font/woff"},
                                                              {"wOF2", "font/woff2"},
                                                              {"OTTO", "font/otf"},
                                                              {"true", "font/ttf"},
                                                              {std::string_view("\0\1\0\0", 4), "font/ttf"}};
    const auto* kind = std::ranges::find(kinds, bytes.substr(0, 4), &std::pair<std::string_view, const char*>::first);
    return kind == std::end(kinds) ? nullptr : kind->second;
}

std::string file_of(const Themes& themes, const std::string& id, std::string_view address)
{
    const auto folder = themes.folder_of(id);
    const auto file = folder ? platform::file_within(*folder, url_decode(address)) : std::nullopt;
    return file ? store::bytes_of(*file, largest_file) : "";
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
        return is_inside ? data_in(address) : file_of(themes, id, address);
    });
    const std::string shown = cut_chars(address, 100);
    if (bytes.empty()) {
        log::warn("[themes] {} has no file \"{}\"", id, shown);
        co_return not_found();
    }
    if (const char* type = font_type(bytes))
        co_return found(type, std::move(bytes), "no-cache");
    desktop::SchemeResponse picture = co_await found_picture(app, pictures::theme, std::move(bytes), "no-cache");
    if (picture.status != 200)
        log::warn("[themes] {} of {} is no picture that can be shown", shown, id);
    co_return picture;
}

} // namespace orvane_yorn::features::content
