#include "desktop/batch.hpp"

#include <algorithm>

namespace orvane_yorn::desktop {
namespace {

// Smaller ones are not worth a slot.
constexpr std::size_t large_message = 16'000;
constexpr std::size_t full_batch = 200'000;

} // namespace

Letter::Letter(PageMessage given)
    : message(std::move(given))
{
    if (!message.series.empty() && message.text.size() >= large_message)
        outline = std::make_shared<JsonOutline>(std::move(message.text));
}

Letters take_batch(Letters& waiting)
{
    auto end = waiting.begin();
    for (std::size_t bytes = 0; end != waiting.end() && bytes < full_batch; ++end)
        bytes += (*end)->outline ? (*end)->outline->text().size() : (*end)->message.text.size();
    Letters batch(waiting.begin(), end);
    waiting.erase(waiting.begin(), end);
    return batch;
}

std::string BatchWriter::write(const Letters& letters)
{
    std::string batch = "[";
    for (const auto& letter : letters) {
        batch.append(batch.size() > 1 ? ",[" : "[").append(std::to_string(int(letter->message.kind))).append(",");
        append_quoted(batch, letter->message.subject);
        batch += ',';
        if (letter->outline)
            write_change(batch, *letter);
        else if (const int id = letter->message.error_id)
            batch.append("[").append(letter->message.text).append(",").append(std::to_string(id)).append("]");
        else
            batch += letter->message.text;
        batch += ']';
    }
    return std::move(batch) + "]";
}

void BatchWriter::write_change(std::string& batch, const Letter& letter)
{
    auto slot = std::ranges::find(slots, letter.message.series, &Slot::series);
    if (slot != slots.end()) {
        batch += json_patch(*slot->value, *letter.outline);
    } else {
        slot = std::ranges::min_element(slots, {}, &Slot::used);
        batch.append("[").append(letter.outline->text()).append("]");
    }
    *slot = {letter.message.series, letter.outline, ++uses};
    batch.append(",").append(std::to_string(slot - slots.begin()));
}

} // namespace orvane_yorn::desktop
