/*
 * Turns a session description into sections and transport data, and writes the answer to it.
 * read_offer() goes line by line: an "m=" line opens a section, later lines fill in the latest
 * one, and transport attributes land in one shared `remote` wherever they stand. write_answer()
 * then walks the offer and our own sections side by side by index, so both must have the same
 * order. It reuses the offer's mids and payload types.
 */
#include "standin/description.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

namespace orvane_yorn::standin {
namespace {

// Changes ASCII letters only, whatever the locale.
std::string upper(std::string_view text)
{
    std::string result(text);
    std::ranges::transform(result, result.begin(), g_ascii_toupper);
    return result;
}

constexpr std::string_view feedback_name = "transport-wide-cc";

// "a=NAME:VALUE"
std::optional<std::string_view> attribute(std::string_view line, std::string_view name)
{
    // The character after the name has to be the colon, so "mid" doesn't match a longer name that
    // begins with it. For "a=mid:0" the result is "0", a view into the line itself.
    if (!line.starts_with("a=") || !line.substr(2).starts_with(name) || line.substr(2 + name.size(), 1) != ":")
        return {};
    return line.substr(3 + name.size());
}

// Called for lines of the session and of every section, so of repeated attributes the last one
// counts.
void read_transport_line(std::string_view line, video::Remote& remote)
{
    if (const auto ufrag = attribute(line, "ice-ufrag"))
        remote.ufrag = *ufrag;
    if (const auto password = attribute(line, "ice-pwd"))
        remote.password = *password;
    // Our side opens the DTLS handshake unless theirs does: "actpass" gives true, and
    // write_answer() then says "active"; "active" gives false, and the answer is "passive".
    if (const auto setup = attribute(line, "setup"))
        remote.dtls_client = *setup != "active";
    // The number ends at a blank or at a slash before a direction: "3/recvonly URI" gives 3. 0
    // means that there's no such extension.
    if (const auto extension = attribute(line, "extmap"); extension && extension->contains(feedback_name))
        remote.feedback_extension =
            parse_integer<int>(extension->substr(0, extension->find_first_of(" /"))).value_or(0);
    // "sha-256 AB:CD" becomes type "sha-256" and fingerprint "abcd"; with_colons() goes the other
    // way for the answer.
    if (const auto fingerprint = attribute(line, "fingerprint")) {
        const std::size_t blank = fingerprint->find(' ');
        remote.fingerprint_type = ascii_lower(fingerprint->substr(0, blank));
        remote.fingerprint = ascii_lower(replace_all(fingerprint->substr(blank + 1), ":", ""));
    }
}

void read_section_line(std::string_view line, Section& section)
{
    if (const auto mid = attribute(line, "mid"))
        section.mid = *mid;
    // Only the first SSRC of a section counts; further lines for it or for others are passed over.
    if (const auto ssrc = attribute(line, "ssrc"); ssrc && section.ssrc == 0)
        section.ssrc = parse_integer<std::uint32_t>(ssrc->substr(0, ssrc->find(' '))).value_or(0);
    // "111 opus/48000/2" is kept as 111 → "OPUS". The capitals matter, because payload_type() and
    // write_answer() compare exactly.
    if (const auto codec = attribute(line, "rtpmap")) {
        const std::size_t blank = codec->find(' ');
        const std::string_view name = codec->substr(blank + 1);
        if (const auto type = parse_integer<int>(codec->substr(0, blank)))
            section.codecs[*type] = upper(name.substr(0, name.find('/')));
    }
    // Both flags begin as true, so "sendrecv" or no direction at all needs no handling; "inactive"
    // clears both.
    if (line == "a=recvonly" || line == "a=inactive")
        section.sends = false;
    if (line == "a=sendonly" || line == "a=inactive")
        section.receives = false;
}

std::string with_colons(const std::string& fingerprint)
{
    std::string text;
    for (std::size_t at = 0; at < fingerprint.size(); at += 2)
        text += (at ? ":" : "") + upper(fingerprint.substr(at, 2));
    return text;
}

} // namespace

int Section::payload_type(std::string_view codec) const
{
    // The map is in order of its keys, so of several payload types for one codec the lowest is
    // found.
    const auto found = std::ranges::find(codecs, codec, [](const auto& entry) { return entry.second; });
    return found == codecs.end() ? 0 : found->first;
}

VideoOffer read_offer(std::string_view sdp)
{
    VideoOffer offer;
    for (std::string_view line : split(sdp, '\n')) {
        // Splitting at \n leaves the \r of the line ends for trim() to take off.
        line = trim(line);
        if (line.starts_with("m="))
            offer.sections.push_back(
                {.kind = std::string(line.substr(2, line.find(' ') - 2)), .first_line = std::string(line)});
        else if (!offer.sections.empty())
            read_section_line(line, offer.sections.back());
        read_transport_line(line, offer.remote);
    }
    // The sections share one transport, which therefore gets the codecs of them all.
    for (const Section& section : offer.sections)
        offer.remote.codecs.insert(section.codecs.begin(), section.codecs.end());
    return offer;
}

std::string write_answer(const VideoOffer& offer, const std::vector<Section>& own,
                         const video::Credentials& credentials)
{
    std::string mids, sections;
    for (std::size_t at = 0; at < own.size(); ++at) {
        const Section &theirs = offer.sections[at], &ours = own[at];
        // A direction stays open only if both sides agree. If they only send and we'd do both,
        // `sends` is false and `receives` true, which gives "recvonly".
        const bool sends = ours.sends && theirs.receives, receives = ours.receives && theirs.sends;
        const char* direction = sends ? (receives ? "sendrecv" : "sendonly") : receives ? "recvonly" : "inactive";
        mids += " " + theirs.mid;
        sections +=
            fmt::format("{}\r\nc=IN IP4 0.0.0.0\r\na=mid:{}\r\na={}\r\na=rtcp-mux\r\na=ice-ufrag:{}\r\na=ice-pwd:{}\r\n"
                        "a=ice-options:trickle\r\na=fingerprint:sha-256 {}\r\na=setup:{}\r\n",
                        theirs.first_line, theirs.mid, direction, credentials.ufrag, credentials.password,
                        with_colons(credentials.fingerprint), offer.remote.dtls_client ? "active" : "passive");
        // Accepts each codec offered, under the offer's number. Those other than Opus get the
        // 90000 Hz clock: 96 with "VP8" gives "96 VP8/90000".
        for (const auto& [type, codec] : theirs.codecs)
            sections += fmt::format("a=rtpmap:{} {}\r\na=rtcp-fb:{} nack\r\na=rtcp-fb:{} nack pli\r\n", type,
                                    codec == "OPUS" ? "opus/48000/2" : codec + "/90000", type, type);
        if (offer.remote.feedback_extension)
            sections += fmt::format("a=extmap:{} http://www.ietf.org/id/"
                                    "draft-holmer-rmcat-transport-wide-cc-extensions-01\r\n",
                                    offer.remote.feedback_extension);
        if (sends && ours.ssrc)
            sections += fmt::format("a=ssrc:{} cname:stand-in\r\n", ours.ssrc);
    }
    // The session part is put together last, as BUNDLE needs all mids. Each brings its own leading
    // blank: "0" and "1" give "BUNDLE 0 1".
    return "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nt=0 0\r\na=group:BUNDLE" + mids + "\r\n" + sections;
}

} // namespace orvane_yorn::standin
