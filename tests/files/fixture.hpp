#pragma once
#include "session/fixture.hpp"
#include "standin/direct.hpp"
#include "standin/file_port.hpp"

namespace orvane_yorn::tests {

// The connected session with a stand-in server behind it, whose files move over real sockets. The user is an admin.
struct FilesOfAServer : Session {
    FilesOfAServer()
        : FilesOfAServer(std::make_shared<standin::World>())
    {
    }

    void SetUp() override
    {
        Session::SetUp();
        tab = dial();
        pass(5s);
        // Drops what connecting has written, so that a test sees only the lines it caused itself.
        rig.lines.clear();
    }

    standin::Files& files() { return world->files; }

    std::vector<std::string> listed(const std::string& path = "/")
    {
        std::vector<std::string> names;
        for (const json& entry : rig.get("connection:list-channel-files", {{"channelId", "ch-1"}, {"path", path}}))
            names.push_back(text(entry, "name"));
        return names;
    }

    std::string upload(const fs::path& file, const std::string& path = "/")
    {
        return rig.error_of("connection:upload-channel-file",
                            {{"channelId", "ch-1"}, {"path", path}, {"sourcePath", file.string()}});
    }

    std::string download(const std::string& name, const fs::path& destination, const std::string& path = "/")
    {
        return rig.error_of(
            "connection:download-channel-file",
            {{"channelId", "ch-1"}, {"path", path}, {"name", name}, {"destinationPath", destination.string()}});
    }

    std::vector<std::string> progress() { return seen("connection:on-file-transfer-progress", "status"); }

    const std::shared_ptr<standin::World> world;
    TabRef tab;

private:
    explicit FilesOfAServer(const std::shared_ptr<standin::World>& made)
        : Session([made](orvane_yorn::Setup& setup) {
            // The closure shares ownership of the world, so whoever holds this dialler also keeps
            // the server's state alive.
            setup.dial = [made](App&) { return standin::dial_directly(*made); };
        })
        , world(made)
        , port(*made)
    {
    }

    standin::FilePort port;
};

} // namespace orvane_yorn::tests
