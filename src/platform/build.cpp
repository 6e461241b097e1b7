/*
 * Reads the build record, a JSON asset, and derives from it the program's version, its User-Agent
 * header and the addresses of its web services. A caller's replacements go before the built-in
 * addresses, and service_url turns an address that is still empty into an error.
 */
#include "platform/build.hpp"

#include "base/assets.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "base/url.hpp"

#include <fmt/format.h>

namespace orvane_yorn::platform {
namespace {

std::string built_in_address(const std::string& name)
{
    const std::string address =
        name == "updates" ? text(build_record(), "updateApiBase") : text(member(build_record(), "services"), name);
    // The top-level domain .invalid is reserved and never resolves, so such an address counts as
    // none.
    return Url::parse(address).value_or(Url{}).host.value_or("").ends_with(".invalid") ? "" : address;
}

} // namespace

const json& build_record()
{
    // Parsed once, at the first call. A missing or unreadable asset gives a null record, not a
    // failure.
    static const json record = parse_json(asset("/resources/build.json").value_or("")).value_or(json());
    return record;
}

std::string Version::text() const
{
    return fmt::to_string(fmt::join(numbers, "."));
}

Version version_of(const json& record)
{
    auto part = [&](const char* name) {
        const json& value = member(record, name);
        // Negative numbers, fractions and strings count as absent. An absent number becomes 0, so
        // a record with only major 3 reads "3.0.0", while an absent timestamp stays empty.
        return value.is_number_unsigned() ? std::optional(value.get<std::uint64_t>()) : std::nullopt;
    };
    return {{part("major").value_or(0), part("minor").value_or(0), part("patch").value_or(0)}, part("timestamp")};
}

Version app_version()
{
    return version_of(member(build_record(), "clientVersion"));
}

std::pair<std::string, std::string> user_agent()
{
    return {"User-Agent", "Orvane-Yorn/" + app_version().text()};
}

std::string service_address(const Services& replaced, const std::string& name)
{
    // The exact name goes before "*", which stands for every other service. An empty replacement
    // still wins over the built-in address.
    const auto found = replaced.contains(name) ? replaced.find(name) : replaced.find("*");
    std::string address = trimmed(found != replaced.end() ? found->second : built_in_address(name));
    // Drops all slashes at the end: "host/api//" becomes "host/api". For an empty text npos + 1 is
    // 0, so erasing stays in range.
    return address.erase(address.find_last_not_of('/') + 1);
}

Result<std::string> service_url(const Services& replaced, const std::string& name, std::string_view path)
{
    std::string address = service_address(replaced, name);
    if (address.empty())
        return fail("error.serviceMissing");
    // The path is added as it is, so it has to bring its own leading slash.
    return address.append(path);
}

} // namespace orvane_yorn::platform
