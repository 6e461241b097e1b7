// Tabs, their state and what a server tells about it.
import { z } from 'zod';
import { command, count, filled, flag, integer, none, number, ofConnection, text } from './shapes';
import { TreeNodeSchema } from './tree';

export const ConnectRequestSchema = z.object({
  address: filled,
  nickname: filled,
  password: text.optional(),
  identityId: text.optional(),
  useForumIdentity: flag.optional(),
  defaultChannel: text.optional(),
  channelPassword: text.optional(),
  privilegeKey: text.optional(),
  newTab: flag.optional(),
  /** The tab that is to enter the server, in place of the one in front. */
  connectionId: text.optional(),
  /** The program has just started, and the network may come later: goes on until the server is reached. */
  waitsForServer: flag.optional(),
});
export type ConnectRequest = z.input<typeof ConnectRequestSchema>;

export const ConnectionStateSchema = z.enum(['disconnected', 'connecting', 'connected', 'reconnecting', 'error']);
export type ConnectionState = z.infer<typeof ConnectionStateSchema>;

export const ConnectionTabInfoSchema = z.object({
  id: text,
  label: text,
  address: text,
  state: ConnectionStateSchema,
  /** Changes when the tab enters another server, which keeps the id. */
  visit: count.optional(),
  /** In which the user is there; 0 until that is known. */
  channel: count.optional(),
  /** As whom the user is there. */
  identity: text.optional(),
  nickname: text.optional(),
  away: flag.optional(),
  awayMessage: text.optional(),
  /**
   * On where the user is heard, or will be when the server is back, but powerless where they lack the talk power. It
   * waits where nobody hears them though they haven't muted.
   */
  microphone: z.enum(['on', 'powerless', 'waits', 'off']).optional(),
  /** Why the tab has no server any more. */
  ended: z.object({ title: text, message: text, isPasswordWrong: flag.optional() }).optional(),
  /** Whom the user left for a server that hasn't let them in: "connection:go-back" leads there. */
  serverBefore: text.optional(),
});
export type ConnectionTabInfo = z.infer<typeof ConnectionTabInfoSchema>;

export const ConnectionsSnapshotSchema = z.object({
  activeConnectionId: text.nullable(),
  connections: ConnectionTabInfoSchema.array(),
});
export type ConnectionsSnapshot = z.infer<typeof ConnectionsSnapshotSchema>;

/** Who of those asked about is on that server. Contacts were last seen by its own `name`; the user knows its `label`. */
const PresenceSchema = z.object({ connectionId: text, visit: count, label: text, name: text, uniqueIds: text.array() });
export type Presence = z.infer<typeof PresenceSchema>;

export const DisconnectRequestSchema = z.object({ connectionId: text.optional() });

export const SetActiveConnectionSchema = z.object({ connectionId: filled });

export const QuitMessageSchema = z.object({ message: text.max(255).default('') });

export const DisconnectNoticeSchema = z.object({
  title: text,
  message: text,
  reasonId: integer.optional(),
  reconnecting: flag.optional(),
  serverName: text.optional(),
  timestamp: number,
});
export type DisconnectNotice = z.infer<typeof DisconnectNoticeSchema>;

export const ConnectLinkSchema = z.object({
  address: text,
  password: text.nullish(),
  channelPassword: text.nullish(),
  defaultChannel: text.nullish(),
  nickname: text.nullish(),
  privilegeKey: text.nullish(),
  raw: text.nullish(),
});
export type ConnectLink = z.infer<typeof ConnectLinkSchema>;

export const connectionCommands = {
  'connection:connect': command(ConnectRequestSchema),
  'connection:go-back': command(DisconnectRequestSchema),
  'connection:disconnect': command(DisconnectRequestSchema.optional()),
  'connection:disconnect-all': command(none),
  'connection:set-active': command(SetActiveConnectionSchema, ConnectionsSnapshotSchema),
  'connection:list': command(none, ConnectionsSnapshotSchema),
  'connection:list-presence': command(z.object({ uniqueIds: text.array() }), PresenceSchema.array()),
  'connection:get-state': command(none, ConnectionStateSchema),
  'connection:get-tree': command(none, TreeNodeSchema.array()),
  'connection:select-node': command(text),
  'connection:set-away': command(z.object({ away: flag, message: text, all: flag.optional() })),
  'connection:set-recording': command(z.object({ recording: flag })),
  'connection:get-quit-message': command(none, QuitMessageSchema),
  'connection:set-quit-message': command(QuitMessageSchema),
  'app:get-pending-connect-url': command(none, ConnectLinkSchema.nullable()),
};

export const connectionEvents = {
  'connection:on-state-changed': z.union([
    z.object({ ...ofConnection, state: ConnectionStateSchema }),
    ConnectionStateSchema,
  ]),
  'connection:on-tree-changed': z.union([
    z.object({ ...ofConnection, tree: TreeNodeSchema.array() }),
    TreeNodeSchema.array(),
  ]),
  'connection:on-talking-changed': z.object({
    ...ofConnection,
    clientId: number,
    talking: flag,
    whispering: flag,
    /** Who has begun to whisper to the user. */
    whisperer: z.object({ visit: count, nickname: text, uniqueId: text }).optional(),
  }),
  'connection:on-connections-changed': ConnectionsSnapshotSchema,
  'connection:on-disconnect-notice': DisconnectNoticeSchema.extend(ofConnection),
  'connection:on-privilege-key-requested': z.object({ connectionId: text, serverName: text }),
  'connection:on-sound-event': z.object({ ...ofConnection, key: text }),
  'app:on-connect-url': ConnectLinkSchema,
};
