// The channel tree. Ids: "server-root", "ch-7" for channels and spacers, "u-12" for clients and bots.
import { z } from 'zod';
import { RemoteIconInfoSchema } from './files';
import { ClientActivitySchema } from './info';
import { flag, number, text } from './shapes';

export const TreeNodeTypeSchema = z.enum(['server', 'channel', 'user', 'spacer', 'bot']);
export type TreeNodeType = z.infer<typeof TreeNodeTypeSchema>;

const TreeNodeMetaSchema = z
  .object({
    remoteIcon: RemoteIconInfoSchema,
    trailingIcons: RemoteIconInfoSchema.passthrough().array(),
    /** A text on channels, a number on clients. */
    cid: z.union([text, number]),
    parent: text,
    order: text,
    rawName: text,
    displayName: text,
    alignment: text.nullable(),
    clid: z.union([number, text]),
    uid: text.nullable(),
    nickname: text,
    avatarHash: text.nullable(),
    serverGroups: text.array(),
    talkPower: number,
    neededTalkPower: number,
    isSelf: flag,
    canTalk: flag,
    talking: flag,
    talkRequestMessage: text.nullable(),
    awayMessage: text.nullable(),
    country: text.nullable(),
    activity: ClientActivitySchema.nullable(),
  })
  .partial()
  .passthrough();
export type TreeNodeMeta = z.infer<typeof TreeNodeMetaSchema>;

export interface TreeNode {
  id: string;
  type: TreeNodeType;
  name: string;
  parentId: string | null;
  children?: TreeNode[];
  icon?: string | null;
  flags?: string[];
  meta?: TreeNodeMeta | null;
}

export const TreeNodeSchema: z.ZodType<TreeNode> = z.object({
  id: text,
  type: TreeNodeTypeSchema,
  name: text,
  parentId: text.nullable(),
  children: z.lazy(() => TreeNodeSchema.array()).optional(),
  icon: text.nullish(),
  flags: text.array().optional(),
  meta: TreeNodeMetaSchema.nullish(),
});
