// What the channel editor shows and sends.
import type { ChannelEditDetails, Payload, TreeNode } from '../../contract';
import { t } from '../../i18n';
import { channelLabel, findNode, parentOf, SERVER_NODE } from '../../services/tree/nodes';

export type Powers = ChannelEditDetails['neededPowers'];
export type ChannelForm = Omit<ChannelEditDetails, 'channelId' | 'siblings' | 'passwordSet' | 'neededPowers'>;
export type Sibling = ChannelEditDetails['siblings'][number];

export const NEW_CHANNEL: ChannelForm = {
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

export const NORMAL_POWERS = ['join', 'view', 'subscribe', 'descriptionView', 'modify', 'delete'] as const;
export const FILE_POWERS = ['browse', 'upload', 'download', 'rename', 'directoryCreate'] as const;
export const NO_POWERS = Object.fromEntries([...NORMAL_POWERS, ...FILE_POWERS].map((name) => [name, 0])) as Powers;

/** Of the fields that have no "channelEdit.field" of their own. */
export const LABELS: Partial<Record<string, string>> = {
  iconId: 'iconPicker.icon',
  channelType: 'channelEdit.section.channelType',
  isDefault: 'channelEdit.defaultChannel',
  orderAfterChannelId: 'channelEdit.section.orderAfter',
  encrypted: 'channelEdit.voiceEncrypted',
  maxClients: 'channelEdit.section.maxUsers',
  maxFamilyClients: 'channelEdit.section.maxUsersInTree',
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

/** A blank field leaves the password as it is; "-" takes it away from an existing channel. */
export function passwordIn(typed: string | null, isNew: boolean): { password?: string } {
  if (typed === null) throw new Error(t('common.passwordNotKept'));
  if (!typed.trim()) return {};
  return { password: typed === '-' && !isNew ? '' : typed };
}

type ChannelRecord = Omit<Payload<'connection:edit-channel'>, 'channelId'>;

/** Of an existing channel only what was changed; nothing when that is nothing. */
export function changesOf(
  changes: Partial<ChannelForm>,
  powers: Partial<Powers>,
  shownName: string,
  typed: string | null,
) {
  const { name, ...others } = changes;
  const record: ChannelRecord = { ...others, ...passwordIn(typed, false) };
  if (name !== undefined && name.trim() !== shownName.trim()) record.name = name.trim();
  if (Object.keys(powers).length > 0) record.neededPowers = powers;
  return Object.keys(record).length > 0 ? record : undefined;
}
