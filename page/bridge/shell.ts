export type WindowEdge = 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw';

/** What the program puts into the page (resources/shell/shell.js). */
export interface Shell {
  invoke(channel: string, payload: unknown): Promise<unknown>;
  /** One listener for each channel; the program sends only channels that have one. */
  listen(channel: string, listener: (args: unknown) => void): () => void;
  close(): Promise<void>;
  destroy(): Promise<void>;
  /** The page has something to show, so its window may. */
  stands(): Promise<void>;
  /** While it is held, a close by the desktop (Alt+F4) only sends the event "yorn:close" to this page. */
  hold(held: boolean): Promise<void>;
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  isMaximized(): Promise<boolean>;
  /** Call once the pointer has moved with its button down: after a mere click the window sticks to the pointer. */
  startDragging(): Promise<void>;
  startResizing(edge: WindowEdge): Promise<void>;
  title(): Promise<string>;
  setTitle(title: string): Promise<void>;
  /** The program tells the user when local storage doesn't reach the disk. */
  noteStorage(outcome: 'written' | 'refused'): Promise<void>;
}

declare global {
  interface Window {
    yornShell?: Shell;
    /** What `system-ui` stands for here, and the families of other systems that aren't installed. */
    yornFonts?: { own: string; missing: string[] };
  }
}

export function shell(): Shell {
  if (!window.yornShell) {
    throw new Error(
      'Die Programmierschnittstelle des Clients ist nicht verfügbar. Die Seite muss im Desktop-Client laufen, nicht allein im Browser.',
    );
  }
  return window.yornShell;
}

type MayClose = (isCancelled: boolean) => boolean | Promise<boolean>;

/** Its user has closed the window. Whoever still needs its page prevents the default, and calls `leaveWindow` later. */
export const CLOSED = 'orvane-window-closed';

const holds = new Set<{ mayClose: MayClose }>();

/** For what must not be torn off: until the answer is called, the window closes only if this allows it. */
export function holdWindowOpen(mayClose: MayClose = () => false): () => void {
  const hold = { mayClose };
  const tell = () => window.yornShell?.hold(holds.size > 0).catch(() => {});
  holds.add(hold);
  void tell();
  return () => {
    holds.delete(hold);
    void tell();
  };
}

async function close(isCancelled: boolean): Promise<void> {
  for (const { mayClose } of [...holds]) if (!(await mayClose(isCancelled))) return;
  if (dispatchEvent(new Event(CLOSED, { cancelable: true }))) await leaveWindow();
}

/** By its user's hand. What they have set going there goes on. */
export const closeWindow = () => close(false);

/** By the "Cancel" of its form, or Escape: that takes back what the form has set going. */
export const cancelWindow = () => close(true);

/** By the program: what is still unsent in it waits. */
export async function leaveWindow(): Promise<void> {
  try {
    await shell().close();
  } catch (error) {
    console.warn('[window] close failed, destroying', error);
    await window.yornShell?.destroy().catch((failure) => console.error('[window] destroy failed', failure));
  }
}
