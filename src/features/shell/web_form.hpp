#pragma once
#include "base/json.hpp"
#include "base/result.hpp"
#include "base/url.hpp"
#include "runtime/task.hpp"

// Fills in a form of the maker's web site, as a browser would.
namespace orvane_yorn::features::shell {

struct Attachment {
    std::string name;
    std::string content;
};

// {"ok": true, "files", "message"}, or {"ok": false, "error"} with "network", "csrf_failed", "server" or "unknown".
Task<json> submit(std::string page, FormFields fields, std::vector<Attachment> attachments);
// The outcome of a form that never reached the site.
json network_error(const Error& error);

} // namespace orvane_yorn::features::shell
