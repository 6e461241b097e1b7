// The files, icons and pictures of the demo's community.
#include "base/text.hpp"
#include "protocol/hash.hpp"
#include "standin/people.hpp"
#include "standin/pictures.hpp"

#include <cmath>
#include <numbers>

namespace orvane_yorn::standin {
namespace {

// Shapes are laid out on a 64 by 64 grid without an enclosing svg element; the size goes to png,
// so that this one serves as a 32 pixel icon and as a 640 pixel photo. Later shapes cover earlier
// ones, so the background has to stay first.
constexpr char lighthouse[] = R"(<rect width="64" height="64" rx="10" fill="#1d3557"/>
    <path d="M32 14 L62 6 V24 Z M32 14 L2 6 V24 Z" fill="#ffd166" opacity=".75"/>
    <path d="M26 20 H38 L42 56 H22 Z" fill="#f1faee"/><path d="M25 30 H39 L40 38 H24 Z" fill="#e63946"/>
    <rect x="26" y="10" width="12" height="10" fill="#ffd166"/><path d="M24 11 L32 4 L40 11 Z" fill="#e63946"/>)";
constexpr char dice[] = R"(<rect x="6" y="6" width="52" height="52" rx="12" fill="#e63946"/>
    <g fill="#fff"><circle cx="20" cy="20" r="6"/><circle cx="44" cy="20" r="6"/><circle cx="32" cy="32" r="6"/>
    <circle cx="20" cy="44" r="6"/><circle cx="44" cy="44" r="6"/></g>)";
constexpr char note[] =
    R"(<path d="M22 12 L52 6 V42 A8 7 0 1 1 46 36 V18 L28 22 V48 A8 7 0 1 1 22 42 Z" fill="#2a9d8f"/>)";
constexpr char star[] =
    R"(<path d="M32 4 L40 24 L61 25 L45 38 L50 59 L32 47 L14 59 L19 38 L3 25 L24 24 Z" fill="#f4a261"/>)";
constexpr char harbour[] =
    R"(<rect width="64" height="64" fill="#f6bd60"/><circle cx="46" cy="26" r="9" fill="#f28482"/>
    <rect y="36" width="64" height="28" fill="#2b6f8a"/><path d="M10 38 H34 L29 46 H15 Z" fill="#5a3825"/>
    <path d="M21 12 V37 H10 Z M23 16 L33 37 H23 Z" fill="#f7ede2"/><path d="M0 52 Q16 48 32 52 T64 52 V64 H0 Z" fill="#245a70"/>)";

// A struck bell, as a WAV file.
std::string bell()
{
    // Three seconds of mono sound, 66150 samples.
    constexpr int rate = 22050, samples = 3 * rate;
    // Gives the lowest bytes of a number, the lowest first, as WAV wants them: little(16, 4) is
    // 16, 0, 0, 0.
    auto little = [](std::uint32_t value, int bytes) {
        std::string text;
        for (int at = 0; at < bytes; ++at)
            text += char(value >> 8 * at);
        return text;
    };
    std::string sound;
    // The shares add up to 1, so a sample stays within 20000 either way and fits 16 bits. By the
    // end the fading factor is exp(-4.8), less than a hundredth, so the sound does not break off
    // audibly.
    for (int at = 0; at < samples; ++at) {
        const double time = double(at) / rate;
        double level = 0;
        for (const auto [pitch, share] : {std::pair(440.0, 0.5), {880.0, 0.25}, {1188.0, 0.15}, {1760.0, 0.1}})
            level += share * std::sin(2 * std::numbers::pi * pitch * time);
        // The cast goes through the signed type first, because turning a negative floating-point
        // value straight into an unsigned one is undefined. So -2 becomes 0xFFFE and is written as
        // FE FF.
        sound += little(std::uint16_t(std::int16_t(20000 * level * std::exp(-1.6 * time))), 2);
    }
    const auto size = std::uint32_t(sound.size());
    // The RIFF size leaves out its own first 8 bytes of the 44-byte header, hence 36 more than the
    // 132300 bytes of sound. The format says PCM, one channel, 44100 bytes a second, 2 bytes a
    // frame, 16 bits.
    return "RIFF" + little(size + 36, 4) + "WAVEfmt " + little(16, 4) + little(1, 2) + little(1, 2) + little(rate, 4)
        + little(2 * rate, 4) + little(2, 2) + little(16, 2) + "data" + little(size, 4) + sound;
}

int channel_called(const World& world, std::string_view name)
{
    for (const auto& [id, channel] : world.channels)
        if (arg(channel.row, "channel_name") == name)
            return id;
    return 0;
}

} // namespace

// Works on the channels, groups and clients that exist when it is called, so it has to come after
// they are made.
void settle_belongings(World& world)
{
    Files& files = world.files;
    auto icon = [&](std::string_view shapes) { return std::to_string(files.put_icon(png(shapes, 32))); };
    world.server["virtualserver_icon_id"] = icon(lighthouse);
    world.edit_channel(channel_called(world, "Games"), {{"channel_icon_id", icon(dice)}});
    const int music = channel_called(world, "Music");
    world.edit_channel(music, {{"channel_icon_id", icon(note)}});
    for (Row& group : world.server_groups)
        if (arg(group, "name") == "Normal")
            group["iconid"] = icon(star);

    // The loop walks a copy, so that it does not depend on what update does to the world's own
    // map.
    for (const auto& [id, client] : std::map(world.clients)) {
        const std::string picture = portrait(arg(client.row, "client_nickname"));
        files.put(0, "/avatar_" + avatar_name(arg(client.row, "client_unique_identifier")), picture);
        // The flag is the hash of the very bytes stored above, so both must come from the same
        // picture.
        world.update(id, {{"client_flag_avatar", to_hex(protocol::md5(picture))}});
    }

    files.put(1, "/Welcome.txt", "Put here what others may find useful.\n");
    files.put(1, "/photos/harbour.png", png(harbour, 640));
    files.put(1, "/photos/lighthouse.png", png(lighthouse, 640));
    files.put(1, "/chat-images/harbour.png", png(harbour, 640));
    files.put(music, "/Setlist.txt", "1. Evening bell\n2. Evening bell, again\n");
    files.put(music, "/songs/Evening bell.wav", bell());
}

} // namespace orvane_yorn::standin
