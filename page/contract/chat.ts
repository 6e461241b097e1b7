// Chat ids: "server-root", "ch-7", "pm-12", "pm-uid-…". Target modes: 1 private, 2 channel, 3 server.
import { z } from 'zod';
import { PokeReceivedSchema } from './actions';
import { EVENT_KINDS } from './event-kinds';
import { bytes, command, count, filled, flag, integer, number, ofConnection, positive, text } from './shapes';

export const ChatMessageSchema = z.object({
  id: text,
  channelId: text,
  timestamp: number,
  author: text,
  text,
  system: flag.optional(),
  own: flag.optional(),
  /** As the server sent it. */
  targetMode: integer.optional(),
  level: z.enum(['info', 'warn', 'error', 'system']).optional(),
  connectionId: text.optional(),
  /** 0 when the server itself writes. */
  authorClid: integer.optional(),
  authorUid: text.optional(),
  highlighted: flag.optional(),
});
export type ChatMessage = z.infer<typeof ChatMessageSchema>;

export const SendChatMessageSchema = z.object({ channelId: text, text: filled, connectionId: text.optional() });

export const DeleteChannelChatMessageSchema = z.object({
  channelId: text.regex(/^ch-\d+$/),
  timestamp: count,
  password: text.optional(),
});

export const SendPrivateChatStatusSchema = z.object({
  channelId: text.startsWith('pm-'),
  status: z.enum(['composing', 'closed']),
});

export const PrivateChatStatusEventSchema = z.object({
  clientId: positive,
  uniqueId: text.default(''),
  nickname: text.default(''),
  status: z.enum(['composing', 'closed']),
});
export type PrivateChatStatusEvent = z.infer<typeof PrivateChatStatusEventSchema>;

export const EventLogEntrySchema = z.object({
  id: text,
  timestamp: number,
  text,
  level: z.enum(['info', 'warn', 'error', 'system']),
  /** What the line tells of, where the user has switches for it. */
  kind: z.enum(EVENT_KINDS).optional(),
  /** Where it happened; none for what the program says of itself. */
  ...ofConnection,
  visit: count.optional(),
  /** As the page called that server when the line came. */
  server: text.optional(),
});
export type EventLogEntry = z.infer<typeof EventLogEntrySchema>;

export const LinkPreviewSchema = z.object({
  title: text.nullish(),
  description: text.nullish(),
  siteName: text.nullish(),
  image: text.nullish(),
});

export const ChatImageSchema = z.object({
  cid: z.union([number, text]),
  path: text,
  name: text,
  size: number.optional(),
});

export const chatCommands = {
  'connection:send-private-chat-status': command(SendPrivateChatStatusSchema),
  'chat:get-messages': command(text, ChatMessageSchema.array()),
  /** Since that time, on all servers. */
  'chat:get-missed': command(
    z.object({ since: count }),
    z.object({ messages: ChatMessageSchema.array(), pokes: PokeReceivedSchema.array() }),
  ),
  /** Which one is meant of several with the partner's identity, until another one writes. */
  'chat:choose-partner': command(z.object({ channelId: text, clientId: positive })),
  'chat:send-message': command(SendChatMessageSchema),
  'chat:clear-messages': command(text),
  'chat:delete-channel-message': command(DeleteChannelChatMessageSchema),
  'chat:get-link-preview': command(z.object({ url: text }), LinkPreviewSchema.nullable()),
  'chat:upload-image': command(
    z.union([z.object({ channelId: text, data: bytes }), z.object({ channelId: text, filePath: filled })]),
    ChatImageSchema,
  ),
  'chat:fetch-image': command(ChatImageSchema, text.nullable()),
};

export const chatEvents = {
  'connection:on-private-chat-status': PrivateChatStatusEventSchema.extend(ofConnection),
  'connection:on-event-log': EventLogEntrySchema,
  'chat:on-message': ChatMessageSchema,
};
