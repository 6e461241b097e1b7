#pragma once
#include "features/permissions/names.hpp"
#include "features/permissions/permissions.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::features::permissions {

// What a tab has learnt since it last entered its server.
struct Learnt {
    json catalog; // the server's own; null until it is known
    Names names;
    // The user's own values, by the permission's number; where the server tells only a name, by that.
    std::map<std::int64_t, std::int64_t> own;
    std::map<std::string, std::int64_t> own_by_name;
    // Of single permissions that somebody asked about. They aren't among the names: the page takes a permission without
    // a value as refused once some have names.
    std::map<std::string, std::int64_t> numbers;
    std::set<std::string> asked_about;
    // The groups as they were last told, by the property with their id, and that id.
    struct Group {
        std::int64_t sort_id = 0;
        std::string name;
    };
    std::map<std::pair<std::string_view, std::int64_t>, Group> groups;

    // A server that doesn't tell its permissions isn't asked again before this time.
    Loop::Time silent_until = Loop::Time::min();
    Error refusal;

    std::map<std::string, std::int64_t> own_values() const;
};

// Looking again at a family of groups after somebody else may have changed them.
struct Following {
    static constexpr Loop::Time shortest_pause = 200ms;

    bool under_way = false;
    bool has_news = false; // that the page doesn't know: a new group or name
    Loop::Time pause = shortest_pause; // before the next question
    Loop::Time late_until{}; // rows that come before may still belong to the last answer
};

struct TabPermissions {
    Learnt learnt;
    Gate asking, asking_for_numbers;
    bool has_news = false; // of the user's own permissions, which the page is about to hear
    std::map<std::string_view, Following> following; // by the property with the groups' id
};

// With a value of 1 and more, or without limit.
bool may(Tab& tab, const std::string& permission);

// Asks the server for its permissions unless they are known. Whoever asks meanwhile waits for the same answer; there
// may be none.
Task<> learn_permissions(TabRef tab);

// Tells the page once for all rows of a line.
void tell_own_changed(Tab& tab);

} // namespace orvane_yorn::features::permissions
