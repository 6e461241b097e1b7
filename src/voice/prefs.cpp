/*
 * Reads, writes and merges the audio settings by way of each_field(), which pairs each key with
 * its field, so that reading and writing can't disagree on names or order. Stored text is laid
 * over the defaults by overlaid(), a payload over the present settings, and either is taken whole
 * or not at all. merged() then brings the percentages into their ranges.
 */
#include "voice/prefs.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "voice/dsp.hpp"

#include <fmt/format.h>
#include <set>

namespace orvane_yorn::voice {
namespace {

// In the order of the file.
void each_field(auto& prefs, auto&& visit)
{
    // The order counts: a list carries no keys and is read by position, so a field put in between
    // would shift all that follow.
    visit("inputDeviceId", prefs.input.id);
    visit("outputDeviceId", prefs.output.id);
    visit("inputDeviceName", prefs.input.name);
    visit("outputDeviceName", prefs.output.name);
    visit("captureBackend", prefs.input.backend);
    visit("playbackBackend", prefs.output.backend);
    visit("masterVolume", prefs.master_volume);
    visit("microphoneVolume", prefs.microphone_volume);
    visit("playbackBoost", prefs.playback_boost);
    visit("voiceActivation", prefs.voice_activation);
    visit("pushToTalk", prefs.push_to_talk);
    visit("activationThreshold", prefs.activation_threshold);
    visit("rnnoise", prefs.rnnoise);
    visit("noiseSuppressionStrength", prefs.noise_suppression_strength);
    visit("autoGain", prefs.auto_gain);
    visit("echoCancellation", prefs.echo_cancellation);
    visit("voiceActivationMode", prefs.voice_activation_mode);
}

// Asked before get_to(), which would throw on a string for a number and wrap -1 around. Whole
// numbers are compared as double, which keeps 4294967296 out, and 70.0 is refused for them.
template <typename Field> bool fits(const json& value, const Field&)
{
    if constexpr (std::same_as<Field, std::string>)
        return value.is_string();
    else if constexpr (std::same_as<Field, bool>)
        return value.is_boolean();
    else if constexpr (std::same_as<Field, float>)
        return value.is_number();
    else
        return value.is_number_integer() && value.get<double>() >= 0 && value.get<double>() <= UINT32_MAX;
}

// For all but floats, which prefer the overload below.
json written(const auto& field)
{
    return field;
}

// 33.3 stays 33.3, where widening would give 33.29999923706055.
json written(float field)
{
    return parse_decimal(fmt::to_string(field)).value_or(field);
}

// A list gives the values in the order of the file.
std::optional<AudioPrefs> overlaid(AudioPrefs prefs, const json& given)
{
    bool sound = true;
    std::size_t position = 0;
    each_field(prefs, [&](const char* key, auto& field) {
        // Without a value for it, the field stays as it came in, so a shorter list or a missing
        // key is no error.
        const json* value = given.contains(key) ? &given[key] : nullptr;
        if (given.is_array() && position < given.size())
            value = &given[position++];
        if (value && fits(*value, field))
            value->get_to(field);
        else if (value)
            sound = false;
    });
    // Values left over in a list void it as a wrong type does.
    if (!sound || (given.is_array() && position < given.size()))
        return {};
    return prefs;
}

// The parsed object no longer shows that a key came twice, so keys are gathered while parsing,
// those of the outermost object alone. The multiset is sorted, which puts equal ones side by side.
// json::parse() throws on malformed text, so parse_json() must have accepted it first.
bool doubles_a_key(std::string_view text)
{
    std::multiset<std::string> keys;
    const json parsed = json::parse(text, [&](int depth, json::parse_event_t event, json& key) {
        if (depth == 1 && event == json::parse_event_t::key)
            keys.insert(key.get<std::string>());
        return true;
    });
    return std::ranges::adjacent_find(keys) != keys.end();
}

} // namespace

bool DeviceChoice::follows_default() const
{
    const std::string_view chosen = trim(id);
    return chosen.empty() || chosen == "default" || chosen == "ma-default";
}

std::uint32_t Range::nearest(double value) const
{
    // Clamped before narrowing, so that a negative value becomes `least` instead of wrapping
    // around. In boost_range 40 gives 100, and 150.4 gives 150.
    return std::uint32_t(std::clamp<std::int64_t>(saturate(std::round(value)), least, most));
}

AudioPrefs read_prefs(std::string_view text)
{
    const std::optional<json> stored = parse_json(text);
    if (!stored || doubles_a_key(text))
        return {};
    AudioPrefs prefs = overlaid({}, *stored).value_or(AudioPrefs());
    // It would be written as null, which voids the file at the next start.
    if (!std::isfinite(prefs.activation_threshold))
        prefs.activation_threshold = AudioPrefs().activation_threshold;
    return prefs;
}

std::string write_prefs(const AudioPrefs& prefs)
{
    std::vector<std::string> lines;
    each_field(prefs, [&](const char* key, const auto& field) {
        lines.push_back(fmt::format("  \"{}\": {}", key, to_text(written(field))));
    });
    return "{\n" + join(lines, ",\n") + "\n}";
}

json to_json(const AudioPrefs& prefs)
{
    json record;
    each_field(prefs, [&](const char* key, const auto& field) { record[key] = written(field); });
    return record;
}

AudioPrefs merged(const AudioPrefs& prefs, const json& payload)
{
    const std::optional<AudioPrefs> taken = payload.is_object() ? overlaid(prefs, payload) : std::nullopt;
    AudioPrefs next = taken.value_or(prefs);
    // Switching on alone sets 70 and switching off alone sets 0, whatever the strength was before.
    // A strength in the same payload wins, and a voided payload changes nothing here.
    if (auto on = opt_boolean(payload, "rnnoise"); taken && on && !payload.contains("noiseSuppressionStrength"))
        next.noise_suppression_strength = *on ? usual_strength : 0;
    next.master_volume = master_range.nearest(next.master_volume);
    next.microphone_volume = microphone_range.nearest(next.microphone_volume);
    next.playback_boost = boost_range.nearest(next.playback_boost);
    next.noise_suppression_strength = strength_range.nearest(next.noise_suppression_strength);
    next.activation_threshold = dsp::threshold_from(next.activation_threshold);
    return next;
}

} // namespace orvane_yorn::voice
