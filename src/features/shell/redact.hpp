#pragma once
#include "base/pattern.hpp"

#include <map>

// Takes out of a log what tells who the user is and where they go.
namespace orvane_yorn::features::shell {

// One for each report: a host gets the same token in all its files.
class Redaction {
public:
    explicit Redaction(std::string_view home_folder);

    // The text must be valid UTF-8.
    std::string redact_log_text(std::string_view text);

private:
    bool redact_line(std::string& line);
    bool redact_inputs(std::string& line);
    bool redact_hosts(std::string& line);
    bool redact_ips(std::string& line);
    std::string server_token(std::string_view host);
    std::string host_token(std::string_view raw);

    std::optional<Pattern> home;
    std::map<std::string, std::string> ips, servers;
};

} // namespace orvane_yorn::features::shell
