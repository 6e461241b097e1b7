import type { MouseEvent } from 'react';
import type { Visit } from '../../contract';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { readText } from '../../lib/settings';
import { entry, separator, showMenu } from '../../menus/show';
import { AWAY_MESSAGE_KEY, readPresets } from '../../services/chat/message-presets';
import { mainStore, useConnectedId, useMainStore } from '../../store';
import { here } from '../../store/access';
import { draftPlaceAt } from '../../store/drafts';
import { serverLeft } from '../../store/endings';
import { IconButton } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { draftPlace } from '../../window/drafts';
import { prompt } from '../../window/prompt';
import './away.css';

const PRESETS_IN_MENU = 8;

const setAway = (value: boolean | string, where: { all?: boolean; at?: Visit } = {}) =>
  void mainStore().setAway(value, where).catch(mainStore().pushError);

async function askForMessage(all: boolean): Promise<void> {
  const at = here(); // whichever server is shown when it is sent
  const { away } = mainStore();
  const message = await prompt({
    title: t('away.messageTitle'),
    icon: 'client-away',
    label: t('away.messagePrompt'),
    placeholder: t('away.messagePlaceholder'),
    initialValue: typeof away === 'string' ? away : (readText(AWAY_MESSAGE_KEY) ?? ''),
    allowEmpty: true,
    maxLength: 255,
    presets: 'away',
    place: all ? draftPlace(null, 'away') : draftPlaceAt(at, 'away'),
    signal: UNTIL_ANSWERED,
  });
  if (message === null) return;
  setAway(message.trim() || true, { all, at });
}

async function showAwayMenu(below: DOMRect): Promise<void> {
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
  const away = useMainStore((state) => state.away !== false);
  const disabled = useConnectedId() === null;
  const openMenu = ({ currentTarget }: MouseEvent) =>
    showAwayMenu(currentTarget.parentElement!.getBoundingClientRect());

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
    </div>
  );
}
