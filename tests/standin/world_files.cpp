// The commands about files. The contents go through the file port.
#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "protocol/hash.hpp"
#include "standin/world_commands.hpp"

#include <fmt/format.h>

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// Shared by deleting, renaming and downloading, so that they answer a missing file alike.
const Error not_found = verbatim("file not found", 2051);

// Makes one path of folder and name, without doubled slashes or one at the end, which is the form
// that the keys of stored are compared in. "/a/" with "b" gives "/a/b", "/a" with an empty name
// gives "/a", and the root stays "/". A name that begins with a slash replaces the folder.
std::string joined(const std::string& folder, const std::string& name)
{
    std::string path = name.starts_with('/') ? name : folder + "/" + name;
    // Repeated because one pass can leave a pair behind: "///" becomes "//" first and "/" after
    // that.
    while (path.contains("//"))
        path = replace_all(path, "//", "/");
    return path.size() > 1 && path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
}

// Icons lie in a folder, but are called "/icon_7"; everybody's own avatar is "/avatar".
std::string stored_path(const Request& request, const std::string& path)
{
    // Only channel 0 has these special names; elsewhere "/icon_7" is an ordinary file. Here it
    // becomes "/icons/icon_7", the path under which put_icon stores it.
    if (request.number("cid") != 0)
        return path;
    if (path.starts_with("/icon_"))
        return "/icons" + path;
    if (path == "/avatar" || path == "/avatar_")
        return "/avatar_" + avatar_name(arg(request.sender.row, "client_unique_identifier"));
    return path;
}

Files::Place place(const Request& request)
{
    // The name is joined before it is translated, because stored_path looks for names that begin
    // with a slash.
    return {request.number("cid"), stored_path(request, joined(arg(request.row, "path"), arg(request.row, "name")))};
}

// Each command in this file asks this first. Channel 0 needs neither a channel nor a password, and
// an empty password leaves a channel open.
Result<> may_enter(const Request& request)
{
    const int channel = request.number("cid");
    if (channel == 0)
        return {};
    if (!request.world.channels.contains(channel))
        return fail(verbatim("invalid channelID", 768));
    if (const std::string& password = request.world.channels.at(channel).password;
        !password.empty() && arg(request.row, "cpw") != password)
        return fail(verbatim("invalid channel password", 781));
    return {};
}

Result<> list_files(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return entry;
    const std::string folder = joined(arg(request.row, "path"), "");
    const int channel = request.number("cid");
    const Row heading = {{"cid", to_string(channel)}, {"path", folder}};
    Rows rows;
    for (const auto& [where, file] : request.world.files.stored) {
        const std::size_t slash = where.path.rfind('/');
        // Compares the part before the last slash with the folder: "/docs/a.txt" lies in "/docs".
        // For "/a.txt" that slash is at 0, and taking at least one character gives the root "/".
        // Files further down do not match, so only direct entries are listed.
        if (where.channel != channel || where.path.substr(0, std::max<std::size_t>(slash, 1)) != folder)
            continue;
        rows.push_back({{"name", where.path.substr(slash + 1)},
                        {"size", to_string(file.bytes.size())},
                        {"datetime", to_string(file.changed)},
                        {"type", file.folder ? "0" : "1"}});
    }
    if (rows.empty())
        return fail(verbatim("database empty result set", 1281));
    // The channel and path stand only in the first row, which is why an empty listing has to be
    // refused before this.
    rows.front().insert(heading.begin(), heading.end());
    // The listing comes after the command's answer.
    request.world.afterwards.push_back([request, rows, heading] {
        request.answer("notifyfilelist", rows);
        request.answer("notifyfilelistfinished", {heading});
    });
    return {};
}

Result<> make_folder(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return entry;
    // An empty folder makes the name absolute: "new" becomes "/new".
    const Files::Place where{request.number("cid"), joined("", arg(request.row, "dirname"))};
    if (request.world.files.stored.contains(where))
        return fail(verbatim("file already exists", 2050));
    request.world.files.stored[where] = {.folder = true, .bytes = "", .changed = now_ms() / 1000};
    return {};
}

Result<> delete_file(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return entry;
    const Files::Place gone = place(request);
    // Takes a folder's contents along with it. The added slash keeps neighbours apart: deleting
    // "/a" removes "/a/x" but not "/ab".
    const auto erased = std::erase_if(request.world.files.stored, [&](const auto& entry) {
        const auto& [where, file] = entry;
        return where.channel == gone.channel && (where.path == gone.path || where.path.starts_with(gone.path + "/"));
    });
    return erased > 0 ? Result<>() : fail(not_found);
}

Result<> rename_file(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return entry;
    auto& stored = request.world.files.stored;
    const int channel = request.number("cid");
    const std::string from = joined("", arg(request.row, "oldname")), to = joined("", arg(request.row, "newname"));
    if (!stored.contains({channel, from}))
        return fail(not_found);
    if (stored.contains({channel, to}))
        return fail(verbatim("file already exists", 2050));
    // Goes over a copy, since the loop adds and erases entries of the map itself.
    for (const auto& [where, file] : std::map(stored))
        if (where.channel == channel && (where.path == from || where.path.starts_with(from + "/"))) {
            // Only the front of the path changes: renaming "/a" to "/b" makes "/b/x.txt" of
            // "/a/x.txt". For the entry itself the rest is empty.
            stored[{channel, to + where.path.substr(from.size())}] = file;
            stored.erase(where);
        }
    return {};
}

// Says no to a transfer in one of two ways. Either the command fails at once, or, with
// refuses_late, it succeeds and the error follows as a status that carries the client's own
// transfer id.
Result<> refuse(const Request& request, const Error& why)
{
    if (!request.world.files.refuses_late)
        return fail(why);
    request.world.afterwards.push_back([request, why] {
        request.answer("notifystatusfiletransfer",
                       {{{"clientftfid", arg(request.row, "clientftfid")},
                         {"status", to_string(why.id)},
                         {"msg", why.words},
                         {"size", "0"}}});
    });
    return {};
}

// Registers the transfer under a fresh random key and tells the client that key and the port. The
// sender's id is kept with the permit. The caller has to fill in direction, place and size.
Result<> permit(const Request& request, std::string_view notification, Files::Permit permit)
{
    Files& files = request.world.files;
    permit.client = request.sender.id;
    permit.clientftfid = arg(request.row, "clientftfid");
    const std::string key = to_hex(random_bytes(16));
    // Has to be built before the permit is moved into the map, as it reads from it. An upload is
    // told where to begin, here 0; a download is told its size.
    const Row start = {{"clientftfid", permit.clientftfid},
                       {"serverftfid", to_string(files.permits.size() + 1)},
                       {"ftkey", key},
                       {"port", to_string(files.port)},
                       {permit.upload ? "seekpos" : "size", to_string(permit.upload ? 0 : permit.size)},
                       {"ip", "0.0.0.0,::"},
                       {"proto", "1"}};
    // Stored before the client hears of the key, so that the key is known when it is used.
    files.permits[key] = std::move(permit);
    // Run at once, the notification comes before the command's answer; queued, it comes after.
    // starts_first chooses between the two orders.
    auto tell = [request, start, name = std::string(notification)] { request.answer(name, {start}); };
    if (files.starts_first)
        tell();
    else
        request.world.afterwards.push_back(tell);
    return {};
}

Result<> begin_upload(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return refuse(request, entry.error());
    // A size that is no unsigned number is refused, and so is each upload while the port is 0.
    const auto size = parse_integer<std::uint64_t>(arg(request.row, "size"));
    if (!size || request.world.files.port == 0)
        return refuse(request, verbatim("invalid parameter", 1538));
    // Only an "overwrite" of exactly "0" protects an existing file.
    if (arg(request.row, "overwrite") == "0" && request.world.files.stored.contains(place(request)))
        return refuse(request, verbatim("file already exists", 2050));
    return permit(request, "notifystartupload", {.upload = true, .place = place(request), .size = *size});
}

Result<> begin_download(const Request& request)
{
    if (Result<> entry = may_enter(request); !entry)
        return refuse(request, entry.error());
    const auto& stored = request.world.files.stored;
    const auto found = stored.find(place(request));
    // A folder is answered like a missing file, as it has no contents to send.
    if (found == stored.end() || found->second.folder || request.world.files.port == 0)
        return refuse(request, not_found);
    return permit(request, "notifystartdownload",
                  {.upload = false, .place = found->first, .size = found->second.bytes.size()});
}

} // namespace

void Files::put(int channel, const std::string& path, std::string bytes)
{
    // Gives each folder on the way an entry, without which list_files would not show it:
    // "/a/b/c.txt" adds "/a" and "/a/b". The search begins at 1 to pass over the leading slash,
    // and try_emplace leaves existing entries as they are.
    for (std::size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
        stored.try_emplace({channel, path.substr(0, slash)}, Stored{true, "", now_ms() / 1000});
    stored[{channel, path}] = {.folder = false, .bytes = std::move(bytes), .changed = now_ms() / 1000};
}

std::uint32_t Files::put_icon(const std::string& png)
{
    // The id is the checksum of the picture, so storing the same picture again gives the same id
    // and path.
    const std::uint32_t id = protocol::crc32(png);
    put(0, fmt::format("/icons/icon_{}", id), png);
    return id;
}

std::string avatar_name(const std::string& unique_id)
{
    std::string name;
    // Each byte becomes two letters from a to p, the high half first: 0x3F has the halves 3 and 15
    // and gives "dp". An identifier that is not valid base64 gives an empty name.
    for (unsigned char byte : from_base64(unique_id).value_or(""))
        name += {char('a' + (byte >> 4)), char('a' + (byte & 15))};
    return name;
}

// No entry lists "cid" for carry_out to check, because 0 is a valid place for files but not a
// channel. may_enter does that check instead.
const std::vector<Known> file_commands = {
    {"ftgetfilelist", list_files}, {"ftcreatedir", make_folder},   {"ftdeletefile", delete_file},
    {"ftrenamefile", rename_file}, {"ftinitupload", begin_upload}, {"ftinitdownload", begin_download},
};

} // namespace orvane_yorn::standin
