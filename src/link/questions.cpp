#include "link/questions.hpp"

#include "link/refusals.hpp"

#include <algorithm>
#include <set>

namespace orvane_yorn::link {
namespace {

// A server that sends rows without ever closing its answer must not fill the memory.
constexpr std::size_t most_held_bytes = 128 << 20;

// When a question was asked that nobody waits for any more: no line comes after it.
constexpr std::uint64_t given_up = UINT64_MAX;
constexpr std::size_t most_questions = 1000;

// What a question may be about. Servers often repeat it in the answer.
constexpr std::string_view subjects[] = {"cid",         "clid",        "cldbid", "sgid",    "cgid",
                                         "clientftfid", "playlist_id", "cluid",  "tcldbid", "msgid"};

Parameters subjects_of(const Command& command)
{
    Parameters pairs = command.about;
    // A command with several rows is answered by rows about each.
    if (std::ranges::count(command.parameters, "|", &Parameters::value_type::first) == 0)
        for (const auto& pair : command.parameters)
            if (std::ranges::count(subjects, pair.first) > 0 && pair.second != "0")
                pairs.push_back(pair);
    return pairs;
}

// Whether the row is about somebody else.
bool contradicts(const Row& row, const Parameters& subjects)
{
    return std::ranges::any_of(subjects, [&](const Parameter& subject) {
        return row.contains(subject.first) && arg(row, subject.first) != subject.second;
    });
}

// What the row is about, if it says so.
std::optional<Row::value_type> name_of(const Row& row, const std::vector<std::string>& identity)
{
    for (const std::string& property : identity)
        if (const auto found = row.find(property); found != row.end())
            return *found;
    return {};
}

bool is_gathered(const Command& command, const codec::Line& line)
{
    return std::ranges::count(command.gather, line.front().name) > 0;
}

std::string return_code_of(const codec::Line& line)
{
    for (const codec::ParsedCommand& item : line)
        if (const std::string& code = arg(item.row, "return_code"); !code.empty())
            return code;
    return "";
}

} // namespace

std::string Questions::ask(const Command& command, Loop::Time patience, Answered answered)
{
    const std::string code = fmt::format("yorn-{}", ++count);
    // A server that never answers must not fill the memory either.
    if (pending.size() >= most_questions)
        std::erase_if(pending, [](const auto& entry) { return entry.second.asked_at == given_up; });
    pending[code] = {command, subjects_of(command), code, lines_taken, std::move(answered), {}};
    wait_for_answer(code, patience, patience, Loop::here().now() + 3 * patience);
    return build_command(command, code);
}

// In a gap of the network a command is sent again and again. It would be carried out after its failure had been told,
// so the server's time to answer begins when it is within reach.
void Questions::wait_for_answer(const std::string& code, Loop::Time patience, Loop::Time pause, Loop::Time latest)
{
    pending.at(code).deadline = Loop::here().after(pause, [this, code, patience, latest] {
        if (const Loop::Time had = steady_for(); had < patience && Loop::here().now() < latest)
            return wait_for_answer(code, patience, patience - had, latest);
        Pending& late = pending.at(code);
        take_lines_of(late, Claim::Possible);
        late.asked_at = given_up;
        // Whoever hears it may ask the next question at once.
        std::exchange(late.give, {})(fail("error.commandTimeout", {{"command", std::string(late.command.name)}}));
    });
}

bool Questions::awaits(std::string_view command_name) const
{
    return std::ranges::any_of(pending, [&](const auto& entry) {
        return entry.second.command.name == command_name && entry.second.asked_at != given_up;
    });
}

bool Questions::ends_own_question(const codec::ParsedCommand& line) const
{
    const auto found = line.name == "error" ? pending.find(arg(line.row, "return_code")) : pending.end();
    return found != pending.end() && found->second.command.is_by_itself;
}

void Questions::take(const codec::Line& line)
{
    if (line.empty() || pending.empty())
        return;
    if (line.front().name == "error")
        return complete(line.front().row);
    Held taken{line, return_code_of(line), ++lines_taken, 0};
    if (best_claim(taken) == Claim::None)
        return;
    taken.bytes = bytes_of(line);
    held_bytes += taken.bytes;
    held.push_back(std::move(taken));
    if (held_bytes > most_held_bytes)
        fail_all({"error.serverAnswerTooLarge"});
}

Questions::Claim Questions::claim(const Pending& question, const Held& line)
{
    if (!line.code.empty())
        return line.code == question.code ? Claim::Certain : Claim::None;
    if (line.number <= question.asked_at
        || (!line.rows.front().is_reply() && !is_gathered(question.command, line.rows)))
        return Claim::None;
    Claim best = Claim::Possible;
    for (const Parameter& subject : question.subjects) {
        auto names_it = [&](const codec::ParsedCommand& item) { return item.row.contains(subject.first); };
        auto agrees = [&](const codec::ParsedCommand& item) { return arg(item.row, subject.first) == subject.second; };
        if (std::ranges::any_of(line.rows, agrees))
            best = Claim::Certain;
        else if (std::ranges::any_of(line.rows, names_it))
            return Claim::None;
    }
    return best;
}

Questions::Claim Questions::best_claim(const Held& line) const
{
    Claim best = Claim::None;
    for (const auto& [code, question] : pending)
        best = std::max(best, claim(question, line));
    return best;
}

void Questions::complete(const Row& error_line)
{
    auto found = pending.extract(arg(error_line, "return_code"));
    if (!found)
        return;
    Pending& question = found.mapped();
    // Rows that come late look like those of the next question of that kind, which may be about somebody else.
    if (question.asked_at == given_up) {
        question.asked_at = 0;
        take_lines_of(question, Claim::Possible);
        return;
    }
    // Servers answer in order, so a line that may be anybody's belongs to the question whose "error" line comes next.
    std::vector<codec::Line> lines = take_lines_of(question, Claim::Certain);
    // Some servers send the same list in both forms.
    if (std::ranges::any_of(lines, [&](const codec::Line& line) { return is_gathered(question.command, line); }))
        std::erase_if(lines, [](const codec::Line& line) { return line.front().is_reply(); });
    Rows rows;
    std::set<Row::value_type> told;
    for (codec::Line& line : lines)
        for (codec::ParsedCommand& item : line) {
            item.row.erase("return_code");
            const auto name = name_of(item.row, question.command.identity);
            if (!contradicts(item.row, question.subjects) && (!name || told.insert(*name).second))
                rows.push_back(std::move(item.row));
        }

    const auto is_harmless = question.command.is_harmless;
    if (arg(error_line, "id") == "0" || (is_harmless && is_harmless(server_error(error_line))))
        question.give(std::move(rows));
    else
        question.give(fail(server_error(error_line)));
}

// Of the others, those stay to which a pending question has such a claim.
std::vector<codec::Line> Questions::take_lines_of(const Pending& question, Claim others_need)
{
    std::vector<codec::Line> lines;
    std::vector<Held> before = std::exchange(held, {});
    held_bytes = 0;
    for (Held& line : before) {
        if (claim(question, line) != Claim::None) {
            lines.push_back(std::move(line.rows));
        } else if (best_claim(line) >= others_need) {
            held_bytes += line.bytes;
            held.push_back(std::move(line));
        }
    }
    return lines;
}

void Questions::fail_all(const Error& error)
{
    held.clear();
    held_bytes = 0;
    for (auto& [code, question] : std::exchange(pending, {}))
        if (question.asked_at != given_up)
            question.give(fail(error));
}

} // namespace orvane_yorn::link
