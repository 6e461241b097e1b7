// What can be done with channels and clients. A `channelId` is a node id ("ch-7") or the number as a text.
import { z } from 'zod';
import { command, count, filled, flag, number, ofConnection, positive, text } from './shapes';

export const JoinChannelRequestSchema = z.object({ channelId: text, password: text.optional() });

export const MoveClientRequestSchema = z.object({ clientId: positive, channelId: filled, password: text.optional() });

export const MoveClientsRequestSchema = z.object({
  clientIds: positive.array().min(1),
  channelId: filled,
  password: text.optional(),
});

export const MoveChannelRequestSchema = z.object({
  channelId: filled,
  parentChannelId: text.optional(),
  orderAfterChannelId: text.optional(),
});

export const MoveChannelsRequestSchema = z.object({
  channelIds: filled.array().min(1),
  targetChannelId: filled,
  mode: z.enum(['before', 'after', 'child']),
});
export type MoveChannelsRequest = z.input<typeof MoveChannelsRequestSchema>;

export const ChannelSubscribeRequestSchema = z.object({ channelId: filled, subscribe: flag });

export const SubscribeAllChannelsRequestSchema = z.object({ subscribe: flag });

export const KickClientRequestSchema = z.object({
  clientId: positive,
  reasonId: z.union([z.literal(4), z.literal(5)]),
  /** Where they were seen: out of another channel they aren't thrown. */
  channelId: filled.optional(),
  reason: text.default(''),
  connectionId: filled.optional(),
});

export const BanClientRequestSchema = z.object({
  /** 0 for somebody of whom only the unique id is known. */
  clientId: count,
  reason: text.default(''),
  durationSeconds: count.default(0),
  connectionId: filled.optional(),
  banUid: flag.optional(),
  banIp: flag.optional(),
  banHwid: flag.optional(),
  banName: flag.optional(),
  /** Also when it is the user's own address: without this, that is refused. */
  banOwnAddress: flag.optional(),
});

export const SendPokeRequestSchema = z.object({ clientId: positive, message: text.default('') });

export const PokeReceivedSchema = z.object({
  invokerId: number,
  invokerName: text,
  invokerUid: text.optional(),
  message: text,
  serverName: text,
  timestamp: number,
  ...ofConnection,
  visit: count.optional(),
});
export type PokeReceived = z.infer<typeof PokeReceivedSchema>;

export const SetOwnTalkFlagSchema = z.object({ enabled: flag });

export const SetClientTalkerSchema = z.object({ clientId: positive, enabled: flag });

export const RequestTalkPowerSchema = z.object({ message: text.max(2000).optional(), enabled: flag.optional() });

export const EditClientDescriptionRequestSchema = z.object({ clientId: positive, description: text.default('') });

const BanKindSchema = z.enum(['uid', 'ip', 'hwid', 'name']);

export const SetClientChannelGroupRequestSchema = z.object({
  clientDatabaseId: positive,
  channelGroupId: count,
  channelId: filled,
});

export const SetOwnNicknameRequestSchema = z.object({ nickname: filled.max(30), connectionId: filled.optional() });

export const actionsCommands = {
  'connection:join-channel': command(JoinChannelRequestSchema),
  'connection:kick-client': command(KickClientRequestSchema),
  'connection:ban-client': command(
    BanClientRequestSchema,
    z.object({ banned: z.array(BanKindSchema), missing: z.array(BanKindSchema) }),
  ),
  'connection:move-client': command(MoveClientRequestSchema),
  'connection:move-clients': command(MoveClientsRequestSchema),
  'connection:move-channel': command(MoveChannelRequestSchema),
  'connection:move-channels': command(MoveChannelsRequestSchema),
  'connection:edit-client-description': command(EditClientDescriptionRequestSchema),
  'connection:set-own-channel-commander': command(SetOwnTalkFlagSchema),
  'connection:request-talk-power': command(RequestTalkPowerSchema),
  'connection:set-client-talker': command(SetClientTalkerSchema),
  'connection:subscribe-channel': command(ChannelSubscribeRequestSchema),
  'connection:subscribe-all-channels': command(SubscribeAllChannelsRequestSchema),
  'connection:set-client-channel-group': command(SetClientChannelGroupRequestSchema),
  'connection:set-own-nickname': command(SetOwnNicknameRequestSchema),
  'connection:poke': command(SendPokeRequestSchema),
};

export const actionsEvents = {
  'connection:on-poke': PokeReceivedSchema,
};
