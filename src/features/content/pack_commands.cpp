/*
 * Answers the commands on sound packs. Most handlers take what they need from the payload, wrap
 * one piece of work on SoundPacks in a lambda and await it through in_turn. CO_TRY ends a handler
 * at the first failure, so an event is emitted only after the work succeeded. The table at the end
 * ties the command names to the handlers.
 */
#include "base/text.hpp"
#include "features/content/commands.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::content {
namespace {

Task<Reply> list_imported_packs(Ctx ctx)
{
    auto list = [](const SoundPacks& packs) -> Reply {
        return list_of(packs.list(), [](const ImportedPack& pack) { return to_json(pack); });
    };
    return in_turn<SoundPacks>(ctx.app, list);
}

Task<Reply> get_active_pack(Ctx ctx)
{
    return in_turn<SoundPacks>(ctx.app, [](const SoundPacks& packs) { return Reply(to_json(packs.active())); });
}

Task<Reply> set_active_pack(Ctx ctx, json payload)
{
    auto choose = [id = id_text(payload, "id")](const SoundPacks& packs) { return packs.set_active(id); };
    const std::string id = CO_TRY(co_await in_turn<SoundPacks>(ctx.app, choose));
    // Sends the id that set_active returned, which is also the one in the reply, and not the id
    // from the payload.
    ctx.emit("soundpack:on-active-changed", {{"id", id}});
    co_return json{{"ok", true}, {"id", id}};
}

Task<Reply> import_pack(Ctx ctx, json payload)
{
    desktop::FileDialog dialog{.title = ctx.app->t("extensions.importPackTitle"),
                               .filters = {{"TeamSpeak / Soundpack", {"zip", "ts3_soundpack", "ini", "json", "wav"}},
                                           {ctx.app->t("common.allFiles"), {"*"}}}};
    const fs::path path = CO_TRY(co_await file_to_import(ctx, payload, std::move(dialog)));
    auto import = [path](const SoundPacks& packs) { return packs.import(path); };
    const ImportedPack pack = CO_TRY(co_await in_turn<SoundPacks>(ctx.app, import));
    co_return to_import_json(pack);
}

Task<Reply> delete_pack(Ctx ctx, json payload)
{
    // Removes the pack and asks for the active one in the same piece of work, so the id belongs to
    // the state after the removal. The event goes out even if another pack was active.
    auto remove = [id = id_text(payload, "id")](const SoundPacks& packs) -> Result<std::string> {
        TRY(packs.remove(id));
        return packs.active().id;
    };
    const std::string active = CO_TRY(co_await in_turn<SoundPacks>(ctx.app, remove));
    ctx.emit("soundpack:on-active-changed", {{"id", active}});
    co_return ok();
}

Task<Reply> create_pack(Ctx ctx, json payload)
{
    auto create = [name = text(payload, bare)](const SoundPacks& packs) { return packs.create(name); };
    const ImportedPack pack = CO_TRY(co_await in_turn<SoundPacks>(ctx.app, create));
    // The reply is what `opened` gives for the new folder, with the pack's id added.
    json reply = opened(*ctx.app, pack.folder);
    reply["id"] = pack.id;
    co_return reply;
}

Task<Reply> open_pack_folder(Ctx ctx)
{
    const fs::path root = SoundPacks{ctx.app->store.folder()}.root();
    CO_TRY(co_await windows::open_folder(*ctx.app, root));
    // JSON text must be UTF-8, while a path may hold other bytes.
    co_return json{{"ok", true}, {"path", valid_utf8(root.string())}};
}

} // namespace

const Commands pack_commands = {
    {"soundpack:list-imported", list_imported_packs}, {"soundpack:get-active", get_active_pack},
    {"soundpack:set-active", set_active_pack},        {"soundpack:import", import_pack},
    {"soundpack:delete-imported", delete_pack},       {"soundpack:create-folder", create_pack},
    {"soundpack:open-folder", open_pack_folder},
};

} // namespace orvane_yorn::features::content
