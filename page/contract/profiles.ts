// Identities, bookmarks and the public server list.
import { z } from 'zod';
import { command, count, filled, flag, none, number, positive, text } from './shapes';

export const ClientIdentitySchema = z.object({
  id: text,
  name: text,
  securityLevel: number,
  uniqueId: text.optional(),
  isDefault: flag.optional(),
  hasPrivateKey: flag.optional(),
});
export type ClientIdentity = z.infer<typeof ClientIdentitySchema>;

export const ImportIdentitySchema = z.object({ name: filled, privateKey: filled, securityLevel: number.optional() });

export const RenameIdentitySchema = z.object({ id: text, name: filled });

export const BookmarkSchema = z.object({
  id: text,
  label: filled,
  address: filled,
  nickname: filled.default('Orvane User'),
  password: text.optional(),
  defaultChannel: text.optional(),
  channelPassword: text.optional(),
  identityId: text.optional(),
  useForumIdentity: flag.optional(),
  connectOnStartup: flag.optional(),
  lastUsed: number.optional(),
});
export type Bookmark = z.infer<typeof BookmarkSchema>;

/** What is left out keeps its stored value; null removes it. */
export const SaveBookmarkSchema = BookmarkSchema.omit({ lastUsed: true }).extend({
  id: text.optional(),
  password: text.nullish(),
  defaultChannel: text.nullish(),
  channelPassword: text.nullish(),
  identityId: text.nullish(),
  useForumIdentity: flag.nullish(),
});
export type SaveBookmark = z.input<typeof SaveBookmarkSchema>;

export const WeblistServerSchema = z.object({
  name: text,
  ip: text,
  port: positive,
  clients_online: count,
  max_clients: count,
  has_password: flag,
  can_create_channels: flag,
  age_seconds: number.min(0).optional(),
});
export type WeblistServer = z.infer<typeof WeblistServerSchema>;

export const WeblistServersResponseSchema = z.object({
  ok: flag.optional(),
  generated_at: number.optional(),
  count: count.optional(),
  servers: WeblistServerSchema.array(),
});

export const profilesCommands = {
  'identity:list': command(none, ClientIdentitySchema.array()),
  'identity:get-active': command(none, ClientIdentitySchema),
  'identity:set-active': command(text),
  'identity:create': command(text, ClientIdentitySchema),
  'identity:import': command(ImportIdentitySchema),
  'identity:import-file': command(text, ClientIdentitySchema.nullable()),
  'identity:import-legacy': command(none, z.object({ imported: z.unknown().array(), skipped: count })),
  'identity:export-file': command(z.object({ id: text, path: text })),
  'identity:delete': command(text),
  'identity:rename': command(RenameIdentitySchema),
  'contacts:read-legacy': command(none, z.object({ contacts: z.unknown(), defaults: z.unknown() })),
  'bookmarks:list': command(none, BookmarkSchema.array()),
  'bookmarks:save': command(SaveBookmarkSchema, BookmarkSchema.array()),
  'bookmarks:delete': command(text, BookmarkSchema.array()),
  'bookmarks:export-file': command(text),
  'bookmarks:import-file': command(text, BookmarkSchema.array()),
  'bookmarks:import-legacy': command(
    none,
    z.object({ bookmarks: BookmarkSchema.array(), imported: count, skipped: count }),
  ),
  'weblist:list-servers': command(none, WeblistServersResponseSchema),
};
