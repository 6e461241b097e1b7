/*
 * Moves files into and out of a channel's folder and tells the windows how far each has got. A
 * transfer is first agreed with the server through ft_init; only then does begin_progress give it
 * an id and send the first event. The transfer reports through the callback that telling makes,
 * and end_progress sends the last event and builds the reply. Coroutine and callback share one
 * Progress. The two commands log failures, whereas upload_file leaves that to its caller.
 */
#include "features/app.hpp"
#include "features/chosen_paths.hpp"
#include "features/files/channel_files.hpp"
#include "features/files/commands.hpp"
#include "features/files/local_file.hpp"
#include "features/files/remote.hpp"
#include "link/refusals.hpp"
#include "session/event_log.hpp"

// The transfers that the user starts and watches.
namespace orvane_yorn::features::files {
namespace {

// One transfer as the user sees it: the payload of "connection:on-file-transfer-progress".
struct Progress {
    json payload(std::string_view status, const std::string& error) const
    {
        // A total of zero can't be divided by, so such a file stands at 0 until it is finished and
        // then at 1. Otherwise 512 of 2048 bytes give 0.25, sent as 25 percent. The min below
        // keeps a transfer that moves more than was announced at 100.
        const double share =
            total_bytes == 0 ? double(status == "finished") : double(bytes_transferred) / double(total_bytes);
        json event = {{"bytesTransferred", bytes_transferred},
                      {"connectionId", connection_id},
                      {"direction", direction},
                      {"id", id},
                      {"name", name},
                      {"path", path},
                      {"percent", int(std::round(std::min(share, 1.0) * 100))},
                      {"status", status},
                      {"totalBytes", total_bytes}};
        add_known(event, {{"error", error}});
        return event;
    }

    std::string name;
    std::string path;
    std::string connection_id;
    // A view, so its text must outlive the transfer; the callers pass literals.
    std::string_view direction; // "upload" or "download"
    std::uint64_t id = 0;
    std::uint64_t total_bytes = 0;
    // Follows the callback while the transfer runs; end_progress sets it to the total after a
    // success.
    std::uint64_t bytes_transferred = 0;
};

void tell(App* app, const Progress& progress, std::string_view status, const std::string& error = {})
{
    app->emit("connection:on-file-transfer-progress", progress.payload(status, error));
}

// The callback holds the Progress by shared pointer, so it stays alive as long as the callback
// does. The number it gets must be the total so far, not the step since the last call, because it
// replaces the old one.
transfer::OnProgress telling(App* app, const std::shared_ptr<Progress>& progress)
{
    return [app, progress](std::uint64_t moved) {
        progress->bytes_transferred = moved;
        tell(app, *progress, "running");
    };
}

// Called once the server has agreed, so a refused transfer gets no id and sends no events. The
// first event stands at 0 bytes and lets a window show the transfer before the first callback.
std::shared_ptr<Progress> begin_progress(const Ctx& ctx, std::string_view direction, const Place& place,
                                         const std::string& name, std::uint64_t size)
{
    auto progress = std::make_shared<Progress>(Progress{.name = name,
                                                        .path = paths::remote_path(place.dir, name),
                                                        .connection_id = ctx.tab->id,
                                                        .direction = direction,
                                                        .id = next_transfer_id(*ctx.app),
                                                        .total_bytes = size});
    tell(ctx.app, *progress, "running");
    return progress;
}

// The one last event, and what else the user notices of the end.
Reply end_progress(const Ctx& ctx, Progress& progress, const Result<>& outcome, std::string_view done)
{
    // The byte count stays where the last callback left it, so the error event shows how far the
    // transfer came. The same error goes into the reply.
    if (!outcome) {
        tell(ctx.app, progress, "error", ctx.app->texts.t(outcome.error()));
        return fail(outcome.error());
    }
    // The last callback need not have reported the last byte; with this the final event says 100
    // percent.
    progress.bytes_transferred = progress.total_bytes;
    tell(ctx.app, progress, "finished");
    ctx.tab->emit_own("connection:on-sound-event", {{"key", fmt::format("file.{}.finished", progress.direction)}});
    ctx.tab->log(ctx.app->t(done, {{"name", session::without_client_links(progress.name)}}));
    return nullptr;
}

// The window that asked may have gone, and others may have been promised that file. Whether one that is taken may be
// replaced is still a question.
Reply logged(const Ctx& ctx, std::string_view failure, const std::string& name, Reply outcome)
{
    // A success passes without an entry here, as end_progress has already logged it. The outcome
    // goes back unchanged either way.
    if (!outcome && !link::is_taken_file(outcome.error()))
        ctx.tab->log(
            ctx.app->t(failure,
                       {{"name", session::without_client_links(name)}, {"error", ctx.app->texts.t(outcome.error())}}),
            session::Level::Warn);
    return outcome;
}

Task<Result<transfer::Source>> open_source(App* app, std::string path)
{
    // Opening can block on the disk, so it runs on the pool, with the lambda's own copy of the
    // path.
    auto open = [path] { return store::SourceFile::open(path); };
    store::SourceFile file = CO_TRY(co_await on(app->pool, open));
    co_return transfer::Source{std::make_shared<store::SourceFile>(std::move(file)), ""};
}

Task<Reply> upload_channel_file(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    const std::string path = text(payload, "sourcePath");
    const bool replaces = boolean(payload, "replaces", true);
    std::string name = paths::local_basename(path);
    transfer::Source source;
    // Bytes in the payload win over sourcePath, which then only names the file when "name" is
    // missing.
    if (carries_bytes(payload, "data")) {
        name = paths::local_basename(opt_text(payload, "name").value_or(path));
        source.bytes = payload_bytes(payload, "data");
        if (name.empty())
            co_return fail("error.fileNameInvalid");
    } else if (path.empty()) {
        co_return fail("error.fileNotGiven");
    } else {
        source = CO_TRY(co_await open_source(ctx.app, path_named(*ctx.app, path)));
    }
    // What failed above went back in the reply alone; from here on a failure is logged as well.
    Reply sent = co_await upload_file(ctx, place, name, std::move(source), replaces);
    co_return logged(ctx, "channelFiles.uploadFailed", name, std::move(sent));
}

Task<Reply> download_file(Ctx ctx, Place place, std::string name, transfer::Destination destination)
{
    const FtPath file = paths::resolve_args(place.dir, name);
    // A refusal leaves here without a progress event, and download_channel_file still logs it.
    const FtInfo info = CO_TRY(
        co_await ft_init(ctx.app, ctx.tab, {"ftinitdownload"}, download_attempts(place.channel, file, place.password)));
    // The size is the one that ft_init brought back, and both the percent and the download go by
    // it.
    const auto progress = begin_progress(ctx, "download", place, name, info.size);
    const Result<> received =
        co_await transfer::download(ctx.app, info.endpoint, info.size, destination, telling(ctx.app, progress));
    co_return end_progress(ctx, *progress, received, "event.fileDownloaded");
}

Task<Reply> download_channel_file(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    const std::string name = text(payload, "name");
    const transfer::Destination destination{path_named(*ctx.app, text(payload, "destinationPath")),
                                            boolean(payload, "replaces", true)};
    if (name.empty() || destination.path.empty())
        co_return fail("error.invalid", {{"detail", "Ungültige Anfrage"}});
    co_return logged(ctx, "channelFiles.downloadFailed", name, co_await download_file(ctx, place, name, destination));
}

} // namespace

Task<Reply> upload_file(Ctx ctx, Place place, std::string name, transfer::Source source, bool replaces)
{
    // Read before the source is moved into the transfer below.
    const std::uint64_t size = source.size();
    // Refused before the server is asked for anything.
    if (size == 0)
        co_return fail("error.fileEmpty");
    const FtPath file = paths::resolve_for_channel(place.channel, place.dir, name);
    const FtInfo info = CO_TRY(co_await ft_init(ctx.app, ctx.tab, {"ftinitupload"},
                                                upload_attempts(file, place.channel, place.password, size, replaces)));
    const auto progress = begin_progress(ctx, "upload", place, name, size);
    auto sending = transfer::upload(info.endpoint, std::move(source), telling(ctx.app, progress));
    // The transfer is handed over together with info, and the verdict on both is what end_progress
    // reports.
    const Result<> taken = co_await upload_verdict(info, std::move(sending));
    // Comes before the last event, so that a window which lists the folder again on "finished"
    // asks with the new count. A failed upload is counted too, as it may have got as far as
    // changing the folder.
    files_changed(*ctx.tab);
    co_return end_progress(ctx, *progress, taken, "event.fileUploaded");
}

const Commands transfer_commands = {
    {"connection:download-channel-file", download_channel_file},
    {"connection:upload-channel-file", upload_channel_file},
};

} // namespace orvane_yorn::features::files
