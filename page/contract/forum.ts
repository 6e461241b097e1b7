// The forum account, its badges and its server nicknames.
import { z } from 'zod';
import { command, count, filled, flag, none, number, positive, text } from './shapes';

export const ForumLoginSchema = z.object({ username: filled, password: filled });

export const ForumBadgeSchema = z.object({
  id: number,
  slug: text.optional(),
  name: text,
  imageUrl: text,
  slot: number.optional(),
  description: text.optional(),
  redeemedAt: text.optional(),
});
export type ForumBadge = z.infer<typeof ForumBadgeSchema>;

export const ForumIdentitySchema = z.object({
  username: text,
  userId: number,
  email: text.optional(),
  avatarUrl: text.optional(),
  verified: flag,
  isStaff: flag.optional(),
  isPremium: flag.optional(),
  badges: ForumBadgeSchema.array().optional(),
});
export type ForumIdentity = z.infer<typeof ForumIdentitySchema>;

export const ForumBadgesStateSchema = z.object({
  badges: ForumBadgeSchema.array(),
  owned: ForumBadgeSchema.array(),
  equipMax: positive.default(3),
  permanentBadges: ForumBadgeSchema.array().default([]),
  redeemed: ForumBadgeSchema.optional(),
});
export type ForumBadgesState = z.infer<typeof ForumBadgesStateSchema>;

export const ForumBadgeRedeemSchema = z.object({ code: filled });

export const ForumBadgeEquipSchema = z.object({ badgeIds: positive.array().max(8) });

export const ServerNicknameTargetTypeSchema = z.enum(['domain', 'ip']);
export type ServerNicknameTargetType = z.infer<typeof ServerNicknameTargetTypeSchema>;

export const ServerNicknameEntrySchema = z.object({
  id: positive,
  nickname: text,
  targetType: ServerNicknameTargetTypeSchema,
  host: text,
  port: positive,
  expiresAt: text.optional(),
});
export type ServerNicknameEntry = z.infer<typeof ServerNicknameEntrySchema>;

export const ServerNicknameListResultSchema = z.object({
  items: ServerNicknameEntrySchema.array(),
  max: count,
  expiryDays: positive,
});
export type ServerNicknameListResult = z.infer<typeof ServerNicknameListResultSchema>;

export const ServerNicknameResolveResultSchema = ServerNicknameEntrySchema.omit({ id: true, expiresAt: true });

export const ServerNicknameCreateSchema = z.object({
  nickname: filled,
  targetType: ServerNicknameTargetTypeSchema,
  host: filled,
  port: positive,
});

export const ServerNicknameUpdateSchema = ServerNicknameCreateSchema.extend({ id: positive });

export const ServerNicknameDeleteSchema = z.object({ id: positive });

export const ServerNicknameResolveSchema = z.object({ nickname: filled });

export const forumCommands = {
  'server-nicknames:resolve': command(ServerNicknameResolveSchema, ServerNicknameResolveResultSchema),
  'server-nicknames:list': command(none, ServerNicknameListResultSchema),
  'server-nicknames:create': command(ServerNicknameCreateSchema, ServerNicknameListResultSchema.nullable()),
  'server-nicknames:update': command(ServerNicknameUpdateSchema, ServerNicknameListResultSchema.nullable()),
  'server-nicknames:delete': command(ServerNicknameDeleteSchema, ServerNicknameListResultSchema.nullable()),
  'forum:login': command(ForumLoginSchema, ForumIdentitySchema),
  'forum:logout': command(none),
  'forum:get-identity': command(none, ForumIdentitySchema.nullable()),
  'forum:verify-payload': command(z.unknown()),
  'forum:sync-badges': command(none, ForumBadgesStateSchema.nullable()),
  'forum:redeem-badge': command(ForumBadgeRedeemSchema, ForumBadgesStateSchema),
  'forum:equip-badges': command(ForumBadgeEquipSchema, ForumBadgesStateSchema),
  'forum:get-badges-state': command(none, ForumBadgesStateSchema.nullable()),
};

export const forumEvents = {
  'forum:on-identity-changed': ForumIdentitySchema.nullable(),
};
