#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvane_yorn {

// An address as a web view reads it. Other parsers see another host in "http://a\@127.0.0.1/".
struct Url {
    std::string scheme;
    std::string credentials; // "user" or "user:password"
    std::optional<std::string> host; // normalised; IPv6 in square brackets
    std::optional<std::uint16_t> port; // none for the scheme's default
    std::string path;
    std::optional<std::string> query;
    std::optional<std::string> fragment;

    static std::optional<Url> parse(std::string_view text);
    // Where a link or a redirect found at this address leads.
    std::optional<Url> resolve(std::string_view reference) const;

    // "scheme://host:port"
    std::string origin() const;
    std::string text() const;
};

// What "data:image/png;base64,…" holds; "" for any other address.
std::string data_in(std::string_view address);

// As the page's encodeURIComponent.
std::string url_encode(std::string_view text);
// Undoes "%XX" only: "+" stays. The result is bytes, perhaps not UTF-8.
std::string url_decode(std::string_view text);

// Queries and forms, as the page's URLSearchParams.
using FormFields = std::vector<std::pair<std::string, std::string>>;
std::string form_encode(const FormFields& fields);
FormFields form_decode(std::string_view query);

} // namespace orvane_yorn
