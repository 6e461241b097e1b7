// Windows have no decorations of the desktop's: moving, resizing and the three buttons are the page's work.
import './frame.css';
import { type MouseEvent, useEffect, useState } from 'react';
import { closeWindow, isOrvaneAvailable, shell } from '../../bridge';
import type { WindowEdge } from '../../bridge/shell';
import { t } from '../../i18n';
import { IconButton } from '../../ui';

const EDGES: WindowEdge[] = ['n', 'e', 's', 'w', 'ne', 'se', 'sw', 'nw'];

const SIGNS = {
  minimize: 'M1 6.5h10',
  maximize: 'M1.5 1.5h9v9h-9z',
  restore: 'M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2',
  close: 'M1.5 1.5l9 9M10.5 1.5l-9 9',
};

const Sign = ({ of }: { of: keyof typeof SIGNS }) => (
  <svg width="12" height="12" fill="none" stroke="currentColor" aria-hidden>
    <path d={SIGNS[of]} />
  </svg>
);

/** The desktop takes the pointer over only once it has moved: after a mere click the window would stick to it. */
function onceDragged(press: MouseEvent, start: () => Promise<void>): void {
  if (press.button !== 0 || !isOrvaneAvailable()) return;
  const pressed = new AbortController();
  const moved = (move: globalThis.MouseEvent) => {
    if (Math.hypot(move.screenX - press.screenX, move.screenY - press.screenY) < 3) return;
    pressed.abort();
    if (move.buttons & 1) void start();
  };
  window.addEventListener('mousemove', moved, { signal: pressed.signal });
  window.addEventListener('mouseup', () => pressed.abort(), { signal: pressed.signal });
}

const onControl = ({ target, currentTarget }: MouseEvent) =>
  !currentTarget.contains(target as Node) ||
  (target as Element).closest('button, a, input, select, [role^="menuitem"], [role="menu"]') !== null;

/** Spread on a title bar: it then moves the window, and a double click maximises. Controls in it stay controls. */
export const dragRegion = {
  onMouseDown(event: MouseEvent): void {
    if (onControl(event)) return;
    // Else the text below is selected until the desktop has taken the pointer over.
    event.preventDefault();
    onceDragged(event, () => shell().startDragging());
  },
  onDoubleClick: (event: MouseEvent) => void (onControl(event) || window.yornShell?.toggleMaximize()),
};

function useMaximized(): boolean {
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    const read = () => void window.yornShell?.isMaximized().then(setMaximized, () => {});
    read();
    window.addEventListener('resize', read);
    return () => window.removeEventListener('resize', read);
  }, []);
  return maximized;
}

/** A fixed window can only be closed. */
export function WindowButtons({ fixed = false }: { fixed?: boolean }) {
  const maximized = useMaximized();
  if (!isOrvaneAvailable()) return null;
  return (
    <div className="yorn-window-buttons">
      {!fixed && (
        <>
          <IconButton label={t('window.minimize')} onClick={() => shell().minimize()}>
            <Sign of="minimize" />
          </IconButton>
          <IconButton
            label={maximized ? t('window.restore') : t('window.maximize')}
            onClick={() => shell().toggleMaximize()}
          >
            <Sign of={maximized ? 'restore' : 'maximize'} />
          </IconButton>
        </>
      )}
      <IconButton className="is-close" label={t('window.close')} onClick={closeWindow}>
        <Sign of="close" />
      </IconButton>
    </div>
  );
}

export function ResizeEdges() {
  if (useMaximized()) return null;
  return EDGES.map((edge) => (
    <div
      key={edge}
      className={`yorn-window-edge is-${edge}`}
      style={{ cursor: `${edge}-resize` }}
      onMouseDown={(event) => {
        event.preventDefault();
        onceDragged(event, () => shell().startResizing(edge));
      }}
    />
  ));
}
