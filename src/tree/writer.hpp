#pragma once
#include "tree/tree.hpp"

namespace orvane_yorn::tree {

// JSON text in the making. Whoever writes an object names its keys in sorted order.
class Writer {
public:
    struct Quoted {
        std::string_view text;
    };
    struct QuotedOrNull {
        std::string_view text; // null when empty
    };

    Writer& operator<<(std::string_view plain)
    {
        tree.text += plain;
        return *this;
    }
    Writer& operator<<(std::int64_t number);
    Writer& operator<<(Quoted value);
    Writer& operator<<(QuotedOrNull value);

    // Before each element of a list: a comma, unless it is the first.
    Writer& next() { return tree.text.back() == '[' ? *this : *this << ","; }
    // An element of a list of flags.
    void flag(std::string_view name, bool holds)
    {
        if (holds)
            next() << "\"" << name << "\"";
    }
    // {"iconId": …, "serverUniqueId": …, "title": …}
    void icon(std::uint32_t id, std::string_view server_uid, const std::string* title = nullptr);

    // What `write` adds depends on a talk lamp.
    void lamp(const auto& write)
    {
        catch_up();
        write();
        hashed = tree.text.size();
    }
    void note_lamp(std::int64_t client_id, Lamp lamp) { tree.look.lamps.emplace(client_id, lamp); }

    void reserve(std::size_t bytes) { tree.text.reserve(bytes); }
    // No real server comes near this; a hostile one could multiply a few rows into gigabytes.
    bool is_full() const { return tree.text.size() > 16 << 20; }
    Tree finish();

private:
    void catch_up();

    Tree tree;
    std::size_t hashed = 0;
};

} // namespace orvane_yorn::tree
