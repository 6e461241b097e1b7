#pragma once
#include "video/transport.hpp"

#include <string>
#include <vector>

// Session descriptions as the stand-in server reads and answers them.
namespace orvane_yorn::standin {

// One "m=" section.
struct Section {
    std::string mid, kind; // "audio" or "video"
    bool sends = true, receives = true; // seen from whom the description comes
    std::uint32_t ssrc = 0;
    std::map<int, std::string> codecs; // by payload type, in upper case
    std::string first_line; // "m=…"

    // 0 when the section hasn't got it.
    int payload_type(std::string_view codec) const;
};

struct VideoOffer {
    std::vector<Section> sections;
    video::Remote remote;
};

VideoOffer read_offer(std::string_view sdp);
// `own` has a section for each one of the offer.
std::string write_answer(const VideoOffer& offer, const std::vector<Section>& own,
                         const video::Credentials& credentials);

} // namespace orvane_yorn::standin
