import { useEffect, useState } from 'react';
import { orvaneFollow } from '../../bridge';
import type { Direction } from './preferences';

/** What keeps the voice engine from the device; empty while it works, or isn't needed. */
export function useDeviceFault(direction: Direction): string {
  const [fault, setFault] = useState('');
  useEffect(
    () =>
      orvaneFollow('voice:on-device-faults-changed', ['voice:get-device-faults'], (faults) =>
        setFault(faults?.[direction] ?? ''),
      ),
    [direction],
  );
  return fault;
}
