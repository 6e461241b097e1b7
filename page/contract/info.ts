// What the info panel and the connection windows show. Null stands for a value that the server left empty.
import { z } from 'zod';
import { ForumBadgeSchema } from './forum';
import { command, count, flag, none, number, ofConnection, positive, text } from './shapes';

export const ServerInfoSchema = z.object({
  name: text,
  address: text,
  serverNickname: text.nullish(),
  version: text,
  platform: text.nullish(),
  onlineSince: text,
  currentClients: number,
  maxClients: number,
  channelCount: number,
  bannerUrl: text.nullish(),
  bannerMode: z.union([z.literal(0), z.literal(1), z.literal(2)]).default(2),
  bannerLinkUrl: text.nullish(),
  bannerInterval: count.default(0),
  hostButtonUrl: text.nullish(),
  hostButtonIconUrl: text.nullish(),
  hostButtonTooltip: text.nullish(),
  iconId: count.nullish(),
  uniqueId: text.nullish(),
  /** One for each channel, also for those who aren't in it. Else a message only reaches the sender's own. */
  keepsConversations: flag.optional(),
});
export type ServerInfo = z.infer<typeof ServerInfoSchema>;

export const ServerConnectionInfoSchema = z.object({
  name: text,
  version: text,
  platform: text,
  uptime: text,
  address: text,
  pingMs: number,
  packetLossPercent: number,
  packetsReceived: number,
  packetsSent: number,
  bytesReceived: number,
  bytesSent: number,
  bandwidthReceivedLastSecond: number,
  bandwidthSentLastSecond: number,
  bandwidthReceivedLastMinute: number,
  bandwidthSentLastMinute: number,
  filetransferBandwidthReceived: number,
  filetransferBandwidthSent: number,
  filetransferBytesReceived: number,
  filetransferBytesSent: number,
});

export const ClientConnectionStreamStatsSchema = z.object({
  packetLossTotalPercent: number.default(0),
  packetLossIncomingPercent: number.default(0),
  packetLossOutgoingPercent: number.default(0),
  packetsReceived: number.default(0),
  packetsSent: number.default(0),
  bytesReceived: number.default(0),
  bytesSent: number.default(0),
  bandwidthReceivedLastSecond: number.default(0),
  bandwidthSentLastSecond: number.default(0),
  bandwidthReceivedLastMinute: number.default(0),
  bandwidthSentLastMinute: number.default(0),
});

export const GetClientConnectionInfoRequestSchema = z.object({
  clientId: positive,
  /** Whose figures are meant, should that id have become somebody else's. */
  uniqueId: text.nullish(),
});

export const ClientConnectionInfoSchema = z.object({
  clientId: positive,
  nickname: text,
  connectedTimeMs: number.min(0).default(0),
  idleTimeMs: number.min(0).default(0),
  pingMs: number.default(0),
  pingDeviationMs: number.default(0),
  address: text.default(''),
  total: ClientConnectionStreamStatsSchema,
  speech: ClientConnectionStreamStatsSchema,
  keepalive: ClientConnectionStreamStatsSchema,
  control: ClientConnectionStreamStatsSchema,
  filetransferBandwidthReceived: number.default(0),
  filetransferBandwidthSent: number.default(0),
  monthBytesDownloaded: number.default(0),
  monthBytesUploaded: number.default(0),
  downloadQuota: z.union([z.literal('unlimited'), number]).default('unlimited'),
  uploadQuota: z.union([z.literal('unlimited'), number]).default('unlimited'),
});
export type ClientConnectionInfo = z.infer<typeof ClientConnectionInfoSchema>;

export const ChannelInfoSchema = z.object({
  id: text,
  name: text,
  codec: text,
  properties: text.array(),
  currentClients: number,
  maxClients: z.union([number, z.literal('unlimited')]),
  moderated: flag,
  topic: text.default(''),
  description: text.default(''),
});
export type ChannelInfo = z.infer<typeof ChannelInfoSchema>;

export const ClientActivitySchema = z.object({
  kind: z.enum(['game', 'music']),
  name: text,
  detail: text.nullable().optional(),
});
export type ClientActivity = z.infer<typeof ClientActivitySchema>;

export const UserInfoSchema = z.object({
  id: text,
  nickname: text,
  isOwnClient: flag,
  databaseId: positive.nullish(),
  channelName: text,
  ping: number.nullable(),
  description: text,
  country: text,
  version: text,
  platform: text.nullish(),
  onlineSince: text,
  lastConnectedAt: count.nullish(),
  badges: ForumBadgeSchema.array(),
  serverGroups: text.array(),
  channelGroup: text,
  forumAccount: text.nullish(),
  uniqueId: text.nullish(),
  avatarHash: text.nullish(),
  avatarUrl: text.nullish(),
  isRecording: flag.nullish(),
  talkRequest: flag.nullish(),
  talkRequestMessage: text.nullish(),
  activity: ClientActivitySchema.nullish(),
});
export type UserInfo = z.infer<typeof UserInfoSchema>;

export const infoCommands = {
  'connection:get-server-info': command(none, ServerInfoSchema.nullable()),
  'connection:get-server-connection-info': command(none, ServerConnectionInfoSchema),
  'connection:get-client-connection-info': command(
    GetClientConnectionInfoRequestSchema,
    ClientConnectionInfoSchema.nullable(),
  ),
  'connection:get-channel-info': command(text, ChannelInfoSchema.nullable()),
  'connection:refresh-channel-info': command(text, ChannelInfoSchema.nullable()),
  'connection:get-user-info': command(text, UserInfoSchema.nullable()),
  'connection:refresh-user-info': command(text, UserInfoSchema.nullable()),
  'activity:get-settings': command(none, z.object({ share: flag, games: flag, music: flag })),
  'activity:set-settings': command(z.object({ share: flag, games: flag, music: flag }).partial()),
  'activity:get-current': command(none, ClientActivitySchema.nullable()),
};

export const infoEvents = {
  'connection:on-server-info-changed': z.union([
    z.object({ ...ofConnection, serverInfo: ServerInfoSchema.nullable() }),
    ServerInfoSchema,
  ]),
  'connection:on-channel-info-changed': z.union([
    z.object({ ...ofConnection, channelInfo: ChannelInfoSchema }),
    ChannelInfoSchema,
  ]),
  'connection:on-user-info-changed': z.union([z.object({ ...ofConnection, userInfo: UserInfoSchema }), UserInfoSchema]),
};
