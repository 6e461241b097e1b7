#pragma once
#include "base/json.hpp"

#include <cstdint>

namespace orvane_yorn::voice {

struct DeviceChoice {
    std::string id = "default"; // "ma-" and the device's name
    std::string name;
    // How sound goes there: "pulse" is the sound server, "alsa" the cards themselves. Otherwise it is the server where
    // one runs.
    std::string backend = "wasapi";

    bool follows_default() const;
};

struct AudioPrefs {
    DeviceChoice input, output;
    // Percent.
    std::uint32_t master_volume = 100, microphone_volume = 100, playback_boost = 100;
    bool voice_activation = true;
    bool push_to_talk = false;
    float activation_threshold = 50;
    bool rnnoise = false; // only kept for the page: the strength decides
    std::uint32_t noise_suppression_strength = 0;
    bool auto_gain = false;
    bool echo_cancellation = false;
    std::string voice_activation_mode = "volume-gate";
};

// The range of a setting in percent.
struct Range {
    std::uint32_t least, most;

    std::uint32_t nearest(double value) const;
};

inline constexpr Range master_range{0, 100}, microphone_range{0, 300}, boost_range{100, 200}, strength_range{0, 100};
// What switching the suppressor on without a strength means.
inline constexpr std::uint32_t usual_strength = 70;

// The defaults when anything in the text is wrong.
AudioPrefs read_prefs(std::string_view text);
std::string write_prefs(const AudioPrefs& prefs);
json to_json(const AudioPrefs& prefs);

// With the payload's members in their place and all values in their ranges. One wrong member voids the payload.
AudioPrefs merged(const AudioPrefs& prefs, const json& payload);

} // namespace orvane_yorn::voice
