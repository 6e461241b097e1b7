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

// {"ok": true, "files", "message"}, or {"ok": false, "error"} with "csrf_failed", "server" or "unknown". It fails when
// the site can't be reached.
Task<Result<json>> submit(std::string page, FormFields fields, std::vector<Attachment> attachments);

} // namespace orvane_yorn::features::shell
