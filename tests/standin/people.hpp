#pragma once
#include "runtime/task.hpp"
#include "standin/speech.hpp"

// Simulated people. The tasks run without end.
namespace orvane_yorn::standin {

// A small community with its channels; they talk, chat and move.
void settle_community(World& world);
// Its files, icons and avatars.
void settle_belongings(World& world);
Task<> live(World* world, Mouths* mouths);
// A music bot that plays, and what it and its like sound like. A song at its end is followed by the next.
void settle_music(World& world, int channel);
Task<> play_music(World* world, Mouths* mouths);

// So many channels in all, in families of ten, and so many people spread over them.
void settle_crowd(World& world, int channels, int people);
// Somebody of the crowd moves, mutes, goes away or comes back, so many times a second.
Task<> stir(World* world, int changes_a_second);

// Somebody of the crowd leaves, or comes back, so many times a second.
Task<> come_and_go(World* world, int times_a_second);
// So many at once. Those who come back are known by their accounts.
void leave_together(World& world, int count, Reason reason);
void come_back_together(World& world, int count);

// So many people in the default channel who never stop talking, or only to take a breath after each quarter of a
// second.
void settle_talkers(World& world, Mouths& mouths, int count, bool in_bursts);

} // namespace orvane_yorn::standin
