// Stands in for a screen reader: asks everything on the accessibility bus for its words and lines. Prints a JSON array.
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
        // The web view ends when somebody asks for the line of a link that is shorter than the text before it.
        if (atspi_accessible_get_role(thing, nullptr) != ATSPI_ROLE_LINK)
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

} // namespace

int main()
{
    atspi_init();
    json answers = json::array();
    ask(atspi_get_desktop(0), answers);
    std::puts(answers.dump(-1, ' ', false, json::error_handler_t::replace).c_str());
}
