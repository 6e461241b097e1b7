// Windows whose content the main window draws, through a portal into the element that these hooks give.
import { useEffect, useRef, useState } from 'react';
import { addPage } from '../../lib/pages';
import { THEME_STYLE_ID } from './appearance';

type PopoutName = 'orvane-channel-video' | 'orvane-watch-together';

function copyAttributes(from: Element, to: Element): void {
  for (const name of to.getAttributeNames()) if (!from.hasAttribute(name)) to.removeAttribute(name);
  for (const { name, value } of from.attributes) to.setAttribute(name, value);
}

/** Keeps another document looking like this one until the result is called. */
function mirrorStyles(target: Document): () => void {
  const copied = new WeakSet<Element>();
  const themeStyle = target.documentElement.appendChild(target.createElement('style'));
  const mirror = () => {
    copyAttributes(document.documentElement, target.documentElement);
    copyAttributes(document.body, target.body);
    for (const sheet of document.head.querySelectorAll('style, link[rel="stylesheet"]')) {
      if (copied.has(sheet)) continue;
      copied.add(sheet);
      const copy = target.importNode(sheet, true);
      // A blank window has no address of its own to resolve against.
      if (sheet instanceof HTMLLinkElement) copy.setAttribute('href', sheet.href);
      target.head.append(copy);
    }
    const theme = document.getElementById(THEME_STYLE_ID);
    if (theme) observer.observe(theme, { childList: true });
    if (themeStyle.textContent !== theme?.textContent) themeStyle.textContent = theme?.textContent ?? '';
  };
  const observer = new MutationObserver(mirror);
  observer.observe(document.documentElement, { attributes: true, childList: true });
  observer.observe(document.head, { childList: true });
  observer.observe(document.body, { attributes: true });
  mirror();
  return () => observer.disconnect();
}

function usePopout(address: string, name: PopoutName, open: boolean, onClose: () => void, title?: string) {
  const [root, setRoot] = useState<HTMLElement | null>(null);
  const closed = useRef(onClose);
  closed.current = onClose;

  useEffect(() => {
    if (!open) return;
    const popout = window.open(address, name);
    if (!popout) return closed.current();
    const ended = new AbortController();
    const { signal } = ended;
    const gone = () => {
      if (signal.aborted) return;
      ended.abort();
      closed.current();
    };
    const loading = setInterval(() => {
      if (popout.closed || (address && popout.location.pathname !== address) || !popout.document.body) return;
      clearInterval(loading);
      signal.addEventListener('abort', mirrorStyles(popout.document));
      signal.addEventListener('abort', addPage(popout));
      popout.addEventListener('pagehide', gone);
      setRoot(popout.document.body.appendChild(Object.assign(popout.document.createElement('div'), { id: 'root' })));
    }, 30);
    const watching = setInterval(() => popout.closed && gone(), 1000);
    const end = () => ended.abort();
    window.addEventListener('pagehide', end);
    signal.addEventListener('abort', () => {
      clearInterval(loading);
      clearInterval(watching);
      window.removeEventListener('pagehide', end);
      setRoot(null);
      popout.close();
    });
    return end;
  }, [address, name, open]);

  useEffect(() => {
    if (root && title) root.ownerDocument.title = title;
  }, [root, title]);
  return root;
}

/** Has an address of the program, without which embedded players refuse to play. */
export function usePopoutWindow(name: PopoutName, open: boolean, onClose: () => void, title: string) {
  return usePopout('/popout.html', name, open, onClose, title);
}

export function useBlankPopout() {
  const [wanted, setWanted] = useState(false);
  const root = usePopout('', 'orvane-channel-video', wanted, () => setWanted(false));
  return { root, open: () => setWanted(true) };
}
