// Stands in for a screen reader: asks everything on the accessibility bus for its words and lines. Prints a JSON array.
//   yorn-reader press ROLE NAME   does what a press on the first thing of that role does whose name begins so
#include "base/json.hpp"

#include <atspi/atspi.h>
#include <cstdio>

using orvane_yorn::json;

namespace {

std::string taken(char* text)
{
    std::string copy = text ? text : "";
    g_free(text);
    return copy;
}

json pieces(AtspiText* text, int length, AtspiTextBoundaryType boundary)
{
    json found = json::array();
    for (int at = 0; at < length;) {
        AtspiTextRange* piece = atspi_text_get_text_at_offset(text, at, boundary, nullptr);
        if (!piece)
            break;
        found.push_back(piece->content);
        at = std::max(at + 1, piece->end_offset);
        g_boxed_free(ATSPI_TYPE_TEXT_RANGE, piece);
    }
    return found;
}

// The web view ends when somebody asks for the line of a link that is shorter than the text before it, or for those of
// a tree or a cell that is drawn anew at that moment. Orca 43 doesn't, whether it follows the focus, reads a line or
// all.
bool is_read_by_line(AtspiRole role)
{
    return role == ATSPI_ROLE_STATIC || role == ATSPI_ROLE_PARAGRAPH || role == ATSPI_ROLE_HEADING
        || role == ATSPI_ROLE_ENTRY;
}

void ask(AtspiAccessible* thing, json& answers)
{
    json answer = {{"role", taken(atspi_accessible_get_role_name(thing, nullptr))},
                   {"name", taken(atspi_accessible_get_name(thing, nullptr))},
                   {"description", taken(atspi_accessible_get_description(thing, nullptr))}};
    AtspiStateSet* states = atspi_accessible_get_state_set(thing);
    answer["focused"] = atspi_state_set_contains(states, ATSPI_STATE_FOCUSED) != 0;
    g_object_unref(states);
    if (AtspiText* text = atspi_accessible_get_text_iface(thing)) {
        const int length = atspi_text_get_character_count(text, nullptr);
        answer["text"] = taken(atspi_text_get_text(text, 0, length, nullptr));
        answer["words"] = pieces(text, length, ATSPI_TEXT_BOUNDARY_WORD_START);
        if (is_read_by_line(atspi_accessible_get_role(thing, nullptr)))
            answer["lines"] = pieces(text, length, ATSPI_TEXT_BOUNDARY_LINE_START);
        g_object_unref(text);
    }
    answers.push_back(std::move(answer));
    const int count = atspi_accessible_get_child_count(thing, nullptr);
    for (int at = 0; at < count; ++at) {
        if (AtspiAccessible* child = atspi_accessible_get_child_at_index(thing, at, nullptr)) {
            ask(child, answers);
            g_object_unref(child);
        }
    }
}

bool press(AtspiAccessible* thing, const std::string& role, const std::string& name)
{
    if (taken(atspi_accessible_get_role_name(thing, nullptr)) == role
        && taken(atspi_accessible_get_name(thing, nullptr)).starts_with(name)) {
        AtspiAction* action = atspi_accessible_get_action_iface(thing);
        return action && atspi_action_do_action(action, 0, nullptr);
    }
    const int count = atspi_accessible_get_child_count(thing, nullptr);
    for (int at = 0; at < count; ++at) {
        AtspiAccessible* child = atspi_accessible_get_child_at_index(thing, at, nullptr);
        const bool is_done = child && press(child, role, name);
        g_clear_object(&child);
        if (is_done)
            return true;
    }
    return false;
}

} // namespace

int main(int count, char** words)
{
    atspi_init();
    if (count == 4)
        return press(atspi_get_desktop(0), words[2], words[3]) ? 0 : 1;
    json answers = json::array();
    ask(atspi_get_desktop(0), answers);
    std::puts(answers.dump(-1, ' ', false, json::error_handler_t::replace).c_str());
}
