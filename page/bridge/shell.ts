export type WindowEdge = 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw';

/** What the program puts into the page (resources/shell/shell.js). */
export interface Shell {
  invoke(channel: string, payload: unknown): Promise<unknown>;
  /** One listener for each channel; the program sends only channels that have one. */
  listen(channel: string, listener: (args: unknown) => void): () => void;
  close(): Promise<void>;
  destroy(): Promise<void>;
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

let holds = 0;

/** Until the answer is called, the page doesn't close its window: for what must not be torn off. */
export function holdWindowOpen(): () => void {
  holds++;
  return () => void holds--;
}

export async function closeWindow(): Promise<void> {
  if (holds > 0) return;
  try {
    await shell().close();
  } catch (error) {
    console.warn('[window] close failed, destroying', error);
    await window.yornShell?.destroy().catch((failure) => console.error('[window] destroy failed', failure));
  }
}
