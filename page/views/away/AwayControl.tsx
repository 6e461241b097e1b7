import { type MouseEvent, useState } from 'react';
import type { Visit } from '../../contract';
import { t, useI18n } from '../../i18n';
import { readText, writeSetting } from '../../lib/settings';
import { entry, separator, showMenu } from '../../menus/show';
import { AWAY_MESSAGE_KEY, readPresets } from '../../services/chat/message-presets';
import { mainStore, useConnectedId, useMainStore } from '../../store';
import { here } from '../../store/access';
import { serverLeft } from '../../store/endings';
import { FormButtons, IconButton, TextField } from '../../ui';
import { Modal } from '../../ui/Modal';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { draftPlace, useForm } from '../../window/drafts';
import './away.css';
import { NotSentYet } from '../shared/NotSentYet';
import { PresetPicker } from '../shared/PresetPicker';

const PRESETS_IN_MENU = 8;

const setAway = (value: boolean | string, where: { all?: boolean; at?: Visit } = {}) =>
  void mainStore().setAway(value, where).catch(mainStore().pushError);

/** `at`: the server that it was opened for, whichever is shown when it is sent. */
function AwayMessageDialog({ all, at, onClose }: { all: boolean; at: Visit; onClose(): void }) {
  const { t } = useI18n();
  const { away } = mainStore();
  const [current] = useState(typeof away === 'string' ? away : (readText(AWAY_MESSAGE_KEY) ?? ''));
  const [message, setMessage] = useForm<string>(draftPlace(null, 'away'), current);

  function close() {
    setMessage(current);
    onClose();
  }

  function submit() {
    // Plain away falls back on the stored message, which is the one that the user has just removed.
    if (!message.trim()) writeSetting(AWAY_MESSAGE_KEY, null);
    setAway(message.trim() || true, { all, at });
    close();
  }

  return (
    <Modal
      title={t('away.messageTitle')}
      icon="client-away"
      onClose={close}
      onSubmit={submit}
      footer={<FormButtons label={t('common.ok')} onCancel={close} />}
    >
      <NotSentYet />
      <TextField
        autoFocus
        label={t('away.messagePrompt')}
        placeholder={t('away.messagePlaceholder')}
        maxLength={255}
        value={message}
        onChange={setMessage}
      />
      <PresetPicker category="away" variant="list" onPick={setMessage} />
    </Modal>
  );
}

async function showAwayMenu(below: DOMRect, askForMessage: (all: boolean) => void): Promise<void> {
  const away = mainStore().away !== false;
  const icon = away ? 'present' : 'away';
  const groups: [label: string, icon: string | undefined, act: () => void][][] = [
    [
      [away ? t('away.goOnline') : t('away.setAwayThisServer'), icon, () => setAway(!away)],
      [t('away.setMessageThisServer'), undefined, () => askForMessage(false)],
    ],
    [
      [away ? t('away.goOnlineAllServers') : t('away.setAwayAllServers'), icon, () => setAway(!away, { all: true })],
      [t('away.setMessageAllServers'), undefined, () => askForMessage(true)],
    ],
    readPresets('away')
      .slice(0, PRESETS_IN_MENU)
      .map(({ message }) => [message, 'away', () => setAway(message)]),
  ];
  const choices = groups.flat();
  const items = groups.flatMap((group) => [
    separator,
    ...group.map((choice) => entry(String(choices.indexOf(choice)), choice[0], choice[1])),
  ]);
  const picked = await showMenu(items, below.left, below.bottom + 4, serverLeft());
  if (picked) choices[Number(picked)][2]();
}

/** The toolbar's two away buttons. */
export function AwayControl() {
  const { t } = useI18n();
  const away = useMainStore((state) => state.away !== false);
  const disabled = useConnectedId() === null;
  const [asking, setAsking] = useState<{ all: boolean; at: Visit }>();
  const openMenu = ({ currentTarget }: MouseEvent) =>
    showAwayMenu(currentTarget.parentElement!.getBoundingClientRect(), (all) => setAsking({ all, at: here() }));

  return (
    <div className="away-control">
      <IconButton
        label={away ? t('away.goOnline') : t('away.setAway')}
        pressed={away}
        disabled={disabled}
        onClick={() => void mainStore().toggleAway().catch(mainStore().pushError)}
      >
        <SpriteIcon id={away ? 'client-present' : 'client-away'} size={18} />
      </IconButton>
      <IconButton
        className="away-options"
        label={t('away.options')}
        aria-haspopup="menu"
        disabled={disabled}
        onClick={openMenu}
      >
        <SpriteIcon id="client-arrow_down" size={10} />
      </IconButton>
      {asking && <AwayMessageDialog {...asking} onClose={() => setAsking(undefined)} />}
    </div>
  );
}
