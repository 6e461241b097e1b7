import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useI18n } from '../../i18n';
import { useServerOfView } from '../../window/connection';
import { routeOf, useOpening } from '../../window/route';
import { useOwnTitle, useWholeTitle } from '../../window/use-window';
import { dragRegion, WindowButtons } from './WindowControls';

const ActionsSlot = createContext<HTMLElement | null>(null);

/** Contacts are the same on all servers, and pokes come from any. */
const NAMES_NO_SERVER = ['dialog/contacts', 'poke-received'];

function useWindowTitle(): string {
  const own = useOwnTitle();
  const [title, setTitle] = useState('');
  const opening = useOpening();
  const { t, locale } = useI18n();
  const { server } = useServerOfView();
  useEffect(() => {
    const show = (title?: string) => setTitle(title || 'Orvane Yorn');
    window.yornShell?.title().then(show, () => show());
  }, [opening, locale]);
  const shown = own || title;
  const whole =
    shown && server && !NAMES_NO_SERVER.includes(opening.route) ? t('window.titleOn', { title: shown, server }) : shown;
  useEffect(() => useWholeTitle.setState(whole, true), [whole]);
  return whole;
}

/** Around every window but the main one, whose menu bar is its title bar. */
export function WindowFrame({ children }: { children: ReactNode }) {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const title = useWindowTitle();
  return (
    <div className="yorn-window">
      <header className="yorn-window-titlebar" {...dragRegion}>
        <img src="/brand/logo-128.png" alt="" width={18} height={18} draggable={false} />
        <h1 className="yorn-window-title yorn-ellipsis" dir="auto" title={title}>
          {title}
        </h1>
        <span className="yorn-window-drag" />
        <div className="yorn-window-titlebar-actions" ref={setSlot} />
        <WindowButtons fixed={routeOf() === 'poke-received'} />
      </header>
      <main className="yorn-window-body">
        <ActionsSlot.Provider value={slot}>{children}</ActionsSlot.Provider>
      </main>
    </div>
  );
}

/** Shows its children in the title bar of the frame around it. */
export function TitleBarActions({ children }: { children: ReactNode }) {
  const slot = useContext(ActionsSlot);
  return slot && createPortal(children, slot);
}
