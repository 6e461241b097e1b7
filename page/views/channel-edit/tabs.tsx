// The channel editor's tabs. Each shows and changes its part of the draft.
import { useEffect, useId, useRef } from 'react';
import { orvaneOn } from '../../bridge';
import type { ServerInfo } from '../../contract';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { useAction } from '../../window/use-action';
import type { ConnectionCall } from '../../window/connection';
import { IconPicker } from '../shared/IconPicker';
import * as form from './form';

interface TabProps {
  draft: ui.Draft<form.ChannelForm>;
}

interface DescriptionProps extends TabProps {
  channelId?: string;
  call: ConnectionCall;
  /** For the server's own answer: only the server knows the description. */
  waits: boolean;
}

/** The text of the description can also be written in a window of its own, which answers by event. */
function DescriptionField({ draft, waits, channelId, call }: DescriptionProps) {
  const { run } = useAction();
  const id = useId();
  const source = useRef('');
  const openings = useRef(0);
  const { set } = draft;
  // The event names its source, and no connection.
  useEffect(
    () =>
      orvaneOn('app:on-channel-description-applied', (applied) => {
        if (!source.current || applied.source !== source.current) return;
        source.current = '';
        set({ description: applied.description });
      }),
    [set],
  );

  const openEditor = () =>
    run(() => {
      source.current = `channel-edit:${Date.now()}:${id}${++openings.current}`;
      return call('app:open-channel-description-window', {
        mode: 'form',
        channelId,
        name: draft.value.name,
        initialDescription: draft.value.description,
        source: source.current,
        showPreview: false,
      });
    });

  return (
    <ui.Row className="channel-description-row">
      <ui.TextArea
        label={t('channelEdit.field.description')}
        rows={3}
        disabled={waits}
        value={draft.value.description}
        onChange={(description) => draft.set({ description })}
      />
      <ui.IconButton icon="edit" label={t('infoPanel.editDescription')} disabled={waits} onClick={openEditor} />
    </ui.Row>
  );
}

interface StandardProps extends DescriptionProps {
  server?: ServerInfo;
  siblings: form.Sibling[];
  passwordSet?: boolean;
}

export function StandardTab({ siblings, server, passwordSet, ...props }: StandardProps) {
  const { value, set } = props.draft;
  return (
    <>
      <ui.Row>
        <ui.TextField
          autoFocus
          name="name"
          label={t('channelEdit.field.name')}
          maxLength={40}
          value={value.name}
          onChange={(name) => set({ name })}
        />
        <IconPicker
          source="channel-edit"
          iconId={value.iconId}
          serverUniqueId={server?.uniqueId ?? undefined}
          onChange={(iconId) => set({ iconId })}
        />
      </ui.Row>
      <ui.Row>
        <ui.TextField
          type="password"
          name="password"
          label={t('channelEdit.field.password')}
          placeholder={passwordSet ? t('channelEdit.field.passwordPlaceholderSet') : undefined}
          title={passwordSet ? t('channelEdit.field.passwordPlaceholderSet') : undefined}
          value={value.password}
          onChange={(password) => set({ password })}
        />
        <ui.TextField
          name="topic"
          label={t('channelEdit.field.topic')}
          maxLength={255}
          value={value.topic}
          onChange={(topic) => set({ topic })}
        />
      </ui.Row>
      <DescriptionField {...props} />
      <div className="channel-edit-columns">
        <ui.Card title={t('channelEdit.section.channelType')}>
          {(['temporary', 'semi-permanent', 'permanent'] as const).map((channelType) => (
            <ui.Radio
              key={channelType}
              name="type"
              label={t(`channelEdit.type.${channelType}`)}
              checked={value.channelType === channelType}
              onChange={() => set({ channelType })}
            />
          ))}
          <ui.Checkbox
            label={t('channelEdit.defaultChannel')}
            title={t('channelEdit.defaultFlagHint')}
            checked={value.isDefault}
            // A server always has a default channel: only making another one the default ends it.
            onChange={(isDefault) => (isDefault || !props.draft.baseline?.isDefault) && set({ isDefault })}
          />
        </ui.Card>
        <ui.Card title={t('channelEdit.section.moderation')}>
          <ui.Select
            label={t('channelEdit.section.orderAfter')}
            value={value.orderAfterChannelId}
            options={[
              { value: '', label: t('channelEdit.orderTop') },
              ...siblings.map(({ channelId, name }) => ({ value: channelId, label: name })),
            ]}
            onChange={(orderAfterChannelId) => set({ orderAfterChannelId })}
          />
          <ui.NumberField
            label={t('channelEdit.field.neededTalkPower')}
            value={value.neededTalkPower}
            onChange={(neededTalkPower) => set({ neededTalkPower })}
          />
        </ui.Card>
      </div>
    </>
  );
}

export function AudioTab({ draft: { value, set } }: TabProps) {
  const shown = form.presetOf(value);
  return (
    <>
      <ui.Card title={t('channelEdit.section.preset')}>
        {(['mobile', 'desktop', 'music', 'custom'] as const).map((preset) => (
          <ui.Radio
            key={preset}
            name="preset"
            label={t(`channelEdit.preset.${preset}`)}
            checked={shown === preset}
            onChange={() => preset !== 'custom' && set(form.PRESETS[preset])}
          />
        ))}
      </ui.Card>
      <ui.Card title={t('channelEdit.section.customSettings')}>
        <ui.Select
          label={t('channelEdit.field.codec')}
          value={String(value.codec)}
          options={[
            { value: '4', label: t('channelEdit.codec.opusVoice') },
            { value: '5', label: t('channelEdit.codec.opusMusic') },
          ]}
          onChange={(codec) => set({ codec: Number(codec) || 4 })}
        />
        <ui.Slider
          label={t('channelEdit.field.codecQuality')}
          min={1}
          max={10}
          value={value.codecQuality}
          onChange={(codecQuality) => set({ codecQuality })}
        />
        <span className="yorn-hint">
          {t('channelEdit.bandwidthRequired')} {ui.withUnit(ui.formatNumber(form.bandwidthOf(value), 2), 'KiB/s')}
        </span>
      </ui.Card>
    </>
  );
}

export function PermissionsTab({ draft: { value, set } }: TabProps) {
  const sections = [
    [t('channelEdit.section.normalPowers'), form.NORMAL_POWERS],
    [t('channelEdit.section.filetransferPowers'), form.FILE_POWERS],
  ] as const;
  const labels: Partial<Record<string, string>> = {
    descriptionView: t('channelEdit.powerDescriptionView'),
    directoryCreate: t('channelEdit.powerDirectoryCreate'),
  };
  return (
    <div className="channel-edit-columns">
      {sections.map(([title, names]) => (
        <ui.Card key={title} title={title} className="channel-powers">
          {names.map((name) => (
            <ui.NumberField
              key={name}
              label={`${labels[name] ?? t(`channelEdit.power.${name}`)}:`}
              value={value[name]}
              onChange={(power) => set({ [name]: power })}
            />
          ))}
        </ui.Card>
      ))}
    </div>
  );
}

interface LimitProps<Word extends string> {
  title: string;
  /** What it may be in place of a number. */
  words: readonly Word[];
  value: Word | number;
  onChange(value: Word | number): void;
}

function Limit<Word extends string>({ title, words, value, onChange }: LimitProps<Word>) {
  /** The last one, also while a word has taken its place. */
  const number = useRef(0);
  if (typeof value === 'number') number.current = value;
  return (
    <ui.Card title={title}>
      {words.map((word) => (
        <ui.Radio
          key={word}
          name={title}
          label={t(`channelEdit.${word}`)}
          checked={value === word}
          onChange={() => onChange(word)}
        />
      ))}
      <ui.Row className="channel-limit">
        <ui.Radio
          name={title}
          label={t('channelEdit.limited')}
          checked={typeof value === 'number'}
          onChange={() => onChange(number.current)}
        />
        <ui.NumberField
          label=""
          aria-label={title}
          disabled={typeof value !== 'number'}
          value={number.current}
          onChange={onChange}
        />
      </ui.Row>
    </ui.Card>
  );
}

const FORCED = [undefined, 'channelEdit.encryptionForcedOff', 'channelEdit.encryptionForcedOn'];

interface AdvancedProps extends TabProps {
  /** The server's: 1 forces it off, 2 on, for all channels. */
  encryptionMode: number;
}

export function AdvancedTab({ draft: { value, set }, encryptionMode }: AdvancedProps) {
  const forced = FORCED[encryptionMode];
  return (
    <>
      <ui.Card title={t('channelEdit.section.otherSettings')}>
        <ui.TextField
          label={t('channelEdit.field.phoneticName')}
          value={value.phoneticName}
          onChange={(phoneticName) => set({ phoneticName })}
        />
        <ui.Row>
          <ui.NumberField
            label={t('channelEdit.field.deleteDelay')}
            unit={t('common.seconds')}
            value={value.deleteDelay}
            onChange={(deleteDelay) => set({ deleteDelay })}
          />
          <ui.IconButton
            icon="refresh"
            label={t('channelEdit.resetTitle')}
            onClick={() => set({ deleteDelay: form.NEW_CHANNEL.deleteDelay })}
          />
        </ui.Row>
        <ui.Checkbox
          label={`${t('channelEdit.voiceEncrypted')}${forced ? ` ${t(forced)}` : ''}`}
          disabled={Boolean(forced)}
          checked={forced ? encryptionMode === 2 : value.encrypted}
          onChange={(encrypted) => set({ encrypted })}
        />
      </ui.Card>
      <div className="channel-edit-columns">
        <Limit
          title={t('channelEdit.section.maxUsers')}
          words={['unlimited']}
          value={value.maxClients}
          onChange={(maxClients) => set({ maxClients })}
        />
        <Limit
          title={t('channelEdit.section.maxUsersInTree')}
          words={['inherited', 'unlimited']}
          value={value.maxFamilyClients}
          onChange={(maxFamilyClients) => set({ maxFamilyClients })}
        />
      </div>
    </>
  );
}
