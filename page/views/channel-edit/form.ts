// What the channel editor shows and sends.
import type { ChannelEditDetails, Payload, TreeNode } from '../../contract';
import { t } from '../../i18n';
import { only } from '../../lib/compare';
import { channelLabel, findNode, parentOf, SERVER_NODE } from '../../services/tree/nodes';

type Powers = ChannelEditDetails['neededPowers'];
/** Without the password and the powers, which stand among them in the form. */
type Properties = Omit<ChannelEditDetails, 'channelId' | 'siblings' | 'passwordSet' | 'neededPowers'>;
export type ChannelForm = Properties & Powers & { password: string | null };
export type Sibling = ChannelEditDetails['siblings'][number];

export const NORMAL_POWERS = ['join', 'view', 'subscribe', 'descriptionView', 'modify', 'delete'] as const;
export const FILE_POWERS = ['browse', 'upload', 'download', 'rename', 'directoryCreate'] as const;
export const NO_POWERS = Object.fromEntries([...NORMAL_POWERS, ...FILE_POWERS].map((name) => [name, 0])) as Powers;

export const NEW_CHANNEL: ChannelForm = {
  ...NO_POWERS,
  password: '',
  name: '',
  topic: '',
  description: '',
  phoneticName: '',
  iconId: 0,
  channelType: 'permanent',
  isDefault: false,
  orderAfterChannelId: '',
  neededTalkPower: 0,
  codec: 4,
  codecQuality: 6,
  encrypted: false,
  deleteDelay: 60,
  maxClients: 'unlimited',
  maxFamilyClients: 'inherited',
};

/** Of the fields that have no "channelEdit.field" of their own. */
export const LABELS: Partial<Record<string, string>> = {
  iconId: 'iconPicker.icon',
  channelType: 'channelEdit.section.channelType',
  isDefault: 'channelEdit.defaultChannel',
  orderAfterChannelId: 'channelEdit.section.orderAfter',
  encrypted: 'channelEdit.voiceEncrypted',
  maxClients: 'channelEdit.section.maxUsers',
  maxFamilyClients: 'channelEdit.section.maxUsersInTree',
  ...Object.fromEntries(Object.keys(NO_POWERS).map((power) => [power, 'channelEdit.tab.permissions'])),
};

/** "4" speaks, "5" plays music. */
export const PRESETS = {
  mobile: { codec: 4, codecQuality: 3 },
  desktop: { codec: 4, codecQuality: 6 },
  music: { codec: 5, codecQuality: 7 },
};
export type Preset = keyof typeof PRESETS | 'custom';

export function presetOf({ codec, codecQuality }: Pick<ChannelForm, 'codec' | 'codecQuality'>): Preset {
  const names = Object.keys(PRESETS) as (keyof typeof PRESETS)[];
  return names.find((name) => PRESETS[name].codec === codec && PRESETS[name].codecQuality === codecQuality) ?? 'custom';
}

/** In KiB/s. */
export const bandwidthOf = ({ codec, codecQuality }: Pick<ChannelForm, 'codec' | 'codecQuality'>) =>
  codec === 5 ? 2.4 + 1.15 * codecQuality : 0.91 + 0.8 * codecQuality;

/** The other channels below the same parent; a spacer by the name that it really has. */
export function siblingsIn(tree: TreeNode[], { channelId, parentId }: { channelId?: string; parentId?: string }) {
  const parent = channelId ? parentOf(tree, channelId) : findNode(tree, parentId || SERVER_NODE);
  return (parent?.children ?? [])
    .filter(({ id, type }) => (type === 'channel' || type === 'spacer') && id !== channelId)
    .map((node): Sibling => ({ channelId: node.id, name: channelLabel(node) }));
}

/** As the server's answer shows in the form. */
export const formOf = ({ neededPowers, ...details }: ChannelEditDetails): ChannelForm => ({
  ...details,
  ...neededPowers,
  password: '',
});

/** A blank password leaves it as it is; "-" takes it away from an existing channel. */
export function requestOf(
  fields: Partial<ChannelForm>,
  isNew: boolean,
): Omit<Payload<'connection:edit-channel'>, 'channelId'> {
  if (fields.password === null) throw new Error(t('common.passwordNotKept'));
  const neededPowers = only(fields, (name) => name in NO_POWERS && !(isNew && fields[name] === 0));
  const { password, ...properties } = only(fields, (name) => !(name in NO_POWERS)) as Partial<Properties> & {
    password?: string;
  };
  return {
    ...properties,
    ...(password?.trim() && { password: password === '-' && !isNew ? '' : password }),
    ...(Object.keys(neededPowers).length > 0 && { neededPowers }),
  };
}
