import './menubar.css';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { isOrvaneAvailable } from '../../bridge';
import { useI18n } from '../../i18n';
import { ownPermissions } from '../../menus/permissions';
import { mainStore } from '../../store';
import { hasModal } from '../../ui/Modal';
import { Menu } from '../context-menu/Menu';
import { dragRegion, WindowButtons } from '../frame/WindowControls';
import { runReporting, shortcutOf, SHORTCUTS } from './commands';
import { type Entry, MENUS } from './menus';

/** The main window's title bar, with its menus and their shortcuts. */
export function MenuBar() {
  const { t, rtl } = useI18n();
  const titles = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState<number | null>(null);
  const title = (index: number) => titles.current!.children[index] as HTMLElement;
  const beside = (index: number, by: number) => (index + (rtl ? -by : by) + MENUS.length) % MENUS.length;

  useEffect(() => {
    ownPermissions();
    const onKey = (event: globalThis.KeyboardEvent) => {
      const shortcut = shortcutOf(event);
      const toBar = event.key === 'F10' && !event.shiftKey;
      if (event.defaultPrevented || !(shortcut || toBar) || hasModal()) return;
      event.preventDefault();
      if (toBar) setOpen(0);
      else if (!event.repeat) void runReporting(SHORTCUTS[shortcut!]);
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, []);

  function onTitleKey(event: KeyboardEvent, index: number) {
    if (['ArrowDown', 'Enter', ' '].includes(event.key)) setOpen(index);
    else if (event.key === 'ArrowRight') title(beside(index, 1)).focus();
    else if (event.key === 'ArrowLeft') title(beside(index, -1)).focus();
    else return;
    event.preventDefault();
  }

  return (
    <header className="menu-bar yorn-row" {...dragRegion}>
      {isOrvaneAvailable() && (
        <span className="menu-bar-brand yorn-row">
          <img src="/brand/logo-128.png" alt="" width={18} height={18} draggable={false} />
          <span>Orvane</span>
        </span>
      )}
      <div ref={titles} className="menu-bar-titles" role="menubar" aria-label={t('menu.bar')}>
        {MENUS.map((menu, index) => (
          <button
            key={index}
            type="button"
            role="menuitem"
            aria-haspopup="menu"
            aria-expanded={open === index}
            tabIndex={index === 0 ? 0 : -1}
            onMouseDown={(event) => {
              event.preventDefault();
              setOpen(open === index ? null : index);
            }}
            onMouseEnter={() => open !== null && setOpen(index)}
            onKeyDown={(event) => onTitleKey(event, index)}
          >
            {menu.title()}
          </button>
        ))}
      </div>
      <span className="yorn-window-drag" />
      <WindowButtons />
      {open !== null && (
        <Dropdown
          key={open}
          menu={MENUS[open]}
          below={title(open).getBoundingClientRect()}
          close={() => setOpen(null)}
          goSideways={(by) => setOpen(beside(open, by))}
        />
      )}
    </header>
  );
}

/** Gives each entry its place as its id: "3", "3.1". */
function numbered(entries: Entry[], byId: Map<string, Entry>, prefix = ''): Entry[] {
  return entries.map((entry, index) => {
    const id = `${prefix}${index}`;
    byId.set(id, entry);
    return { ...entry, id, submenu: entry.submenu && numbered(entry.submenu, byId, `${id}.`) };
  });
}

interface DropdownProps {
  menu: (typeof MENUS)[number];
  below: DOMRect;
  close(): void;
  goSideways(by: 1 | -1): void;
}

function Dropdown({ menu, below, close, goSideways }: DropdownProps) {
  const { rtl } = useI18n();
  const [entries, setEntries] = useState<Entry[]>();
  useEffect(() => void Promise.resolve(menu.entries(mainStore())).then(setEntries), [menu]);
  if (!entries) return null;

  const byId = new Map<string, Entry>();
  const finishWith = (run?: () => unknown) => {
    close();
    // After the menu has gone and given the focus back, so that a dialog can take it.
    if (run) setTimeout(() => runReporting(run));
  };
  return createPortal(
    <Menu
      items={numbered(entries, byId)}
      x={rtl ? below.right : below.left}
      y={below.bottom + 4}
      answer={(id) => finishWith(byId.get(id ?? '')?.run)}
      bar={{
        label: menu.title(),
        goSideways,
        onOtherButton(id, { button, clientX, clientY }) {
          const { onMiddleClick, onRightClick } = byId.get(id)!;
          if (button === 1 && onMiddleClick) finishWith(onMiddleClick);
          if (button === 2 && onRightClick) finishWith(() => onRightClick(clientX, clientY));
        },
      }}
    />,
    document.body,
  );
}
