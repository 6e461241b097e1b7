import { useEffect, useRef, useState } from 'react';
import { Range } from '../../ui';

interface Props {
  label: string;
  value: number;
  max: number;
  valueText(value: number): string;
  /** Once, when the slider is let go. */
  onRelease(value: number): void;
}

/** While it is dragged, it shows the place under the pointer and leaves the value as it is. */
export function ReleaseSlider({ label, value, max, valueText, onRelease }: Props) {
  const [dragged, setDragged] = useState<number | null>(null);
  const track = useRef<HTMLSpanElement>(null);
  const release = useRef(onRelease);
  release.current = onRelease;

  // React's onChange comes with every move. The browser's own comes at the end.
  useEffect(() => {
    const input = track.current?.querySelector('input');
    const settle = () => {
      setDragged(null);
      if (input) release.current(input.valueAsNumber);
    };
    input?.addEventListener('change', settle);
    return () => input?.removeEventListener('change', settle);
  }, []);

  const shown = Math.min(dragged ?? value, max);
  return (
    <span ref={track} className="bot-slider yorn-row">
      <Range aria-label={label} aria-valuetext={valueText(shown)} value={shown} max={max} onChange={setDragged} />
      <span aria-hidden>{valueText(shown)}</span>
    </span>
  );
}
