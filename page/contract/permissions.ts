// Permissions, groups and their members.
import { z } from 'zod';
import { command, count, filled, flag, integer, none, number, ofConnection, positive, seen, text } from './shapes';

export const PermissionInfoSchema = z.object({ id: integer, name: text, description: text });
export type PermissionInfo = z.infer<typeof PermissionInfoSchema>;

/** By which the permissions are browsed. */
export interface PermissionChapter {
  id: string;
  name: string;
  permissions: PermissionInfo[];
  children: PermissionChapter[];
}
const PermissionChapterSchema: z.ZodType<PermissionChapter> = z.lazy(() =>
  z.object({
    id: text,
    name: text,
    permissions: PermissionInfoSchema.array(),
    children: PermissionChapterSchema.array(),
  }),
);

export const PermissionCatalogSchema = z.object({
  permissions: PermissionInfoSchema.array(),
  groups: PermissionChapterSchema.array(),
  /** Another server's, whose numbers may mean other permissions here. */
  isForeign: flag.optional(),
});
export type PermissionCatalog = z.infer<typeof PermissionCatalogSchema>;

export const PermissionGroupTargetSchema = z.enum(['server', 'channel']);
export type PermissionGroupTarget = z.infer<typeof PermissionGroupTargetSchema>;

export const ListPermissionGroupsRequestSchema = z.union([
  PermissionGroupTargetSchema,
  z.object({ target: PermissionGroupTargetSchema, live: flag.optional() }),
]);

export const PermissionGroupInfoSchema = z.object({
  id: integer,
  name: text,
  type: integer,
  iconId: integer,
  sortId: integer,
  savedb: flag,
  nameMode: integer,
});
export type PermissionGroupInfo = z.infer<typeof PermissionGroupInfoSchema>;

export const CreatePermissionGroupSchema = z.object({
  target: PermissionGroupTargetSchema,
  name: filled,
  type: integer.min(0).max(2).default(1),
  templateGroupId: count.optional(),
  /** That is the template's name. */
  seen,
});

export const DeletePermissionGroupSchema = z.object({ target: PermissionGroupTargetSchema, groupId: positive, seen });

export const RenamePermissionGroupSchema = DeletePermissionGroupSchema.extend({ name: filled });

export const CopyPermissionGroupSchema = z.object({
  target: PermissionGroupTargetSchema,
  sourceGroupId: positive,
  name: filled,
  type: integer.min(0).max(2).default(1),
});

export const CopyPermissionValuesSchema = z.object({
  target: PermissionGroupTargetSchema,
  sourceGroupId: positive,
  targetGroupId: positive,
  /** That is the target's name. */
  seen,
  sourceSeen: seen,
});

export const PermissionGroupsChangedSchema = z.object({
  ...ofConnection,
  target: PermissionGroupTargetSchema,
  reason: z.enum(['create', 'rename', 'delete', 'copy', 'update']),
  groupId: positive.optional(),
});

export const PermissionSubjectSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('server-group'), groupId: positive }),
  z.object({ kind: z.literal('channel-group'), groupId: positive }),
  z.object({ kind: z.literal('channel'), channelId: positive }),
  z.object({ kind: z.literal('client'), clientDatabaseId: positive }),
  z.object({ kind: z.literal('client-channel'), clientDatabaseId: positive, channelId: positive }),
]);
export type PermissionSubject = z.input<typeof PermissionSubjectSchema>;

export const AssignedPermissionSchema = z.object({
  name: text,
  value: number,
  negated: flag,
  skip: flag,
  granted: number.optional(),
});
export type AssignedPermission = z.infer<typeof AssignedPermissionSchema>;

export const RemovePermissionValueSchema = z.object({
  subject: PermissionSubjectSchema,
  name: filled,
  mode: z.enum(['value', 'grant']),
});

export const SetPermissionValueSchema = RemovePermissionValueSchema.extend({
  value: integer,
  negated: flag.optional(),
  skip: flag.optional(),
});

export const PermissionGroupClientSchema = z.object({
  clientDatabaseId: integer,
  uniqueId: text.optional(),
  nickname: text.optional(),
});
export type PermissionGroupClient = z.infer<typeof PermissionGroupClientSchema>;

export const PermissionGroupClientsRequestSchema = z.object({ groupId: positive });

export const PermissionGroupClientMutateSchema = z.object({ groupId: positive, clientDatabaseId: positive });

export const ResolveClientDatabaseIdSchema = z.object({ clientId: positive.optional(), uniqueId: filled.optional() });

export const PermissionOverviewQuerySchema = z.object({ clientDatabaseId: positive, channelId: count });

export const PermissionOverviewEntrySchema = z.object({
  type: integer,
  id1: integer,
  id2: integer,
  permissionId: integer,
  value: number,
  negated: flag,
  skip: flag,
  granted: flag,
});
export type PermissionOverviewEntry = z.infer<typeof PermissionOverviewEntrySchema>;

export const PermissionEditorTabSchema = z.enum([
  'groups-server',
  'groups-channel',
  'channel',
  'client',
  'client-channel',
]);
export type PermissionEditorTab = z.input<typeof PermissionEditorTabSchema>;

export const OwnPermissionsSchema = z.object({ known: flag, values: z.record(number) });
export type OwnPermissions = z.infer<typeof OwnPermissionsSchema>;

export const permissionsCommands = {
  'connection:get-permission-overview': command(PermissionOverviewQuerySchema, PermissionOverviewEntrySchema.array()),
  'permissions:get-catalog': command(none, PermissionCatalogSchema),
  'permissions:get-own': command(none, OwnPermissionsSchema.nullable()),
  'permissions:list-groups': command(ListPermissionGroupsRequestSchema, PermissionGroupInfoSchema.array()),
  'permissions:create-group': command(CreatePermissionGroupSchema),
  'permissions:rename-group': command(RenamePermissionGroupSchema),
  'permissions:delete-group': command(DeletePermissionGroupSchema),
  'permissions:copy-group': command(CopyPermissionGroupSchema, z.object({ id: positive })),
  'permissions:copy-values': command(CopyPermissionValuesSchema),
  'permissions:list-values': command(PermissionSubjectSchema, AssignedPermissionSchema.array()),
  'permissions:set-value': command(SetPermissionValueSchema),
  'permissions:remove-value': command(RemovePermissionValueSchema),
  'permissions:list-group-clients': command(PermissionGroupClientsRequestSchema, PermissionGroupClientSchema.array()),
  'permissions:add-group-client': command(PermissionGroupClientMutateSchema),
  'permissions:remove-group-client': command(PermissionGroupClientMutateSchema),
  'permissions:resolve-client-database-id': command(
    ResolveClientDatabaseIdSchema,
    z.union([z.object({ clientDatabaseId: number.nullable() }), number]).nullable(),
  ),
};

export const permissionsEvents = {
  'permissions:on-groups-changed': PermissionGroupsChangedSchema,
  'permissions:on-own-changed': z.unknown(),
};
