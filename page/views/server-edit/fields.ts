// The server's properties as the editor shows them.
import type { EditableServerProperties, PermissionGroupTarget } from '../../contract';

export type Properties = Omit<EditableServerProperties, 'virtualserver_password'> & {
  virtualserver_password: string | null;
};
type Named<Value> = { [Name in keyof Properties]-?: Properties[Name] extends Value ? Name : never }[keyof Properties];

/** `label` is the end of a catalog key. */
export type Field = { label: string } & (
  | { text: Named<string>; lines?: number }
  | {
      number: Named<number>;
      min?: number;
      max?: number;
      whenEmpty?: number;
      fractions?: boolean;
      unit?: string;
      hint?: string;
    }
  | { choice: Named<number>; options: readonly string[] }
  | { group: Named<number>; kind: PermissionGroupTarget }
  | { flag: Named<boolean> }
);

export interface Section {
  title?: string;
  fields: Field[];
}

const number = (
  name: Named<number>,
  label: string,
  more: Partial<Extract<Field, { number: unknown }>> = {},
): Field => ({
  number: name,
  label: `field.${label}`,
  whenEmpty: 0,
  ...more,
});
/** -1 is no limit. */
const limit = (name: Named<number>, label: string, unit: string): Field => ({
  number: name,
  label: `field.${label}`,
  min: -1,
  hint: 'serverEdit.noLimit',
  unit,
});
const text = (name: Named<string>, label: string, lines?: number): Field => ({
  text: name,
  label: `field.${label}`,
  lines,
});
const log = (what: string, label: string): Field => ({
  flag: `virtualserver_log_${what}` as Named<boolean>,
  label: `log.${label}`,
});

/** By tab. Name, password and icon stand above those of the first. */
export const TABS = {
  general: [
    {
      fields: [
        number('virtualserver_maxclients', 'maxClients', { min: 1, whenEmpty: undefined }),
        number('virtualserver_reserved_slots', 'reservedSlots'),
        text('virtualserver_welcomemessage', 'welcomeMessage', 4),
      ],
    },
  ],
  host: [
    {
      title: 'hostMessage',
      fields: [
        text('virtualserver_hostmessage', 'message'),
        {
          choice: 'virtualserver_hostmessage_mode',
          label: 'field.mode',
          options: [
            'hostMessageMode.none',
            'hostMessageMode.log',
            'hostMessageMode.modal',
            'hostMessageMode.modalQuit',
          ],
        },
      ],
    },
    {
      title: 'hostBanner',
      fields: [
        text('virtualserver_hostbanner_gfx_url', 'bannerGfxUrl'),
        text('virtualserver_hostbanner_url', 'url'),
        number('virtualserver_hostbanner_gfx_interval', 'gfxInterval', { unit: 'common.seconds' }),
        {
          choice: 'virtualserver_hostbanner_mode',
          label: 'field.size',
          options: ['bannerMode.noAdjust', 'bannerMode.adjustIgnoreAspect', 'bannerMode.adjustKeepAspect'],
        },
      ],
    },
    {
      title: 'hostButton',
      fields: [
        text('virtualserver_hostbutton_tooltip', 'tooltip'),
        text('virtualserver_hostbutton_url', 'url'),
        text('virtualserver_hostbutton_gfx_url', 'iconUrl'),
      ],
    },
  ],
  transfers: [
    {
      title: 'upload',
      fields: [
        limit('virtualserver_max_upload_total_bandwidth', 'bandwidthLimit', 'serverEdit.unit.bytesPerSecond'),
        limit('virtualserver_upload_quota', 'uploadQuota', 'serverEdit.unit.mebibytes'),
      ],
    },
    {
      title: 'download',
      fields: [
        limit('virtualserver_max_download_total_bandwidth', 'bandwidthLimit', 'serverEdit.unit.bytesPerSecond'),
        limit('virtualserver_download_quota', 'downloadQuota', 'serverEdit.unit.mebibytes'),
      ],
    },
  ],
  antiflood: [
    {
      title: 'antiflood',
      fields: [
        number('virtualserver_antiflood_points_tick_reduce', 'pointsPerTickReduce'),
        number('virtualserver_antiflood_points_needed_command_block', 'pointsCommandBlock'),
        number('virtualserver_antiflood_points_needed_ip_block', 'pointsIpBlock'),
      ],
    },
  ],
  security: [
    {
      title: 'security',
      fields: [
        number('virtualserver_needed_identity_security_level', 'requiredSecurityLevel'),
        {
          choice: 'virtualserver_codec_encryption_mode',
          label: 'field.channelVoiceEncryption',
          // The server's 1 switches encryption off, and its 2 on.
          options: ['encryptionMode.individual', 'encryptionMode.disableGlobal', 'encryptionMode.forceGlobal'],
        },
      ],
    },
  ],
  misc: [
    {
      title: 'defaultGroup',
      fields: [
        { group: 'virtualserver_default_server_group', kind: 'server', label: 'field.serverGroup' },
        { group: 'virtualserver_default_channel_group', kind: 'channel', label: 'field.channelGroup' },
        { group: 'virtualserver_default_channel_admin_group', kind: 'channel', label: 'field.channelAdminGroup' },
      ],
    },
    {
      title: 'complain',
      fields: [
        number('virtualserver_complain_autoban_count', 'autobanCount'),
        number('virtualserver_complain_autoban_time', 'autobanDuration', { unit: 'common.seconds' }),
        number('virtualserver_complain_remove_time', 'removeAfter', { unit: 'common.seconds' }),
      ],
    },
    {
      title: 'other',
      fields: [
        number('virtualserver_min_clients_in_channel_before_forced_silence', 'minClientsForSilence'),
        {
          number: 'virtualserver_priority_speaker_dimm_modificator',
          label: 'field.prioritySpeakerDim',
          min: -1000,
          fractions: true,
          unit: 'serverEdit.unit.decibels',
        },
        number('virtualserver_channel_temp_delete_delay_default', 'tempChannelDeleteDelay', { unit: 'common.seconds' }),
        text('virtualserver_name_phonetic', 'phoneticName'),
        { flag: 'virtualserver_weblist_enabled', label: 'field.reportToServerList' },
      ],
    },
  ],
  log: [
    {
      title: 'logging',
      fields: [
        log('client', 'clients'),
        log('channel', 'channels'),
        log('server', 'server'),
        log('query', 'serverQuery'),
        log('permissions', 'permissions'),
        log('filetransfer', 'filetransfer'),
      ],
    },
  ],
} satisfies Record<string, Section[]>;

export type TabName = keyof typeof TABS;

const nameOf = (field: Field) => Object.values(field).find((value) => String(value).startsWith('virtualserver_'));

/** Of all fields, by their properties. */
export const LABELS = Object.fromEntries([
  ['virtualserver_name', 'serverEdit.field.serverName'],
  ['virtualserver_icon_id', 'iconPicker.icon'],
  ['virtualserver_password', 'serverEdit.field.password'],
  ...Object.values<Section[]>(TABS).flatMap((sections) =>
    sections.flatMap(({ fields }) => fields.map((field) => [nameOf(field), `serverEdit.${field.label}`])),
  ),
]) as Record<keyof Properties, string>;
