import { type KeyboardEvent, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { orderedSender } from '../../lib/ordered-sender';
import {
  addPreset,
  editPreset,
  type PresetCategory,
  removePreset,
  usePresets,
} from '../../services/chat/message-presets';
import { Badge, Button, List, Row, Tabs, TextField, TwoLines } from '../../ui';
import { draftPlace, useForm } from '../../window/drafts';
import { entriesOf, type Page } from './page';
import { Group, useBackEndSetting } from './rows';

const LONGEST = 255;
const CATEGORIES = { away: 'presetAway', kick: 'presetKick', ban: 'presetBan' } as const;
const HINTS = { away: 'presetsHintAway', kick: 'presetsHintKick', ban: 'presetsHintBan' } as const;
const PLACEHOLDERS = { away: 'placeholderAway', kick: 'placeholderKick', ban: 'placeholderBan' } as const;

const sendQuitMessage = orderedSender(({ message = '' }: { message?: string }) =>
  orvaneInvoke('connection:set-quit-message', { message }),
);

function Disconnect() {
  const [{ message }, change] = useBackEndSetting(
    { message: '' },
    () => orvaneInvoke('connection:get-quit-message'),
    sendQuitMessage,
  );
  return (
    <Group title={t('settings.messages.disconnectTitle')}>
      <TextField
        label={t('settings.application.quitMessage')}
        placeholder={t('settings.application.quitMessagePlaceholder')}
        maxLength={LONGEST}
        spellCheck
        value={message}
        onChange={(typed) => change({ message: typed.slice(0, LONGEST) })}
      />
    </Group>
  );
}

function Presets({ category }: { category: PresetCategory }) {
  const presets = usePresets(category);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const selected = presets.find(({ id }) => id === selectedId);
  const stored = selected?.message ?? '';
  const [text, setText] = useForm(draftPlace(null, 'preset', category, selectedId), stored);

  function clear() {
    setSelectedId(null);
    setText(stored);
  }

  function commit() {
    if (!text.trim()) return;
    if (selected) editPreset(category, selected.id, text);
    else addPreset(category, text);
    clear();
  }

  function remove() {
    removePreset(category, selected!.id);
    clear();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    commit();
  }

  return (
    <>
      <p className="yorn-hint settings-group-description">{t(`settings.messages.${HINTS[category]}`)}</p>
      <List
        className="settings-presets"
        label={t(`settings.messages.${CATEGORIES[category]}`)}
        items={presets}
        idOf={({ id }) => id}
        selectedId={selectedId}
        onSelect={({ id }) => setSelectedId(id)}
        empty={t('settings.messages.presetsEmpty')}
      >
        {({ message }) => <TwoLines name={message}>{t(`settings.messages.${CATEGORIES[category]}`)}</TwoLines>}
      </List>
      <TextField
        label={t('settings.messages.presetMessage')}
        placeholder={t(`settings.messages.${PLACEHOLDERS[category]}`)}
        maxLength={LONGEST}
        spellCheck
        value={text}
        onChange={setText}
        onKeyDown={onKeyDown}
      />
      <Row>
        <Button variant="primary" disabled={!text.trim()} onClick={commit}>
          {selected ? t('common.save') : t('settings.messages.addPreset')}
        </Button>
        <Button disabled={!selected} onClick={remove}>
          {t('common.delete')}
        </Button>
        {selected && <Button onClick={clear}>{t('common.cancel')}</Button>}
      </Row>
    </>
  );
}

function MessagesPage() {
  const [category, setCategory] = useState<PresetCategory>('away');
  const counts = { away: usePresets('away').length, kick: usePresets('kick').length, ban: usePresets('ban').length };
  const tabs = (Object.keys(CATEGORIES) as PresetCategory[]).map((id) => ({
    id,
    label: (
      <>
        {t(`settings.messages.${CATEGORIES[id]}`)} <Badge>{counts[id]}</Badge>
      </>
    ),
  }));
  return (
    <>
      <Disconnect />
      <Group title={t('settings.messages.presetsTitle')} description={t('settings.messages.presetsDescription')}>
        <Tabs<PresetCategory>
          label={t('settings.messages.presetsTitle')}
          tabs={tabs}
          value={category}
          onChange={setCategory}
        />
        <Presets key={category} category={category} />
      </Group>
    </>
  );
}

export const messagesPage: Page = {
  id: 'messages',
  icon: 'M4.5 4.5h11A1.5 1.5 0 0 1 17 6v8a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 3 14V6a1.5 1.5 0 0 1 1.5-1.5zM3.5 6l6.5 5 6.5-5',
  entries: [
    { label: 'settings.messages.disconnectTitle' },
    { label: 'settings.application.quitMessage', group: 'settings.messages.disconnectTitle' },
    ...entriesOf('messages', 'presetsTitle', 'presetMessage', 'addPreset'),
  ],
  View: MessagesPage,
};
