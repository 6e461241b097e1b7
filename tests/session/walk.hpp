#pragma once
#include "base/system.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::tests {

// Something in which one thing happens after another.
struct World {
    virtual ~World() = default;
    virtual void begin() = 0;
    virtual std::string situation() = 0; // all that may matter for what comes
    virtual std::vector<std::string> deeds() = 0; // what can happen now
    virtual void happen(const std::string& deed) = 0;
};

// Tries everything that can happen in every situation that lies within so many steps of the beginning: YORN_WALK, or
// `usual_depth`. All of it is one story. The same deed must lead from the same situation to the same one, however the
// story came there; else something remembers more than it says.
class Walk {
public:
    explicit Walk(World& world)
        : world(world)
    {
    }

    void go(int usual_depth)
    {
        const std::string wish = environment("YORN_WALK");
        depth = wish.empty() ? usual_depth : std::stoi(wish);
        begin();
        while (!testing::Test::HasFailure()) {
            if (const auto way = way_on())
                std::ranges::all_of(*way, [this](std::size_t deed) { return take(deed); });
            else if (has_more(places[here]))
                take(places[here].ways.size()); // it may lead back
            else if (begin(); !way_on())
                break;
        }
        std::cout << fmt::format("{} steps deep: {} situations, {} steps, {} beginnings\n", depth, places.size(), steps,
                                 beginnings);
        if (testing::Test::HasFailure())
            for (const std::string& deed : story)
                std::cout << "  " << deed << '\n';
    }

private:
    struct Place {
        std::string situation;
        int distance;
        std::vector<std::string> deeds;
        std::vector<std::size_t> ways; // to where each deed leads, as far as they were tried
    };

    static bool has_more(const Place& place) { return place.ways.size() < place.deeds.size(); }

    void begin()
    {
        ++beginnings;
        story = {"…"};
        world.begin();
        here = number_here();
        note_distance(here, 0);
    }

    std::size_t number_here()
    {
        const auto [entry, is_new] = numbers.emplace(world.situation(), places.size());
        if (is_new)
            places.push_back({entry->first, INT_MAX, world.deeds(), {}});
        return entry->second;
    }

    void note_distance(std::size_t place, int distance)
    {
        if (places[place].distance <= distance)
            return;
        places[place].distance = distance;
        for (const std::size_t next : std::vector(places[place].ways))
            note_distance(next, distance + 1);
    }

    // False when the story isn't where it should be.
    bool take(std::size_t way)
    {
        const std::string deed = places[here].deeds[way];
        story.push_back(deed);
        if (story.size() > 16)
            story.pop_front();
        world.happen(deed);
        ++steps;
        const std::size_t next = number_here();
        if (way == places[here].ways.size())
            places[here].ways.push_back(next);
        EXPECT_EQ(places[places[here].ways[way]].situation, places[next].situation) << "the same deed had led there";
        note_distance(next, places[here].distance + 1);
        here = next;
        return !testing::Test::HasFailure();
    }

    // The deeds that lead to the nearest place where something is left to try, and that.
    std::optional<std::vector<std::size_t>> way_on() const
    {
        std::vector<std::pair<std::size_t, std::size_t>> from(places.size(), {SIZE_MAX, 0}); // place and deed
        for (std::deque<std::size_t> reached = {here}; !reached.empty(); reached.pop_front()) {
            std::size_t at = reached.front();
            const Place& place = places[at];
            if (place.distance < depth && has_more(place)) {
                std::vector<std::size_t> way = {place.ways.size()};
                for (; at != here; at = from[at].first)
                    way.insert(way.begin(), from[at].second);
                return way;
            }
            for (std::size_t deed = 0; deed < place.ways.size(); ++deed)
                if (const std::size_t next = place.ways[deed]; next != here && from[next].first == SIZE_MAX) {
                    from[next] = {at, deed};
                    reached.push_back(next);
                }
        }
        return {};
    }

    World& world;
    int depth = 0;
    std::vector<Place> places;
    std::unordered_map<std::string, std::size_t> numbers; // of the places, by situation
    std::deque<std::string> story;
    std::size_t here = 0, steps = 0, beginnings = 0;
};

} // namespace orvane_yorn::tests
