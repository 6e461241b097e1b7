/*
 * Checks what the user has written, adds redacted logs to a problem report and submits it to a web
 * form. Both senders validate first, build their fields and then share send_form, which also
 * handles failure. The preview and the report get their logs from the same function, which reads
 * and redacts on the app's pool. Input that the dialog can correct is mostly answered with a JSON
 * refusal, while text that is too long is returned as an error.
 */
#include "features/shell/commands.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/shell/logs.hpp"
#include "features/shell/redact.hpp"
#include "features/shell/web_form.hpp"
#include "features/windows/windows.hpp"
#include "platform/build.hpp"

// Problem reports and feature requests.
namespace orvane_yorn::features::shell {
namespace {

bool email_valid(std::string_view address)
{
    return Pattern(R"(^[^@\s]+@[^@\s]+\.[^@\s]+$)").matches(address);
}

// A start that ended at once says little, however new it is.
std::vector<LogFile> find_recent_logs(const fs::path& folder)
{
    std::vector<LogFile> files, short_ones;
    // Files keep the order of client_logs within each group, and short ones only fill places that
    // are left. Sizes of 300, 5000, 0 and 9000 bytes give those of 5000 and 9000; with 300 and
    // 5000 alone, both are taken, the longer first.
    for (const LogFile& file : client_logs(folder))
        if (file.size > 0)
            (file.size >= 2048 ? files : short_ones).push_back(file);
    files.insert(files.end(), short_ones.begin(), short_ones.end());
    files.resize(std::min<std::size_t>(files.size(), 2));
    return files;
}

std::string keep_log_tail(std::string text)
{
    constexpr std::size_t most = 10 << 20;
    constexpr std::string_view marker = "[log shortened: only the end of this session is included]\n";
    if (text.size() <= most)
        return text;
    // The search starts where the rest and the marker together fill the limit, and goes forward to
    // a line end, so the result never exceeds 10 MiB. If no line end follows, only the marker is
    // left.
    const std::size_t cut = text.find('\n', text.size() - (most - marker.size()));
    return text.replace(0, cut == text.npos ? cut : cut + 1, marker);
}

// The same for the preview and for the report itself.
Task<std::vector<Attachment>> logs_to_attach(App* app)
{
    // USERPROFILE is where Windows keeps the home folder, HOME is used elsewhere. Both paths are
    // worked out here and captured by value, so the job on the pool doesn't touch the app.
    const std::string home = environment(g_getenv("USERPROFILE") ? "USERPROFILE" : "HOME");
    return on(app->pool, [folder = logs_dir(app->store.folder()), home] {
        Redaction redaction(home);
        std::vector<Attachment> logs;
        for (const LogFile& file : find_recent_logs(folder)) {
            const std::string text = valid_utf8(store::bytes_of(folder / file.name));
            // Redaction comes before shortening: a cut could remove the stamped first line of an
            // entry, and the lines after it would no longer be dropped with it.
            logs.push_back({valid_utf8(file.name), keep_log_tail(redaction.redact_log_text(text))});
        }
        return logs;
    });
}

FormFields problem_fields(const std::string& email, const std::string& description, const std::vector<Attachment>& logs)
{
    std::vector<std::string> names;
    std::ranges::transform(logs, std::back_inserter(names), &Attachment::name);
    // The heading counts towards the 8000 characters. The sender allows a description of 7000,
    // which leaves 1000 for it.
    const std::string problem =
        fmt::format("Orvane Yorn problem report (sent by the user from the client menu).\nClient version: {}\n\n{}",
                    platform::app_version().text(), description);
    return {
        {"guest_name", "Orvane Yorn User"},
        {"guest_email", email},
        {"os_platform", "linux unknown - Desktop"},
        {"server_version", "n/a (client report)"},
        {"problem", cut_chars(problem, 8000)},
        {"steps_1", "Used Orvane Yorn normally."},
        {"steps_2", "Noticed the problem described in this report."},
        {"steps_3", "Sent this report from Extras > Problem melden in the client."},
        {"expected_behavior", "Orvane Yorn should work without problems during normal use."},
        {"actual_behavior", cut_chars(description, 4000)},
        {"happens_every_time", "sometimes"},
        {"error_message", ""},
        {"logs_text", ""},
        {"additional_info", "Sent from the Orvane Yorn problem dialog. Redacted logs: " + join(names, ", ")},
    };
}

FormFields feature_fields(const std::string& title, const std::string& description, const std::string& name,
                          const std::string& email)
{
    // The sender allows 7800 characters, so 200 are left for this last line before the cut would
    // reach it.
    const std::string signed_text =
        fmt::format("{}\n\n(sent from Orvane Yorn {})", description, platform::app_version().text());
    return {
        {"action", "submit"},   {"guest_name", cut_chars(name, 80)},
        {"guest_email", email}, {"category", "dvk2_client"},
        {"title", title},       {"description", cut_chars(signed_text, 8000)},
    };
}

json refusal(std::string_view code)
{
    // A refusal is a successful reply with "ok" false and a code for the page, unlike fail(),
    // which makes the command itself fail.
    return {{"error", code}, {"ok", false}};
}

// When that fails, the form opens in the browser: the user can still send it by hand.
Task<json> send_form(App* app, std::string path, FormFields fields, std::vector<Attachment> attachments)
{
    const Result<std::string> page = platform::service_url(app->setup.services, "forms", path);
    // Has to be noted now, since the attachments are moved away in the next statement.
    const bool with_logs = !attachments.empty();
    const Result<json> answer =
        page ? co_await submit(*page, std::move(fields), std::move(attachments)) : fail(page.error());
    // A form that answers keeps its own JSON, even if that says no; "network" stands for the cases
    // without an answer, including an address that could not be made.
    const json outcome =
        answer ? *answer : json{{"error", "network"}, {"message", app->texts.t(answer.error())}, {"ok", false}};
    // The browser form can't take over the attachments, so the folder is opened for the user to
    // pick them. Those files are the logs as they lie on disk, not the redacted text.
    if (!boolean(outcome, "ok") && with_logs)
        open_logs_folder(*app);
    if (!boolean(outcome, "ok") && page)
        windows::open_external_safe(*app, *page);
    co_return outcome;
}

// Ten megabytes in a text field hold up all windows for seconds: so the user reads them in pieces, the last one first.
std::size_t start_of_piece(const std::string& log, std::size_t end)
{
    constexpr std::size_t most = 100'000;
    if (end <= most)
        return 0;
    // The piece starts after the first line end within its range: with `end` at 250000 and a line
    // end at 150030 it starts at 150031. If the next line end is the piece's last character or
    // lies beyond it, the piece would be empty, so it starts in the middle of a line.
    const std::size_t line = log.find('\n', end - most) + 1;
    return line < end ? line : end - most;
}

Task<Reply> preview_report_logs(Ctx ctx, json payload)
{
    json files = json::array();
    for (const Attachment& log : co_await logs_to_attach(ctx.app)) {
        const bool goes_on = log.name == text(payload, "name");
        const std::size_t all = log.content.size();
        // Only the named file goes back in time; the others show their last piece. Handing back
        // "from" as "before" gives the piece just ahead of it. min() keeps an offset beyond the
        // end within the text, which is redacted anew for each call.
        const std::size_t end = goes_on ? std::min<std::size_t>(all, integer(payload, "before").value_or(all)) : all;
        const std::size_t from = start_of_piece(log.content, end);
        files.push_back({{"content", valid_utf8(log.content.substr(from, end - from))},
                         {"from", from},
                         {"name", log.name},
                         {"size", all}});
    }
    co_return json{{"files", std::move(files)}};
}

Task<Reply> send_problem_report(Ctx ctx, json payload)
{
    // The checks run from cheap to dear, so logs are read only once the text, the address and the
    // consent to attach them are there.
    const std::string description = trimmed(text(payload, "description")), email = trimmed(text(payload, "email"));
    if (description.empty())
        co_return refusal("description_required");
    if (count_chars(description) > 7000)
        co_return fail("error.descriptionTooLong");
    if (!email_valid(email))
        co_return refusal("email_invalid");
    if (!boolean(payload, "attachLogs"))
        co_return refusal("logs_required");
    std::vector<Attachment> logs = co_await logs_to_attach(ctx.app);
    if (logs.empty())
        co_return refusal("no_files");

    // Must be built before the logs are moved into send_form, as it lists their names.
    FormFields fields = problem_fields(email, description, logs);
    const json outcome = co_await send_form(ctx.app, "/bug-report", std::move(fields), std::move(logs));
    if (boolean(outcome, "ok")) {
        log::info("[problem-report] sent with {} log file(s)", outcome["files"].size());
        co_return json{{"files", outcome["files"]}, {"ok", true}};
    }
    log::warn("[problem-report] not sent: {}", text(outcome, "error"));
    co_return outcome;
}

Task<Reply> send_feature_request(Ctx ctx, json payload)
{
    auto field = [&](const char* key) { return trimmed(text(payload, key)); };
    const std::string title = field("title"), description = field("description"), email = field("email");
    if (title.empty() || description.empty())
        co_return refusal("description_required");
    if (count_chars(title) > 160 || count_chars(description) > 7800)
        co_return fail("error.textTooLong");
    // Here the address is optional, but one that is given must have the right shape.
    if (!email.empty() && !email_valid(email))
        co_return refusal("email_invalid");

    const json outcome =
        co_await send_form(ctx.app, "/feature-requests", feature_fields(title, description, field("name"), email), {});
    if (boolean(outcome, "ok")) {
        log::info("[feature-request] sent");
        co_return ok();
    }
    log::warn("[feature-request] not sent: {}", text(outcome, "error"));
    co_return outcome;
}

} // namespace

void open_logs_folder(App& app)
{
    const fs::path folder = logs_dir(app.store.folder());
    // Makes the folder if there was none yet, so that there is something to open; an existing one
    // is no error.
    g_mkdir_with_parents(folder.c_str(), 0777);
    windows::open_folder(app, folder);
}

const Commands report_commands = {
    {"app:preview-problem-report-logs", preview_report_logs},
    {"app:send-problem-report", send_problem_report},
    {"app:send-feature-request", send_feature_request},
};

} // namespace orvane_yorn::features::shell
