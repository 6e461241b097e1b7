// Making and editing channels, and editing the server.
import { z } from 'zod';
import { command, count, filled, flag, integer, none, number, text } from './shapes';

const neededPowers = z.object({
  join: count.default(0),
  view: count.default(0),
  subscribe: count.default(0),
  descriptionView: count.default(0),
  modify: count.default(0),
  delete: count.default(0),
  browse: count.default(0),
  upload: count.default(0),
  download: count.default(0),
  rename: count.default(0),
  directoryCreate: count.default(0),
});

export const CreateChannelRequestSchema = z.object({
  parentChannelId: text.optional(),
  name: filled,
  password: text.optional(),
  topic: text.optional(),
  description: text.optional(),
  phoneticName: text.optional(),
  iconId: count.optional(),
  channelType: z.enum(['temporary', 'semi-permanent', 'permanent']).optional(),
  isDefault: flag.optional(),
  orderAfterChannelId: text.optional(),
  neededTalkPower: count.optional(),
  codec: count.optional(),
  codecQuality: integer.min(0).max(10).optional(),
  encrypted: flag.optional(),
  deleteDelay: count.optional(),
  maxClients: z.union([z.literal('unlimited'), count]).optional(),
  maxFamilyClients: z.union([z.literal('unlimited'), z.literal('inherited'), count]).optional(),
  neededPowers: neededPowers.partial().optional(),
});

export const EditChannelRequestSchema = CreateChannelRequestSchema.extend({
  channelId: filled,
  name: filled.optional(),
});

export const ChannelEditSiblingSchema = z.object({ channelId: text, name: text });

export const ChannelEditDetailsSchema = z.object({
  channelId: text,
  name: text,
  passwordSet: flag.default(false),
  topic: text.default(''),
  description: text.default(''),
  phoneticName: text.default(''),
  iconId: count.default(0),
  channelType: z.enum(['temporary', 'semi-permanent', 'permanent']).default('permanent'),
  isDefault: flag.default(false),
  orderAfterChannelId: text.default(''),
  siblings: ChannelEditSiblingSchema.array().default([]),
  neededTalkPower: count.default(0),
  codec: count.default(4),
  codecQuality: integer.min(0).max(10).default(6),
  encrypted: flag.default(false),
  deleteDelay: count.default(60),
  maxClients: z.union([z.literal('unlimited'), count]).default('unlimited'),
  maxFamilyClients: z.union([z.literal('unlimited'), z.literal('inherited'), count]).default('inherited'),
  neededPowers,
});
export type ChannelEditDetails = z.infer<typeof ChannelEditDetailsSchema>;

export const GetChannelEditDetailsRequestSchema = z.object({ channelId: filled, refresh: flag.optional() });

export const DeleteChannelRequestSchema = z.object({ channelId: filled });

export const EditableServerPropertiesSchema = z.object({
  virtualserver_name: text,
  virtualserver_password: text.optional(),
  virtualserver_maxclients: number,
  virtualserver_reserved_slots: number,
  virtualserver_icon_id: number,
  virtualserver_unique_identifier: text,
  virtualserver_welcomemessage: text,
  virtualserver_hostmessage: text,
  virtualserver_hostmessage_mode: number,
  virtualserver_hostbanner_gfx_url: text,
  virtualserver_hostbanner_url: text,
  virtualserver_hostbanner_gfx_interval: number,
  virtualserver_hostbanner_mode: number,
  virtualserver_hostbutton_tooltip: text,
  virtualserver_hostbutton_url: text,
  virtualserver_hostbutton_gfx_url: text,
  virtualserver_max_upload_total_bandwidth: number,
  virtualserver_upload_quota: number,
  virtualserver_max_download_total_bandwidth: number,
  virtualserver_download_quota: number,
  virtualserver_antiflood_points_tick_reduce: number,
  virtualserver_antiflood_points_needed_command_block: number,
  virtualserver_antiflood_points_needed_ip_block: number,
  virtualserver_needed_identity_security_level: number,
  virtualserver_codec_encryption_mode: number,
  virtualserver_default_server_group: number,
  virtualserver_default_channel_group: number,
  virtualserver_default_channel_admin_group: number,
  virtualserver_complain_autoban_count: number,
  virtualserver_complain_autoban_time: number,
  virtualserver_complain_remove_time: number,
  virtualserver_min_clients_in_channel_before_forced_silence: number,
  virtualserver_priority_speaker_dimm_modificator: number,
  virtualserver_channel_temp_delete_delay_default: number,
  virtualserver_name_phonetic: text,
  virtualserver_weblist_enabled: flag,
  virtualserver_log_client: flag,
  virtualserver_log_channel: flag,
  virtualserver_log_server: flag,
  virtualserver_log_query: flag,
  virtualserver_log_permissions: flag,
  virtualserver_log_filetransfer: flag,
});
export type EditableServerProperties = z.infer<typeof EditableServerPropertiesSchema>;

export const EditServerRequestSchema = EditableServerPropertiesSchema.partial();

export const editingCommands = {
  'connection:create-channel': command(CreateChannelRequestSchema),
  'connection:edit-channel': command(EditChannelRequestSchema),
  'connection:get-channel-edit-details': command(GetChannelEditDetailsRequestSchema, ChannelEditDetailsSchema),
  'connection:delete-channel': command(DeleteChannelRequestSchema),
  'connection:get-editable-server-properties': command(none, EditableServerPropertiesSchema.nullable()),
  'connection:edit-server': command(EditServerRequestSchema),
};
