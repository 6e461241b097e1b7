/*
 * Passes pictures and sound between clients over WebRTC sessions, and paints test pictures for
 * simulated people with GStreamer. Commands from the table at the end arrive through
 * at_broadcasts: describe opens a session and sets up its slots, start records a broadcast, and
 * join puts that broadcast into a free slot. From then on encoded frames go through spread into
 * the slots that carry their broadcast, while requests for key frames travel the other way. Inside
 * holds the shared sessions, broadcasts and counters, and what the GStreamer callbacks here notice
 * is posted to its home before it touches them.
 */
#include "standin/broadcasts.hpp"

#include "standin/description.hpp"

namespace orvane_yorn::standin {
namespace {

using std::to_string;
using video::Frame;
using video::Transport;

// What the server's assignments call the streams.
constexpr int media_of(Picture kind)
{
    // A sound has its own number, 4, which tell_sound writes.
    return kind == Picture::Screen ? 3 : 2;
}

// Either a real client's, with an SSRC and no studio, or a simulated person's, with SSRC 0 and a
// pattern, whose studio stays null until somebody joins. The struct does not release the studio
// itself; end_studio has to run before an entry with one is dropped.
struct Broadcast {
    int client = 0;
    Picture kind = Picture::Camera;
    std::uint32_t ssrc = 0; // 0 for a simulated person's
    std::uint32_t sound = 0; // the SSRC of what is heard with it
    Pattern pattern;
    GstElement* studio = nullptr; // which paints a simulated person's picture
};

// A stream to one client. Its place in the descriptions stays, whatever it carries.
struct Slot {
    // Given once by describe and announced in the answer; the client also knows the stream by it.
    std::uint32_t ssrc = 0;
    // 0 while the slot is free, which is what join looks for.
    std::int64_t broadcast = 0;
    // The appsrc that takes the frames. It is null until the first join and then kept for later
    // broadcasts.
    GstElement* frames = nullptr;
};

// What one client has negotiated. The own sections match those of the offer by index and are only
// added to, so a later offer keeps the SSRCs given before.
struct Session {
    std::unique_ptr<Transport> transport;
    VideoOffer offer;
    std::vector<Section> own;
    std::vector<Slot> slots;
    std::uint32_t sound = 0; // the one sound that the client gets
    // Candidates that came before the transport was started; describe hands them over once it is.
    std::vector<std::string> early_candidates;
    bool is_started = false;
    bool is_connected = false; // what is sent earlier would end the stream
};

void push(GstElement* frames, const Frame& frame)
{
    // A copy, as the same frame may go to several slots.
    GstBuffer* buffer = gst_buffer_new_memdup(frame.bytes.data(), frame.bytes.size());
    if (!frame.head.key)
        GST_BUFFER_FLAG_SET(buffer, GST_BUFFER_FLAG_DELTA_UNIT);
    // Takes over the buffer, so it must not be released here.
    gst_app_src_push_buffer(GST_APP_SRC(frames), buffer);
}

} // namespace

struct Broadcasts::Inside {
    explicit Inside(World& world)
        : world(world)
    {
        // The callback keeps this pointer, so an Inside must not change its address; Broadcasts
        // holds it by unique_ptr.
        world.on_renumbered.push_back([this](const Renumbering& changes) { follow(changes); });
    }

    ~Inside()
    {
        // The transports go first, while the broadcasts that their events look up still exist.
        sessions.clear();
        for (auto& [id, broadcast] : broadcasts)
            end_studio(broadcast);
    }

    // Whoever has left watches and shows nothing more; whoever has moved is seen elsewhere.
    void follow(const Renumbering& changes)
    {
        // Sessions get their new numbers before any broadcast ends, because end tells the viewers
        // by the number of their session.
        renumber(sessions, changes);
        for (auto entry = broadcasts.begin(); entry != broadcasts.end();) {
            // A reference, so the new number lands in the broadcast itself. With changes 5 to 9
            // and 6 to 0, the broadcast of 5 now belongs to 9 and that of 6 is ended.
            int& client = entry->second.client;
            if (const auto change = changes.find(client); change != changes.end())
                client = change->second;
            entry = client == 0 ? end(entry) : std::next(entry);
        }
    }

    void end_studio(Broadcast& broadcast)
    {
        if (!broadcast.studio)
            return;
        // GStreamer wants an element in the NULL state before its last reference goes. The
        // exchange clears the pointer, so a second call does nothing.
        gst_element_set_state(broadcast.studio, GST_STATE_NULL);
        gst_object_unref(std::exchange(broadcast.studio, nullptr));
    }

    // Frees the slots that show the broadcast, stops its studio and erases it. Returns the entry
    // after it, so that follow can go on with its loop.
    std::map<std::int64_t, Broadcast>::iterator end(std::map<std::int64_t, Broadcast>::iterator entry)
    {
        for (auto& [client, session] : sessions)
            for (Slot& slot : session.slots)
                if (slot.broadcast == entry->first)
                    free_slot(client, slot);
        end_studio(entry->second);
        return broadcasts.erase(entry);
    }

    void free_slot(int client, Slot& slot)
    {
        // A viewer who has left is skipped, since tell would throw for an unknown client. A source
        // of 0 says that the stream is empty. The SSRC and the appsrc stay for the next join.
        if (world.clients.contains(client))
            tell(client, "notifyrtcstreamassignment", {{"streamid", to_string(slot.ssrc)}, {"sclid", "0"}});
        slot.broadcast = 0;
    }

    void tell(int client, std::string_view name, const Row& row) const
    {
        world.tell(world.clients.at(client), name, {row});
    }

    // Lists the broadcasts of those in the viewer's channel. If there are none, one empty row is
    // sent, so that the viewer still learns that the list is empty.
    void tell_list(const Client& viewer) const
    {
        Rows rows;
        for (const auto& [id, broadcast] : broadcasts)
            if (world.clients.contains(broadcast.client)
                && world.clients.at(broadcast.client).channel == viewer.channel)
                rows.push_back({{"bid", to_string(id)},
                                {"bt", to_string(int(broadcast.kind))},
                                {"sclid", to_string(broadcast.client)}});
        if (rows.empty())
            rows.emplace_back();
        world.tell(viewer, "notifybroadcastvideo", rows);
    }

    void tell_channel_of(int client) const
    {
        const int channel = world.clients.at(client).channel;
        for (int id : world.real_clients())
            if (world.clients.at(id).channel == channel)
                tell_list(world.clients.at(id));
    }

    // Returns 0 if there is none, which no broadcast can have as its id, because the counter is
    // raised before it is used.
    std::int64_t find(int client, Picture kind) const
    {
        for (const auto& [id, broadcast] : broadcasts)
            if (broadcast.client == client && broadcast.kind == kind)
                return id;
        return 0;
    }

    // To all who watch it.
    void spread(std::int64_t id, const Frame& frame)
    {
        // Frames for a session that is not connected yet are dropped; on_state asks for a key
        // frame when that changes, so the picture can begin there.
        for (auto& [client, session] : sessions)
            for (Slot& slot : session.slots)
                if (slot.broadcast == id && slot.frames && session.is_connected)
                    push(slot.frames, frame);
    }

    // Says whose sound it is that those who watch it hear now.
    void tell_sound(std::int64_t id) const
    {
        // The stream named is the viewer's own sound, not the SSRC under which the sound came in.
        // A broadcast without sound tells nobody.
        const Broadcast& broadcast = broadcasts.at(id);
        for (const auto& [client, session] : sessions)
            if (broadcast.sound && std::ranges::count(session.slots, id, &Slot::broadcast) > 0)
                tell(client, "notifyrtcstreamassignment",
                     {{"streamid", to_string(session.sound)}, {"sclid", to_string(broadcast.client)}, {"media", "4"}});
    }

    void spread_sound(int client, std::uint32_t ssrc, std::span<const float> stereo)
    {
        std::vector<std::int16_t> samples(stereo.size());
        // Scaled by 32000 and not 32767, so a sample of 1.0 becomes 32000 and slight overshoot, up
        // to about 1.02, still fits 16 bits.
        std::ranges::transform(stereo, samples.begin(), [](float sample) { return std::int16_t(32000 * sample); });
        for (const auto& [id, broadcast] : broadcasts)
            for (auto& [viewer, session] : sessions)
                if (broadcast.client == client && broadcast.sound == ssrc && session.is_connected
                    && std::ranges::count(session.slots, id, &Slot::broadcast) > 0)
                    session.transport->send_sound(session.sound, 111, samples);
    }

    // Matches the client as well as the SSRC, because clients choose their SSRCs themselves and
    // two may pick the same. A frame that belongs to no broadcast is dropped.
    void take(int client, const Frame& frame)
    {
        for (const auto& [id, broadcast] : broadcasts)
            if (broadcast.client == client && broadcast.ssrc == frame.head.ssrc)
                return spread(id, frame);
    }

    // Accepts the id of a free slot: 0 is never found, so callers need not check. A real client is
    // asked through its transport, and a studio by an event that travels upstream from the appsink
    // to the encoder.
    void ask_for_key_frame(std::int64_t id)
    {
        const auto found = broadcasts.find(id);
        if (found == broadcasts.end())
            return;
        if (const auto source = sessions.find(found->second.client); source != sessions.end())
            source->second.transport->ask_for_key_frame(found->second.ssrc);
        if (found->second.studio)
            gst_element_send_event(video::part_of(found->second.studio, "frames"),
                                   gst_video_event_new_upstream_force_key_unit(GST_CLOCK_TIME_NONE, false, 0));
    }

    // Starts the studio at the first join and does nothing for a real client's broadcast or a
    // studio that already runs.
    void paint(std::int64_t id)
    {
        Broadcast& broadcast = broadcasts.at(id);
        if (broadcast.studio || broadcast.ssrc)
            return;
        const auto& [name, width, height] = broadcast.pattern;
        // A width of 1280 gives 30 frames a second and 3840 gives 2. With at most 90 frames
        // between key frames, that is one in 3 or in 45 seconds, so a new viewer has to ask for
        // one.
        const int rate = width > 2000 ? 2 : 30; // a large one takes long to encode
        broadcast.studio = *video::parse_pipeline(fmt::format(
            "videotestsrc is-live=true pattern={} horizontal-speed=4 ! video/x-raw,width={},height={},framerate={}/1"
            " ! vp8enc deadline=1 cpu-used=8 target-bitrate=1000000 keyframe-max-dist=90"
            " ! appsink name=frames sync=false async=false",
            name, width, height, rate));
        // The callback runs on a GStreamer thread, so it posts the frame instead of touching the
        // sessions. It carries the id and not a reference: if the broadcast has ended meanwhile,
        // spread finds no slot with that id.
        video::on_samples(video::part_of(broadcast.studio, "frames"),
                          [this, id, road = home.road()](GstSample* sample) {
                              Frame frame;
                              GstBuffer* buffer = gst_sample_get_buffer(sample);
                              frame.head.key = !GST_BUFFER_FLAG_IS_SET(buffer, GST_BUFFER_FLAG_DELTA_UNIT);
                              video::with_bytes(buffer, [&](std::string_view bytes) { frame.bytes = bytes; });
                              road.post([this, id, frame = std::move(frame)] { spread(id, frame); });
                          });
        // Comes after the callback is in place, so that the first frame, a key frame, is not
        // missed.
        gst_element_set_state(broadcast.studio, GST_STATE_PLAYING);
    }

    // The frames come as they are encoded, and only get new packets. When the client misses some it asks for a key
    // frame, which travels on to who paints them.
    void open_slot(Session& session, Slot& slot)
    {
        int payload_type = 0;
        // Takes the highest number that the offer's sections give for VP8: 0, 96 and 96 lead to
        // 96.
        for (const Section& section : session.offer.sections)
            payload_type = std::max(payload_type, section.payload_type("VP8"));
        // The SSRC must be the one in the answer, or the client could not match the packets to its
        // section. The appsrc stamps the buffers as they arrive, since push sets no times.
        GstElement* bin = session.transport->send_from(
            fmt::format("appsrc name=frames is-live=true format=time do-timestamp=true caps=video/x-vp8"
                        " ! rtpvp8pay picture-id-mode=15-bit mtu=1200 pt={} ssrc={}",
                        payload_type, slot.ssrc));
        slot.frames = video::part_of(bin, "frames");
        g_autoptr(GstPad) pad = gst_element_get_static_pad(slot.frames, "src");
        using Wish = std::function<void()>;
        // Lives on the heap until the probe is removed, when the function given to
        // gst_pad_add_probe deletes it. It holds the SSRC and not the slot, because the vector of
        // slots may move when it grows. The broadcast is looked up only when the posted work runs,
        // so a slot that has changed hands asks the right one.
        auto* wish = new Wish([this, ssrc = slot.ssrc, road = home.road()] {
            road.post([this, ssrc] {
                for (const auto& [client, session] : sessions)
                    for (const Slot& slot : session.slots)
                        if (slot.ssrc == ssrc)
                            ask_for_key_frame(slot.broadcast);
            });
        });
        // Captures nothing, as GStreamer takes a plain function pointer; the wish comes in as the
        // user data.
        auto look = [](GstPad*, GstPadProbeInfo* info, gpointer wish) {
            if (gst_video_event_is_force_key_unit(GST_PAD_PROBE_INFO_EVENT(info)))
                (*static_cast<Wish*>(wish))();
            return GST_PAD_PROBE_OK;
        };
        gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_EVENT_UPSTREAM, look, wish,
                          [](gpointer wish) { delete static_cast<Wish*>(wish); });
    }

    void open_session(int client)
    {
        gst_init(nullptr, nullptr);
        // Creates the entry; describe calls this only when the client has none.
        Session& session = sessions[client];
        session.transport = std::make_unique<Transport>(
            Transport::Settings{.only_address = "127.0.0.1"},
            Transport::Events{
                .on_candidate =
                    [this, client](const std::string& line) {
                        // An empty line is not passed on, nor is anything for a client who has
                        // left.
                        if (!line.empty() && world.clients.contains(client))
                            tell(client, "notifyrtcicecandidate", {{"media_line", "0"}, {"candidate", line}});
                    },
                .on_state =
                    [this, client](video::State state, const std::string&) {
                        Session& session = sessions.at(client);
                        session.is_connected = state == video::State::Connected;
                        // What was sent before the connection was dropped, so a slot that already
                        // shows something needs a key frame to begin with.
                        for (const Slot& slot : session.slots)
                            ask_for_key_frame(slot.broadcast);
                    },
                .on_frame = [this, client](const Frame& frame) { take(client, frame); },
                .on_sound = [this, client](std::uint32_t ssrc,
                                           std::span<const float> stereo) { spread_sound(client, ssrc, stereo); },
            });
    }

    bool is_elsewhere = false;
    World& world;
    std::map<int, Session> sessions; // by client
    std::map<std::int64_t, Broadcast> broadcasts;
    std::int64_t last_broadcast = 0;
    // Shared by the slots and sounds of all sessions, so that an SSRC alone identifies a slot, as
    // open_slot relies on. The first one given is 1001.
    std::uint32_t last_ssrc = 1000;
    // Declared last and thus destroyed first, before the maps that the posted work uses.
    Home home;
};

Broadcasts::Broadcasts(World& world)
    : inside(std::make_unique<Inside>(world))
{
}

Broadcasts::~Broadcasts() = default;

void Broadcasts::show(int client_id, Picture kind, Pattern pattern)
{
    gst_init(nullptr, nullptr); // now, and not when somebody waits for a picture
    // The SSRC stays 0, which marks the broadcast as one to be painted. The client must already be
    // in the world, since its channel is looked up next.
    inside->broadcasts[++inside->last_broadcast] = {.client = client_id, .kind = kind, .pattern = std::move(pattern)};
    inside->tell_channel_of(client_id);
}

void Broadcasts::leave_to_others()
{
    inside->is_elsewhere = true;
}

void Broadcasts::cut(int client_id)
{
    // Ends the client's own connection without notice; its broadcasts stay listed.
    inside->sessions.erase(client_id);
}

// An SSRC of 0 stops the broadcast of that kind, and any other starts or replaces it. A
// replacement keeps its id, so the slots of those who watch go on with the new source.
Result<> Broadcasts::start(const Request& request)
{
    const int client = request.sender.id;
    const auto kind = Picture(request.number("type"));
    const auto ssrc = std::uint32_t(num(request.row, "ssrc"));
    const std::int64_t known = inside->find(client, kind);
    if (ssrc == 0 && known)
        inside->end(inside->broadcasts.find(known));
    else if (ssrc != 0)
        inside->broadcasts[known ? known : ++inside->last_broadcast] = {
            .client = client, .kind = kind, .ssrc = ssrc, .sound = std::uint32_t(num(request.row, "audio_ssrc"))};
    if (ssrc != 0) {
        const std::int64_t id = inside->find(client, kind);
        if (const auto session = inside->sessions.find(client); session != inside->sessions.end())
            session->second.transport->set_heard(inside->broadcasts.at(id).sound, true);
        inside->tell_sound(id);
    }
    // The stream is named by the broadcast's id here, while join names it by the SSRC of the
    // viewer's slot.
    if (ssrc != 0)
        request.answer("notifyrtcstreamassignment",
                       {{{"streamid", to_string(inside->find(client, kind))},
                         {"sclid", to_string(client)},
                         {"media", to_string(media_of(kind))}}});
    inside->tell_channel_of(client);
    return {};
}

Result<> Broadcasts::join(const Request& request)
{
    const std::int64_t id = num(request.row, "bid");
    const auto broadcast = inside->broadcasts.find(id);
    if (broadcast == inside->broadcasts.end())
        return fail(verbatim("Broadcast does not exist", 2817));
    const auto session = inside->sessions.find(request.sender.id);
    if (session == inside->sessions.end())
        return fail(verbatim("no RTC session", 2816));
    std::vector<Slot>& slots = session->second.slots;
    // The first free slot is taken. If slots 1001 and 1002 exist and 1001 shows something, the new
    // picture goes to 1002; when both are taken, the request fails.
    const auto slot = std::ranges::find(slots, 0, &Slot::broadcast);
    if (slot == slots.end())
        return fail(verbatim("too many streams", 2818));
    slot->broadcast = id;
    // A slot used before still has its appsrc and needs no second one.
    if (!slot->frames)
        inside->open_slot(session->second, *slot);
    request.answer("notifyrtcstreamassignment",
                   {{{"streamid", to_string(slot->ssrc)},
                     {"sclid", to_string(broadcast->second.client)},
                     {"media", to_string(media_of(broadcast->second.kind))}}});
    if (inside->world.clients.at(broadcast->second.client).seat)
        inside->tell(broadcast->second.client, "notifystreamjoined",
                     {{"streamid", to_string(id)},
                      {"clid", to_string(request.sender.id)},
                      {"clname", arg(request.sender.row, "client_nickname")}});
    inside->tell_sound(id);
    // Before the request for a key frame, which needs the studio to exist. If it has been running
    // for others, that request gives the new viewer a picture to begin with.
    inside->paint(id);
    inside->ask_for_key_frame(id);
    return {};
}

Result<> Broadcasts::leave(const Request& request)
{
    const std::int64_t id = num(request.row, "bid");
    if (const auto session = inside->sessions.find(request.sender.id); session != inside->sessions.end())
        for (Slot& slot : session->second.slots)
            if (slot.broadcast == id)
                inside->free_slot(request.sender.id, slot);
    // The broadcast itself goes on, and so does its studio, even when nobody watches any more.
    if (const auto broadcast = inside->broadcasts.find(id);
        broadcast != inside->broadcasts.end() && inside->world.clients.at(broadcast->second.client).seat)
        inside->tell(broadcast->second.client, "notifystreamleft",
                     {{"streamid", to_string(id)}, {"clid", to_string(request.sender.id)}});
    return {};
}

Result<> Broadcasts::list(const Request& request)
{
    inside->tell_list(request.sender);
    return {};
}

Result<> Broadcasts::describe(const Request& request)
{
    const int client = request.sender.id;
    if (arg(request.row, "mode") != "offer")
        return {};
    // Later offers of the same client go to the session it has.
    if (!inside->sessions.contains(client))
        inside->open_session(client);
    Session& session = inside->sessions.at(client);
    if (!session.transport->own())
        return fail(verbatim(session.transport->own().error().words, 2819));
    session.offer = read_offer(arg(request.row, "sdp"));
    // Starts after the sections already answered. If the first offer has audio, audio and a video
    // that the client only receives, the second section gets the sound's SSRC and the third a
    // slot; a later offer with four sections adds just the fourth.
    for (std::size_t at = session.own.size(); at < session.offer.sections.size(); ++at) {
        const Section& theirs = session.offer.sections[at];
        // A client may begin to send sound later.
        Section own{.receives = theirs.kind == "audio" || theirs.sends};
        // What the client only receives is a place for what others show. One sound is enough, in the second section.
        own.sends = theirs.kind == "video" ? !theirs.sends : at == 1;
        if (own.sends && theirs.kind == "audio") {
            own.ssrc = session.sound = ++inside->last_ssrc;
        } else if (own.sends) {
            own.ssrc = ++inside->last_ssrc;
            session.slots.push_back({.ssrc = own.ssrc});
        }
        session.own.push_back(own);
    }
    request.answer(
        "notifyrtcsessiondescription",
        {{{"mode", "answer"}, {"sdp", write_answer(session.offer, session.own, *session.transport->own())}}});
    // Later offers are answered and end here, because the transport must be started only once.
    if (std::exchange(session.is_started, true))
        return {};
    session.transport->start(session.offer.remote);
    session.transport->gather(false);
    // After the start, in the order in which they came.
    for (const std::string& candidate : session.early_candidates)
        session.transport->add_candidate(candidate);
    return {};
}

Result<> Broadcasts::add_candidate(const Request& request)
{
    const std::string& candidate = arg(request.row, "candidate");
    const auto session = inside->sessions.find(request.sender.id);
    if (candidate.empty() || session == inside->sessions.end())
        return {};
    if (session->second.is_started)
        session->second.transport->add_candidate(candidate);
    else
        session->second.early_candidates.push_back(candidate);
    return {};
}

Result<> Broadcasts::reset(const Request& request)
{
    // The own session goes first, so that ending the broadcasts sends news of freed slots to other
    // viewers only.
    inside->sessions.erase(request.sender.id);
    for (Picture kind : {Picture::Camera, Picture::Screen})
        if (const std::int64_t id = inside->find(request.sender.id, kind))
            inside->end(inside->broadcasts.find(id));
    inside->tell_channel_of(request.sender.id);
    return {};
}

bool Broadcasts::is_elsewhere() const
{
    return inside->is_elsewhere;
}

// Makes a plain function of a member function, as the table needs. The Broadcasts is taken from
// the request's world at each call, so one table serves any number of worlds. When broadcasts are
// left to others, the command succeeds without effect.
template <Result<> (Broadcasts::*run)(const Request&)> static Result<> at_broadcasts(const Request& request)
{
    if (request.world.part<Broadcasts>().is_elsewhere())
        return {};
    return (request.world.part<Broadcasts>().*run)(request);
}

static Result<> pass_plugin_command(const Request& request)
{
    // Starts from the sender's details and takes over just two fields of the request, so nothing
    // else that it contains is passed on.
    Row command = request.invoker();
    for (const char* property : {"name", "data"})
        command[property] = arg(request.row, property);
    request.world.tell_all("notifyplugincmd", command, request.sender.channel);
    return {};
}

// Configuring is accepted and changes nothing. Plugin commands do not go through at_broadcasts, so
// they work even when broadcasts are left to others.
const std::vector<Known> video_commands = {
    {"broadcastvideo", at_broadcasts<&Broadcasts::start>},
    {"broadcastvideoconfigure", [](const Request&) { return Result<>(); }},
    {"broadcastvideojoin", at_broadcasts<&Broadcasts::join>},
    {"broadcastvideoleave", at_broadcasts<&Broadcasts::leave>},
    {"requeststreaminfo", at_broadcasts<&Broadcasts::list>},
    {"rtcsessiondescribe", at_broadcasts<&Broadcasts::describe>},
    {"rtcicecandidate", at_broadcasts<&Broadcasts::add_candidate>},
    {"rtcsessionreset", at_broadcasts<&Broadcasts::reset>},
    {"plugincmd", pass_plugin_command},
};

} // namespace orvane_yorn::standin
