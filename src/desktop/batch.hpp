#pragma once
#include "base/json_patch.hpp"
#include "runtime/outbox.hpp"

// What a page gets at once, as text. Its reader is resources/shell/shell.js.
namespace orvane_yorn::desktop {

// A message on its way, shared by all windows.
struct Letter {
    explicit Letter(PageMessage message);

    PageMessage message;
    // Of a large message in a series; the text has then moved here.
    std::shared_ptr<const JsonOutline> outline;
};

using Letters = std::vector<std::shared_ptr<const Letter>>;

// Takes from the front as many as a page can read between two frames, and one at least.
Letters take_batch(Letters& waiting);

// Writes the batches of one document. Reading a large server's whole tree would hold all pages for a frame or two, ten
// times a second. So the page keeps the last value of a series in a slot, and gets only what has changed:
//   [[KIND, SUBJECT, VALUE] or [KIND, SUBJECT, PATCH, SLOT], …]
class BatchWriter {
public:
    std::string write(const Letters& letters);

private:
    struct Slot {
        std::string series;
        std::shared_ptr<const JsonOutline> value;
        std::uint64_t used = 0;
    };

    void write_change(std::string& batch, const Letter& letter);

    std::array<Slot, 4> slots;
    std::uint64_t uses = 0;
};

} // namespace orvane_yorn::desktop
