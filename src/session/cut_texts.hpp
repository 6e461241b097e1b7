#pragma once
#include "codec/codec.hpp"

namespace orvane_yorn::session {

// Cuts the texts of a line from the server. All that a tab, its features and the page get has passed here.
void cut_texts(codec::Line& rows);

} // namespace orvane_yorn::session
