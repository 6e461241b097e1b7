// Opening windows, and what they exchange. `connectionId` pins a window to that connection.
import { z } from 'zod';
import { PokeReceivedSchema } from './actions';
import { PermissionEditorTabSchema, PermissionGroupTargetSchema } from './permissions';
import { command, count, filled, flag, none, number, positive, text } from './shapes';

export const OpenServerEditWindowSchema = z.object({ connectionId: filled.optional() });

export const OpenIconViewerWindowSchema = z.object({
  select: flag.optional(),
  iconId: count.optional(),
  source: filled.optional(),
  connectionId: filled.optional(),
});

export const OpenPermissionEditorWindowSchema = z.object({
  tab: PermissionEditorTabSchema.optional(),
  groupId: positive.optional(),
  channelId: positive.optional(),
  clientId: positive.optional(),
  clientDatabaseId: positive.optional(),
  connectionId: filled.optional(),
});

export const OpenPermissionGroupCreateWindowSchema = z.object({
  target: PermissionGroupTargetSchema,
  connectionId: filled.optional(),
});

export const OpenPermissionGroupRenameWindowSchema = OpenPermissionGroupCreateWindowSchema.extend({
  groupId: positive,
  name: text.optional(),
});

export const OpenServerGroupAssignmentWindowSchema = z.object({
  clientId: positive,
  clientDatabaseId: positive.optional(),
  nickname: text.optional(),
  isSelf: flag.optional(),
  connectionId: filled.optional(),
});

export const OpenChannelEditWindowSchema = z.object({
  mode: z.enum(['edit', 'create']),
  channelId: text.optional(),
  parentChannelId: text.optional(),
  name: text.optional(),
  connectionId: filled.optional(),
});

export const OpenSettingsWindowSchema = z.object({ page: filled.optional() });

export const OpenChannelFilesWindowSchema = z.object({
  channelId: filled,
  channelName: filled,
  pickAudioForBotId: filled.optional(),
  botDatabaseId: number.optional(),
  connectionId: filled.optional(),
});

export const OpenPokeReceivedWindowSchema = PokeReceivedSchema;

export const OpenChannelDescriptionWindowSchema = z.object({
  mode: z.enum(['server', 'form']).default('server'),
  channelId: filled.optional(),
  name: text.optional(),
  initialDescription: text.optional(),
  source: filled.optional(),
  showPreview: flag.optional(),
  connectionId: filled.optional(),
});

export const ChannelDescriptionWindowStateSchema = z.object({
  mode: z.enum(['server', 'form']),
  channelId: text.optional(),
  name: text.optional(),
  initialDescription: text,
  source: text.optional(),
  showPreview: flag,
  connectionId: text.nullable().optional(),
});
export type ChannelDescriptionWindowState = z.infer<typeof ChannelDescriptionWindowStateSchema>;

export const ChannelDescriptionAppliedSchema = z.object({
  description: text,
  source: filled.optional(),
  channelId: text.optional(),
});

export const ChannelDescriptionPreviewEventSchema = z.object({
  channelId: filled,
  description: text,
  connectionId: filled.optional(),
});
export type ChannelDescriptionPreviewEvent = z.infer<typeof ChannelDescriptionPreviewEventSchema>;

export const ViewPreferencesSchema = z.object({
  showToolbar: flag,
  showServerTabs: flag,
  showStatusBar: flag,
  showMasterVolume: flag,
  showHostBanner: flag,
  showInfoPanel: flag,
  channelTreePoppedOut: flag,
  showSeasonalEffects: flag,
});
export type ViewPreferences = z.infer<typeof ViewPreferencesSchema>;

export const StatusBarDisplayPreferencesSchema = z.object({
  nickname: flag,
  identity: flag,
  ping: flag,
  connectionQuality: flag,
  serverAddress: flag,
});
export type StatusBarDisplayPreferences = z.infer<typeof StatusBarDisplayPreferencesSchema>;

export const windowsCommands = {
  'app:open-server-edit-window': command(OpenServerEditWindowSchema),
  'app:open-icon-viewer-window': command(OpenIconViewerWindowSchema.optional()),
  'app:open-permission-editor-window': command(OpenPermissionEditorWindowSchema),
  'app:open-permission-group-create-window': command(OpenPermissionGroupCreateWindowSchema),
  'app:open-permission-group-rename-window': command(OpenPermissionGroupRenameWindowSchema),
  'app:open-server-group-assignment-window': command(OpenServerGroupAssignmentWindowSchema),
  'app:open-channel-edit-window': command(OpenChannelEditWindowSchema),
  'app:open-channel-description-window': command(OpenChannelDescriptionWindowSchema),
  'app:get-channel-description-window-state': command(none, ChannelDescriptionWindowStateSchema.nullable()),
  'app:apply-channel-description': command(ChannelDescriptionAppliedSchema, z.object({ ok: flag })),
  'app:preview-channel-description': command(ChannelDescriptionPreviewEventSchema),
  'app:clear-channel-description-preview': command(none),
  'app:open-settings-window': command(OpenSettingsWindowSchema.optional()),
  'app:open-profiles-window': command(none),
  'app:open-server-list-window': command(none),
  'app:open-channel-files-window': command(OpenChannelFilesWindowSchema),
  'app:open-poke-received-window': command(OpenPokeReceivedWindowSchema),
  'app:get-poke-received-list': command(none, PokeReceivedSchema.array()),
  'app:clear-poke-received-window': command(none),
  'app:prewarm-poke-window': command(none),
  'app:open-updater-window': command(none),
  'app:open-profile-create-window': command(none),
  'app:open-channel-tree-window': command(none),
  'app:close-channel-tree-window': command(none),
  'app:get-channel-tree-popout-state': command(none, z.object({ open: flag })),
  'app:open-connect-window': command(none),
  'app:hide-main-window': command(none),
  'app:hide-current-window': command(none),
  'app:focus-main-window': command(none),
  'app:resize-current-window': command(z.object({ width: number.optional(), height: number })),
  'app:open-dialog-window': command(z.object({ view: text, params: z.record(text) })),
  'app:get-view-preferences': command(none, ViewPreferencesSchema.nullable()),
  'app:patch-view-preferences': command(ViewPreferencesSchema.partial()),
  'app:get-status-bar-display-preferences': command(none, StatusBarDisplayPreferencesSchema.nullable()),
  'app:patch-status-bar-display-preferences': command(StatusBarDisplayPreferencesSchema.partial()),
  'app:set-main-window-layout-mode': command(
    z.object({ mode: z.enum(['tree-only', 'normal']), treeColumnWidth: number }),
  ),
};

export const windowsEvents = {
  'app:on-channel-description-applied': ChannelDescriptionAppliedSchema,
  'app:on-channel-description-preview': ChannelDescriptionPreviewEventSchema,
  'app:on-channel-description-preview-cleared': z.unknown(),
  'app:on-poke-received-updated': PokeReceivedSchema.array(),
  'app:on-channel-tree-popout-changed': z.object({ open: flag }),
  'app:on-view-preferences-changed': ViewPreferencesSchema,
  'app:on-status-bar-display-preferences-changed': StatusBarDisplayPreferencesSchema,
};
