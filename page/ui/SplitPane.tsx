import './layout.css';
import { type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { clamp } from '../lib/numbers';
import { readNumber, writeSetting } from '../lib/settings';
import { indexAfterKey } from './keys';

interface Props {
  /** "horizontal" sets the parts side by side. */
  direction: 'horizontal' | 'vertical';
  /** The handle's name for screen readers. */
  label: string;
  /** The first part's share and its limits, in percent. */
  initial: number;
  min?: number;
  max?: number;
  storageKey?: string;
  /** In pixels, for a second part that is of no use when it is smaller. */
  secondAtLeast?: number;
  children: [ReactNode, ReactNode];
}

const KEY_STEP = 2;

export function SplitPane({ direction, label, initial, min = 15, max = 80, children, ...props }: Props) {
  const { storageKey, secondAtLeast = 0 } = props;
  const [share, setShare] = useState(() => clamp(storageKey ? readNumber(storageKey, initial) : initial, min, max));
  const sideBySide = direction === 'horizontal';
  const store = (value: number) => storageKey && writeSetting(storageKey, value);

  function drag({ currentTarget: handle, pointerId, clientX, clientY }: PointerEvent) {
    if (!handle.hasPointerCapture(pointerId)) return;
    const pane = handle.parentElement!.getBoundingClientRect();
    const across = (document.dir === 'rtl' ? pane.right - clientX : clientX - pane.left) / pane.width;
    setShare(clamp(100 * (sideBySide ? across : (clientY - pane.top) / pane.height), min, max));
  }

  function step(event: KeyboardEvent) {
    const side = indexAfterKey(event, 1, 3, direction);
    if (side === undefined) return;
    event.preventDefault();
    const next = clamp(share + (side - 1) * KEY_STEP, min, max);
    setShare(next);
    store(next);
  }

  const tracks = `minmax(0, ${share}fr) 5px minmax(${secondAtLeast}px, ${100 - share}fr)`;
  return (
    <div
      className={`split-pane is-${direction}`}
      style={sideBySide ? { gridTemplateColumns: tracks } : { gridTemplateRows: tracks }}
    >
      <div className="split-part">{children[0]}</div>
      <div
        className="split-handle"
        role="separator"
        tabIndex={0}
        aria-label={label}
        aria-orientation={sideBySide ? 'vertical' : 'horizontal'}
        aria-valuenow={Math.round(share)}
        aria-valuemin={min}
        aria-valuemax={max}
        onMouseDown={(event) => event.preventDefault()}
        onPointerDown={(event) => event.button === 0 && event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={drag}
        onPointerUp={() => store(share)}
        onKeyDown={step}
      />
      <div className="split-part">{children[1]}</div>
    </div>
  );
}
