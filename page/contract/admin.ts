// Administration of a server. Times are seconds since 1970; a duration of 0 is permanent.
import { z } from 'zod';
import { command, count, filled, flag, integer, none, positive, text } from './shapes';

export const ComplaintEntrySchema = z.object({
  targetDatabaseId: positive,
  targetName: text,
  fromDatabaseId: positive,
  fromName: text,
  message: text,
  timestamp: integer,
});
export type ComplaintEntry = z.infer<typeof ComplaintEntrySchema>;

export const ListComplaintsSchema = z.object({ targetDatabaseId: positive.optional() });

export const AddComplaintSchema = z.object({ targetDatabaseId: positive, message: filled.max(2000) });

export const DeleteComplaintSchema = z.object({ targetDatabaseId: positive, fromDatabaseId: positive });

export const DeleteComplaintsSchema = z.object({ targetDatabaseId: positive });

export const OfflineMessageSummarySchema = z.object({
  id: text,
  senderUid: text,
  senderName: text,
  subject: text,
  timestamp: integer,
  read: flag,
  /** The server is still being asked for the sender's name. */
  incomplete: flag.optional(),
});
export type OfflineMessageSummary = z.infer<typeof OfflineMessageSummarySchema>;

export const OfflineMessageSchema = OfflineMessageSummarySchema.extend({ message: text });
export type OfflineMessage = z.infer<typeof OfflineMessageSchema>;

export const GetOfflineMessageSchema = z.object({ id: filled });

export const DeleteOfflineMessageSchema = GetOfflineMessageSchema;

export const SendOfflineMessageSchema = z.object({ recipientUid: filled, subject: filled, message: filled });

export const TemporaryServerPasswordSchema = z.object({
  password: text,
  description: text,
  creatorUid: text,
  creatorName: text,
  start: integer,
  end: integer,
  channelId: count,
});
export type TemporaryServerPassword = z.infer<typeof TemporaryServerPasswordSchema>;

export const CreateTemporaryServerPasswordSchema = z.object({
  password: filled,
  description: text.max(200).default(''),
  durationSeconds: positive,
  channelId: count.default(0),
  channelPassword: text.optional(),
});

export const DeleteTemporaryServerPasswordSchema = z.object({ password: filled });

export const ServerLogQuerySchema = z.object({
  lines: integer.min(1).max(1000).default(100),
  beginPosition: count.optional(),
  instance: flag.default(false),
});

export const ServerLogPageSchema = z.object({ lines: text.array(), lastPosition: count, fileSize: count });

export const UsePrivilegeKeyRequestSchema = z.object({ token: filled });

export const PrivilegeKeyEntrySchema = z.object({
  token: text,
  tokenId: count.optional(),
  type: count.default(0),
  groupId: count.default(0),
  channelId: count.default(0),
  created: count.optional(),
  description: text.default(''),
  /** Its actions may name a group: there was no time to ask for them. */
  incomplete: flag.optional(),
});
export type PrivilegeKeyEntry = z.infer<typeof PrivilegeKeyEntrySchema>;

export const CreatePrivilegeKeyRequestSchema = z.object({
  type: integer.min(0).max(1).default(0),
  groupId: positive,
  channelId: count.default(0),
  description: text.default(''),
});

export const DeletePrivilegeKeyRequestSchema = z.object({ token: filled });

export const PrivilegeKeyActionSchema = z.object({
  actionId: count,
  type: count,
  id1: count.default(0),
  id2: count.default(0),
  text: text.default(''),
});
export type PrivilegeKeyAction = z.infer<typeof PrivilegeKeyActionSchema>;

export const GetPrivilegeKeyActionsSchema = z.object({ token: filled });

export const EditPrivilegeKeySchema = z.object({
  token: filled,
  description: text.max(255).optional(),
  deleteActionIds: positive.array().default([]),
});

export const BanEntrySchema = z.object({
  banId: count,
  name: text.optional(),
  uid: text.optional(),
  ip: text.optional(),
  hwid: text.optional(),
  reason: text.default(''),
  invokerName: text.optional(),
  invokerUid: text.optional(),
  created: count.optional(),
  durationSeconds: count.default(0),
});
export type BanEntry = z.infer<typeof BanEntrySchema>;

export const BanTriggerSchema = z.object({
  nickname: text.default(''),
  uniqueId: text.default(''),
  hardwareId: text.default(''),
  ip: text.default(''),
  timestamp: count.default(0),
});
export type BanTrigger = z.infer<typeof BanTriggerSchema>;

export const ListBanTriggersRequestSchema = z.object({
  banId: count,
  offset: count.default(0),
  limit: positive.max(500).default(100),
});

/** `created` tells the ban from one that has got its number since. */
export const DeleteBanRequestSchema = z.object({ banId: count, created: count.optional() });

export const AddBanRequestSchema = z.object({
  name: text.optional(),
  uid: text.optional(),
  ip: text.optional(),
  hwid: text.optional(),
  reason: text.default(''),
  durationSeconds: count.default(0),
  banOwnAddress: flag.optional(),
  connectionId: filled.optional(),
});

export const EditBanRequestSchema = AddBanRequestSchema.omit({ connectionId: true }).merge(DeleteBanRequestSchema);

export const ClientDbEntrySchema = z.object({
  clientDatabaseId: positive,
  nickname: text.default(''),
  uniqueId: text.default(''),
  created: count.default(0),
  lastConnected: count.default(0),
  totalConnections: count.default(0),
  lastIp: text.optional(),
  description: text.optional(),
  /** There was no time to ask for more than the id. */
  incomplete: flag.optional(),
});
export type ClientDbEntry = z.infer<typeof ClientDbEntrySchema>;

export const ListClientDbRequestSchema = z.object({
  start: count.default(0),
  duration: positive.max(200).default(200),
});

export const FindClientDbRequestSchema = z.object({ pattern: filled, byUniqueId: flag.default(false) });

export const ClientDbInfoRequestSchema = z.object({ clientDatabaseId: positive });

export const DeleteClientDbRequestSchema = z.object({ clientDatabaseId: positive });

export const QueryEntrySchema = z.object({
  username: text,
  uniqueId: text.optional(),
  boundedServer: integer.optional(),
});
export type QueryEntry = z.infer<typeof QueryEntrySchema>;

export const CreateQueryRequestSchema = z.object({ username: text.min(3).max(64) });

export const CreateQueryResponseSchema = z.object({ username: text, password: text });
export type CreateQueryResponse = z.infer<typeof CreateQueryResponseSchema>;

export const DeleteQueryRequestSchema = z.object({ username: filled });

export const adminCommands = {
  'connection:list-complaints': command(ListComplaintsSchema, ComplaintEntrySchema.array()),
  'connection:add-complaint': command(AddComplaintSchema),
  'connection:delete-complaint': command(DeleteComplaintSchema),
  'connection:delete-complaints': command(DeleteComplaintsSchema),
  'connection:list-offline-messages': command(none, OfflineMessageSummarySchema.array()),
  'connection:get-offline-message': command(GetOfflineMessageSchema, OfflineMessageSchema),
  'connection:send-offline-message': command(SendOfflineMessageSchema),
  'connection:delete-offline-message': command(DeleteOfflineMessageSchema),
  'connection:list-temporary-server-passwords': command(none, TemporaryServerPasswordSchema.array()),
  'connection:create-temporary-server-password': command(CreateTemporaryServerPasswordSchema),
  'connection:delete-temporary-server-password': command(DeleteTemporaryServerPasswordSchema),
  'connection:view-server-log': command(ServerLogQuerySchema, ServerLogPageSchema),
  'connection:use-privilege-key': command(UsePrivilegeKeyRequestSchema),
  'connection:list-privilege-keys': command(none, PrivilegeKeyEntrySchema.array()),
  'connection:create-privilege-key': command(CreatePrivilegeKeyRequestSchema, z.object({ token: text })),
  'connection:delete-privilege-key': command(DeletePrivilegeKeyRequestSchema),
  'connection:get-privilege-key-actions': command(GetPrivilegeKeyActionsSchema, PrivilegeKeyActionSchema.array()),
  'connection:edit-privilege-key': command(EditPrivilegeKeySchema),
  'connection:list-bans': command(none, BanEntrySchema.array()),
  'connection:list-ban-triggers': command(ListBanTriggersRequestSchema, BanTriggerSchema.array()),
  'connection:delete-ban': command(DeleteBanRequestSchema),
  'connection:add-ban': command(AddBanRequestSchema),
  'connection:edit-ban': command(EditBanRequestSchema),
  'connection:list-client-db': command(ListClientDbRequestSchema, ClientDbEntrySchema.array()),
  'connection:find-client-db': command(FindClientDbRequestSchema, ClientDbEntrySchema.array()),
  'connection:get-client-db-info': command(ClientDbInfoRequestSchema, ClientDbEntrySchema.nullable()),
  'connection:delete-client-db': command(DeleteClientDbRequestSchema),
  'connection:list-queries': command(none, QueryEntrySchema.array()),
  'connection:create-query': command(CreateQueryRequestSchema, CreateQueryResponseSchema),
  'connection:delete-query': command(DeleteQueryRequestSchema),
};
