/*
 * Keeps each recording as a draft, in memory and as a growing copy on disk, until it is saved or
 * discarded. start_recording makes the draft and spawns keep_copying, which writes what is new
 * every second; stop_recording hands out the bytes, keeps the draft under its token, or drops it.
 * Disk work runs in the pool, while the drafts themselves are changed between those waits. Each
 * draft's gate keeps its writes and the removal of its copy apart. Copies that outlive a run are
 * moved to the documents folder by take_rescued, and rescue_recordings does the same for the
 * drafts at an end without questions.
 */
#include "features/audio/commands.hpp"

#include "base/glib.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "voice/engine.hpp"
#include "voice/wav.hpp"

#include <set>

namespace orvane_yorn::features::audio {
namespace {

// A recording until the user has saved or discarded it. The program may end at any moment, without time for a goodbye,
// so a copy on the disk grows with it.
struct Draft {
    // For the page, through which half an hour as JSON would take many seconds.
    const std::string token;
    const fs::path copy;
    // Shared with the engine, which may still be adding to it while the copy is written.
    const std::shared_ptr<const voice::Recording> recording;
    // How many bytes of the WAV, header included, the copy already covers.
    std::size_t copied = 0;
    // Set before the gate is entered, so that a copy under way stops after its present piece.
    bool is_settled = false;
    // So that a full disk is logged once and not every second.
    bool has_failed = false;
    // Whoever writes or removes the copy holds this.
    Gate disk{};
};
using DraftRef = std::shared_ptr<Draft>;

struct Drafts {
    // A page that is gone can't say what becomes of its recording, so the oldest give way. Their copies are found at
    // the next start.
    static constexpr std::size_t most = 4;

    // Oldest first. A draft that gave way is still held by its keep_copying until the copy is
    // whole.
    std::vector<DraftRef> all;
};

const std::string rescued_document = "rescued-recordings.json";

fs::path folder_of_copies(const App& app)
{
    return app.store.folder() / "recordings";
}

// Takes a pointer to a member, so the same search goes by token or by recording. Null when no
// draft matches.
DraftRef find(App& app, const auto& member, const auto& value)
{
    const auto& all = app.part<Drafts>().all;
    const auto found =
        std::ranges::find(all, value, [&](const DraftRef& draft) { return std::invoke(member, *draft); });
    return found == all.end() ? nullptr : *found;
}

// Whether the copy has all that was recorded so far.
Task<bool> copy_what_is_new(App* app, DraftRef draft)
{
    // Held to the end, so a second caller goes on where the first stopped and doesn't write the
    // same bytes.
    const Gate::Pass pass = co_await draft->disk.enter();
    const voice::Recording& recording = *draft->recording;
    if (recording.is_silent)
        draft->copied = recording.wav.size(); // a file reads as zeros where nothing was written
    // Size and flag are read anew after each piece, as the recording may have grown or been
    // settled during the write.
    while (draft->copied < recording.wav.size() && !draft->is_settled) {
        // The piece is a copy, so the pool's thread doesn't read a string that may grow meanwhile.
        // It has at most 1,048,576 bytes: 2,500,000 new bytes go in three pieces, the last of
        // 402,848.
        const std::string piece = recording.wav.substr(draft->copied, 1 << 20);
        const std::size_t end = draft->copied + piece.size();
        // Sound first, then the header with the new length. If the program ends between the two,
        // the header of a later piece still tells the earlier, shorter length.
        auto write = [path = draft->copy, at = draft->copied, piece, end]() -> Result<> {
            TRY(store::write_at(path, at, piece));
            return store::write_at(path, 0, voice::dsp::wav_header(voice::dsp::samples_in_wav(end)));
        };
        if (const Result<> written = co_await on(app->pool, std::move(write)); !written) {
            if (!std::exchange(draft->has_failed, true))
                log::warn("[audio] the recording's copy can't be written: {}", i18n::plain(written.error()));
            // The count wasn't moved on, so the next attempt begins with the same piece.
            co_return false;
        }
        draft->copied = end;
    }
    co_return true;
}

Task<> keep_copying(App* app, DraftRef draft)
{
    for (bool is_whole = false; !is_whole && !draft->is_settled;) {
        co_await sleep(1s);
        // Asked before copying. If it were asked afterwards, sound added between the last piece
        // and the end could be missed, and the loop would stop with an incomplete copy.
        const bool is_over = engine(*app).recording() != draft->recording;
        is_whole = co_await copy_what_is_new(app, draft) && is_over;
    }
}

// It has been saved or discarded.
Task<> settle(App* app, DraftRef draft)
{
    // The order matters: the flag stops the copying, the gate waits for a piece still being
    // written, and only then is the file removed. Otherwise a late write could bring it back.
    draft->is_settled = true;
    std::erase(app->part<Drafts>().all, draft);
    const Gate::Pass pass = co_await draft->disk.enter();
    co_await on(app->pool, [path = draft->copy] {
        // A recording that stayed silent never got a copy, so a missing file is no failure.
        std::error_code ignored;
        fs::remove(path, ignored);
    });
}

// Writes the JSON by hand, as a value for each byte would be costly. The bytes 82 and 73 give
// {"data":[82,73],"empty":false}.
json answer_with_bytes(std::string_view wav)
{
    std::string text = R"({"data":[)";
    for (unsigned char byte : wav)
        text.append(fmt::format_int(byte).c_str()).push_back(',');
    // Turns the last comma into the closing bracket, which needs at least one byte in the
    // recording.
    text.back() = ']';
    return already_written(text += R"(,"empty":false})");
}

fs::path place_among_documents(const fs::path& copy)
{
    // GLib answers null when no documents folder is set, and the home folder serves then.
    const char* documents = g_get_user_special_dir(G_USER_DIRECTORY_DOCUMENTS);
    const fs::path folder = fs::path(documents ? documents : g_get_home_dir()) / "Orvane/recordings";
    g_mkdir_with_parents(folder.c_str(), 0777);
    return folder / copy.filename();
}

// Each of these answers the new path, or nothing.
fs::path move_quickly(const fs::path& copy)
{
    fs::path place = place_among_documents(copy);
    std::error_code problem;
    // A rename works only within one file system, and there it takes no time for the sound itself.
    // An existing file of that name is replaced.
    fs::rename(copy, place, problem);
    return problem ? fs::path() : place;
}

fs::path move_to_documents(const fs::path& copy)
{
    if (fs::path moved = move_quickly(copy); !moved.empty())
        return moved;
    // The rename failed, perhaps because the documents lie on another disk, so the bytes are
    // copied.
    fs::path place = place_among_documents(copy);
    std::error_code problem, ignored;
    fs::copy_file(copy, place, fs::copy_options::overwrite_existing, problem);
    // Removes what must not remain: the partial file after a failure, the old copy after a
    // success.
    fs::remove(problem ? place : copy, ignored);
    if (problem)
        log::error("[audio] a recording stays in {}: {}", copy.string(), problem.message());
    return problem ? fs::path() : place;
}

// Without waiting for the disk: what the system has taken outlasts the program.
fs::path write_quickly(const Draft& draft)
{
    fs::path place = place_among_documents(draft.copy);
    const std::string& wav = draft.recording->wav;
    Failure failure;
    // Writes from memory, because the copy lacks something when this is called. The copy goes only
    // once this has succeeded.
    if (g_file_set_contents_full(place.c_str(), wav.data(), std::ssize(wav), G_FILE_SET_CONTENTS_NONE, 0666,
                                 failure.slot())) {
        std::error_code ignored;
        fs::remove(draft.copy, ignored);
        return place;
    }
    log::error("[audio] the recording was not saved: {}", failure.text());
    return {};
}

Reply recording_state(const Ctx& ctx)
{
    const auto recording = engine(*ctx.app).recording();
    json state = {{"recording", recording != nullptr}};
    // The length comes from the size of the WAV: its samples divided by the samples in a
    // millisecond.
    if (recording)
        state["milliseconds"] = voice::dsp::samples_in_wav(recording->wav.size()) / voice::dsp::samples_per_ms;
    return state;
}

Reply start_recording(const Ctx& ctx)
{
    App& app = *ctx.app;
    // A recording that still runs is given up together with its copy when a new one starts.
    if (const auto earlier = engine(app).recording())
        if (DraftRef draft = find(app, &Draft::recording, earlier))
            app.tasks.spawn(settle(&app, draft));
    auto& drafts = app.part<Drafts>().all;
    // With four drafts kept, a fifth pushes out the first. Only the list lets go of it; its file
    // isn't touched.
    if (drafts.size() == Drafts::most)
        drafts.erase(drafts.begin());
    const fs::path copy = folder_of_copies(app) / fmt::format("dvk-recording-{}.wav", now_ms());
    drafts.push_back(std::make_shared<Draft>(random_uuid(), copy, engine(app).start_recording()));
    app.tasks.spawn(keep_copying(&app, drafts.back()));
    return json{{"recording", true}};
}

Task<Reply> stop_recording(Ctx ctx, json payload)
{
    const json nothing = {{"empty", true}};
    const std::optional<std::string> token = opt_text(payload, "recording");
    // A token means a recording kept earlier, so the one that may be running now isn't stopped.
    const auto recording = token ? nullptr : engine(*ctx.app).stop_recording();
    const DraftRef draft = token ? find(*ctx.app, &Draft::token, *token) : find(*ctx.app, &Draft::recording, recording);
    if (!draft)
        co_return nothing;
    // A token here discards the kept recording. It has to be tested first, since the recording is
    // null in that case and must not be read.
    if (token || boolean(payload, "discard") || recording->is_silent) {
        co_await settle(ctx.app, draft);
        co_return nothing;
    }
    // The draft stays in the list, where save_recording finds it by this token.
    if (boolean(payload, "keep"))
        co_return json{{"empty", false}, {"recording", draft->token}};
    // Turning the bytes into text takes long for a long recording, so it is done off the core
    // thread.
    json answer = co_await on(ctx.app->pool, [recording] { return answer_with_bytes(recording->wav); });
    co_await settle(ctx.app, draft);
    co_return answer;
}

// Tells once of each recording that an earlier run couldn't ask about.
Task<Reply> take_rescued(Ctx ctx)
{
    App& app = *ctx.app;
    // The copies of this run's drafts are still being written or waiting for an answer, and must
    // not be moved. Their paths are gathered here because the pool has no business with the list.
    std::set<fs::path> own;
    for (const DraftRef& draft : app.part<Drafts>().all)
        own.insert(draft->copy);
    json paths = co_await on(app.pool, [folder = folder_of_copies(app), own = std::move(own)] {
        json moved = json::array();
        // A folder that doesn't exist yet gives an empty walk instead of an exception.
        std::error_code ignored;
        for (const auto& entry : fs::directory_iterator(folder, ignored))
            if (!own.contains(entry.path()))
                if (const fs::path path = move_to_documents(entry.path()); !path.empty())
                    moved.push_back(valid_utf8(path.string()));
        return moved;
    });
    const json stored = app.store.read(rescued_document);
    // Adds what rescue_recordings had already moved, whose files are no longer among the copies.
    for (const json& path : member(stored, "paths"))
        if (path.is_string())
            paths.push_back(path);
    // Emptied, so that the next call doesn't name the same paths again.
    if (!stored.is_null())
        app.store.write(rescued_document, json::object());
    co_return paths;
}

} // namespace

bool has_recording(App& app)
{
    return !app.part<Drafts>().all.empty();
}

Task<> rescue_recordings(App* app)
{
    if (!has_recording(*app))
        co_return;
    // Stopped first, so that nothing is added while the copies are completed.
    engine(*app).stop_recording();
    json paths = json::array();
    // The list is taken out whole, since other code may change it during the waits in this loop.
    for (const DraftRef& draft : std::exchange(app->part<Drafts>().all, {})) {
        // Decides how the recording is saved: a complete copy only needs a rename, an incomplete
        // one is written from memory.
        const bool is_whole = co_await copy_what_is_new(app, draft);
        if (draft->recording->is_silent)
            continue;
        // From another disk it is moved at the next start, when there is time.
        auto save = [draft, is_whole] { return is_whole ? move_quickly(draft->copy) : write_quickly(*draft); };
        if (const fs::path path = co_await on(app->pool, save); !path.empty())
            paths.push_back(valid_utf8(path.string()));
    }
    if (!paths.empty())
        app->store.write(rescued_document, {{"paths", paths}});
}

Task<Result<>> save_recording(App* app, std::string token, std::string path)
{
    const DraftRef draft = find(*app, &Draft::token, token);
    if (!draft)
        co_return invalid_value("recording");
    // Writes what is in memory, so saving works even when the copy on disk failed.
    auto write = [path, draft] { return store::write_chosen_file(path, draft->recording->wav); };
    Result<> written = co_await on(app->pool, std::move(write));
    if (written)
        co_await settle(app, draft);
    co_return written;
}

const Commands recording_commands = {
    {"voice:start-recording", start_recording},
    {"voice:stop-recording", stop_recording},
    {"voice:is-recording", recording_state},
    {"voice:take-rescued-recordings", take_rescued},
};

} // namespace orvane_yorn::features::audio
