#include "features/audio/recordings.hpp"

#include "base/glib.hpp"
#include "base/system.hpp"
#include "features/app.hpp"
#include "features/audio/audio.hpp"
#include "voice/engine.hpp"

namespace orvane_yorn::features::audio {
namespace {

// Finished recordings that wait for the user to name a file. Half an hour as JSON would block the page for as many
// seconds, so it gets a token.
struct Unsaved {
    struct File {
        std::string token;
        std::shared_ptr<const std::string> bytes;
    };

    // A page that is gone can't say what becomes of its recording, so the oldest give way.
    static constexpr std::size_t most = 3;

    std::deque<File> files;
    int being_made = 0;
};

json answer_with_bytes(std::string_view wav)
{
    std::string text = R"({"data":[)";
    for (unsigned char byte : wav)
        text.append(fmt::format_int(byte).c_str()).push_back(',');
    text.back() = ']';
    return already_written(text += R"(,"empty":false})");
}

// Without waiting for the disk: what the system has taken outlasts the program.
void write_quickly(const std::vector<std::shared_ptr<const std::string>>& recordings)
{
    const char* documents = g_get_user_special_dir(G_USER_DIRECTORY_DOCUMENTS);
    const fs::path folder = fs::path(documents ? documents : g_get_home_dir()) / "Orvane/recordings";
    g_mkdir_with_parents(folder.c_str(), 0777);
    const std::int64_t now = now_ms();
    for (std::size_t at = 0; at < recordings.size(); ++at) {
        const fs::path path = folder / fmt::format("dvk-recording-{}.wav", now + std::int64_t(at));
        Failure failure;
        if (g_file_set_contents_full(path.c_str(), recordings[at]->data(), std::ssize(*recordings[at]),
                                     G_FILE_SET_CONTENTS_NONE, 0666, failure.slot()))
            log::info("[audio] the recording was saved in the documents folder as {}", path.filename().string());
        else
            log::error("[audio] the recording was not saved: {}", failure.text());
    }
}

Reply recording_state(const Ctx& ctx, const json&)
{
    return json{{"recording", engine(*ctx.app).is_recording()}};
}

Reply start_recording(const Ctx& ctx, const json&)
{
    engine(*ctx.app).start_recording();
    return recording_state(ctx, {});
}

Task<Reply> stop_recording(Ctx ctx, json payload)
{
    Unsaved& unsaved = ctx.app->part<Unsaved>();
    if (const std::optional<std::string> token = opt_text(payload, "recording")) {
        std::erase_if(unsaved.files, [&](const Unsaved::File& file) { return file.token == token; });
        co_return json{{"empty", true}};
    }
    std::string wav;
    if (auto recording = engine(*ctx.app).stop_recording(); recording && !boolean(payload, "discard")) {
        ++unsaved.being_made;
        wav = co_await on(ctx.app->pool, [recording] { return recording->take_wav(); });
        --unsaved.being_made;
    }
    if (wav.empty())
        co_return json{{"empty", true}};
    if (!boolean(payload, "keep"))
        co_return co_await on(ctx.app->pool, [wav = std::move(wav)] { return answer_with_bytes(wav); });

    auto& files = unsaved.files;
    if (files.size() == Unsaved::most)
        files.pop_front();
    files.push_back({random_uuid(), std::make_shared<const std::string>(std::move(wav))});
    co_return json{{"empty", false}, {"recording", files.back().token}};
}

} // namespace

bool has_unsaved_recording(App& app)
{
    const Unsaved& unsaved = app.part<Unsaved>();
    return unsaved.being_made > 0 || !unsaved.files.empty();
}

Task<> rescue_recordings(App* app)
{
    if (!has_recording(*app))
        co_return;
    Unsaved& unsaved = app->part<Unsaved>();
    while (unsaved.being_made > 0)
        co_await sleep(50ms);
    std::vector<std::shared_ptr<const std::string>> recordings;
    for (const Unsaved::File& file : unsaved.files)
        recordings.push_back(file.bytes);
    co_await on(app->pool, [running = engine(*app).stop_recording(), recordings = std::move(recordings)]() mutable {
        if (std::string wav = running ? running->take_wav() : ""; !wav.empty())
            recordings.push_back(std::make_shared<const std::string>(std::move(wav)));
        write_quickly(recordings);
    });
}

Task<Result<>> save_recording(App* app, std::string token, std::string path)
{
    auto& files = app->part<Unsaved>().files;
    const auto found = std::ranges::find(files, token, &Unsaved::File::token);
    if (found == files.end())
        co_return invalid_value("recording");
    auto write = [path, bytes = found->bytes] { return store::write_chosen_file(path, *bytes); };
    Result<> written = co_await on(app->pool, std::move(write));
    if (written)
        std::erase_if(files, [&](const Unsaved::File& file) { return file.token == token; });
    co_return written;
}

const Commands recording_commands = {
    {"voice:start-recording", start_recording},
    {"voice:stop-recording", stop_recording},
    {"voice:is-recording", recording_state},
};

} // namespace orvane_yorn::features::audio
