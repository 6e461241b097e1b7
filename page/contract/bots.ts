// Music bots and playlists. A `botId` is the id of its tree node.
import { z } from 'zod';
import { command, count, filled, flag, integer, none, number, positive, seen, text } from './shapes';

/** Some commands also take the id alone, which then can't say for which connection it is. */
const botReference = z.union([text, z.object({ botId: text })]);

export const CreateBotRequestSchema = z.object({ channelId: filled });

export const BotInfoSchema = z.object({
  id: text,
  name: text,
  state: text,
  volume: number,
  clientId: number,
  botDatabaseId: number,
  playerState: number,
  playlistId: number,
  replayIndex: number,
  bufferedIndex: number,
  maxIndex: number,
  seekable: flag,
  currentTrackUrl: text.optional(),
  currentTrackId: number.optional(),
  thumbnailUrl: text.optional(),
  playlist: z
    .object({ id: number, title: text, description: text, url: text, thumbnailUrl: text.optional(), duration: number })
    .array(),
  currentTrack: text.optional(),
});
export type BotInfo = z.infer<typeof BotInfoSchema>;

export const BotPlayerActionSchema = z.object({
  botId: text,
  action: z.enum(['stop', 'play', 'pause', 'next', 'previous']),
});
export type BotPlayerAction = z.input<typeof BotPlayerActionSchema>;

export const BotVolumeSchema = z.object({ botId: text, volume: number.min(0).max(200) });

export const BotSeekSchema = z.object({ botId: text, position: number.min(0) });

export const BotSelectTrackSchema = z.object({ botId: text, trackId: positive });

export const BotAddSongRequestSchema = z.object({ botId: filled, url: filled });

export const BotAddFileSongRequestSchema = z.object({
  botId: filled,
  channelId: filled,
  path: text.default('/'),
  name: filled,
});

export const BotRemoveSongRequestSchema = z.object({ botId: filled, trackId: positive });

export const BotDeleteRequestSchema = z.object({ botId: filled });

export const BotRenameRequestSchema = z.object({ botId: filled, name: filled });

export const BotSettingsSchema = z.object({
  botId: text,
  name: text,
  channelCommander: flag,
  prioritySpeaker: flag,
  replayMode: integer.min(0).max(3),
  maxPlaylistSize: count,
  deletePlayed: flag,
  notifySongChange: flag,
});
export type BotSettings = z.infer<typeof BotSettingsSchema>;

export const BotEditSettingsRequestSchema = BotSettingsSchema.partial().required({ botId: true });

export const BotPermissionsRequestSchema = z.object({ botId: text, client: text.optional() });

export const BotPermissionsSchema = z.object({
  botId: text,
  general: z.record(number),
  clientDatabaseId: integer.optional(),
  clientPermissions: z.record(number).optional(),
});

export const BotSetPermissionRequestSchema = z.object({
  botId: text,
  permission: text,
  value: integer.nullable(),
  clientDatabaseId: integer.optional(),
});

export const PlaylistEntrySchema = z.object({
  id: positive,
  title: text.default(''),
  type: integer.default(0),
  ownerDatabaseId: count.default(0),
  ownerName: text.default(''),
  botDatabaseId: count.default(0),
  neededPowerModify: integer.default(0),
  neededPowerPermissionModify: integer.default(0),
  neededPowerDelete: integer.default(0),
  neededPowerSongAdd: integer.default(0),
  neededPowerSongMove: integer.default(0),
  neededPowerSongRemove: integer.default(0),
});
export type PlaylistEntry = z.infer<typeof PlaylistEntrySchema>;

export const PlaylistIdRequestSchema = z.object({ playlistId: positive, seen });

export const PlaylistEditRequestSchema = z.object({
  playlistId: positive,
  seen,
  title: text.max(128).optional(),
  description: text.max(1024).optional(),
});

export const PlaylistPermissionRequestSchema = z.object({
  playlistId: positive,
  clientDatabaseId: positive.optional(),
});

export const PlaylistPermissionValueRequestSchema = PlaylistPermissionRequestSchema.extend({
  permission: filled,
  value: integer.nullable(),
});

export const PlaylistPermissionSetSchema = z.object({ general: z.record(number), client: z.record(number).optional() });

export const botsCommands = {
  'connection:get-bot-info': command(botReference, BotInfoSchema.nullable()),
  'connection:load-bot-info': command(botReference, BotInfoSchema.nullable()),
  'bot:player-action': command(BotPlayerActionSchema, BotInfoSchema.nullable()),
  'bot:set-volume': command(BotVolumeSchema, BotInfoSchema.nullable()),
  'bot:seek': command(BotSeekSchema, BotInfoSchema.nullable()),
  'bot:select-track': command(BotSelectTrackSchema, BotInfoSchema.nullable()),
  'bot:refresh': command(botReference, BotInfoSchema.nullable()),
  'bot:create': command(CreateBotRequestSchema),
  'bot:add-song': command(BotAddSongRequestSchema),
  'bot:add-file-song': command(BotAddFileSongRequestSchema),
  'bot:remove-song': command(BotRemoveSongRequestSchema, BotInfoSchema.nullable()),
  'bot:delete': command(BotDeleteRequestSchema),
  'bot:rename': command(BotRenameRequestSchema),
  'bot:get-settings': command(botReference, BotSettingsSchema),
  'bot:edit-settings': command(BotEditSettingsRequestSchema),
  'bot:get-permissions': command(BotPermissionsRequestSchema, BotPermissionsSchema),
  'bot:set-permission': command(BotSetPermissionRequestSchema),
  'bot:list-permission-clients': command(botReference, integer.array()),
  'bot:playlist-list': command(none, PlaylistEntrySchema.array()),
  'bot:playlist-create': command(none, number),
  'bot:playlist-delete': command(PlaylistIdRequestSchema),
  'bot:playlist-edit': command(PlaylistEditRequestSchema),
  'bot:playlist-info': command(PlaylistIdRequestSchema, z.record(z.unknown())),
  'bot:playlist-permissions': command(PlaylistPermissionRequestSchema, PlaylistPermissionSetSchema),
  'bot:playlist-set-permission': command(PlaylistPermissionValueRequestSchema),
  'bot:playlist-permission-clients': command(PlaylistIdRequestSchema, integer.array()),
};

export const botsEvents = {
  'bot:on-state-changed': z.unknown(),
};
