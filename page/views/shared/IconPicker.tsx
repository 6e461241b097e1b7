import './shared.css';
import { orvaneOn } from '../../bridge';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { newId } from '../../lib/numbers';
import { entry, only, showMenu } from '../../menus/show';
import { useWindowConnection } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { ServerIcon } from './ServerIcon';

interface Props {
  /** 0 for none. */
  iconId: number;
  serverUniqueId?: string;
  /** The window that asks. */
  source: string;
  disabled?: boolean;
  onChange(iconId: number): void;
}

/** Icon ids are 32 bits without a sign, however the server writes them. */
const unsigned = (id: unknown) => Number(id) >>> 0;

/** For the last answer. It is for what was shown when it was asked for, whatever the window shows when it comes. */
let stopWaiting = () => {};

/** Shows an icon of the server and lets the user choose another one, in the icon window. */
export function IconPicker({ iconId, serverUniqueId, source, disabled, onChange }: Props) {
  const { run } = useAction();
  const { call } = useWindowConnection();

  async function choose(button: HTMLElement) {
    const { left, bottom } = button.getBoundingClientRect();
    const items = [
      entry('choose', iconId ? t('iconPicker.edit') : t('iconPicker.add')),
      ...only(iconId, entry('remove', t('iconPicker.remove'))),
    ];
    const chosen = await showMenu(items, left, bottom + 4, UNTIL_ANSWERED);
    if (chosen === 'remove') onChange(0);
    if (chosen !== 'choose') return;
    const asked = newId(source);
    stopWaiting();
    stopWaiting = orvaneOn('icons:on-picked', (picked) => {
      if (picked.source === asked && unsigned(picked.iconId)) onChange(unsigned(picked.iconId));
    });
    await run(() =>
      call('app:open-icon-viewer-window', {
        select: true,
        source: asked,
        ...(iconId && { iconId: unsigned(iconId) }),
      }),
    );
  }

  return (
    <button
      type="button"
      className="yorn-btn icon-picker"
      title={t('iconPicker.icon')}
      aria-label={t('iconPicker.icon')}
      aria-haspopup="menu"
      disabled={disabled}
      onClick={(event) => choose(event.currentTarget)}
    >
      {iconId ? (
        <ServerIcon iconId={unsigned(iconId)} serverUniqueId={serverUniqueId} />
      ) : (
        <span className="icon-none" />
      )}{' '}
      ▾
    </button>
  );
}
