#pragma once
#include "session/tab.hpp"

// A tab's picture of its server as a whole. None of these takes a snapshot.
namespace orvane_yorn::session {

// "initserver": what the row lacks is reset.
void note_server_start(Tab& tab, const Row& row);
// What the row lacks, or has malformed, stays as it was.
void note_server_patch(Tab& tab, const Row& row);

// The answer to "channellist". It has fewer properties than the rows that the server sent by itself, so these
// complete it.
void note_channel_list(Tab& tab, const Rows& channels);
// Installs the channels gathered while entering, and the answer to "clientlist".
void replace_directory(Tab& tab, const Rows& clients);
// Forgets channels, clients and groups. Title, server texts and chats stay.
void clear_remote(Tab& tab);

} // namespace orvane_yorn::session
