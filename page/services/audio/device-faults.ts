import { useEffect, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import type { Direction } from './preferences';

/** What keeps the voice engine from the device; empty while it works, or isn't needed. */
export function useDeviceFault(direction: Direction): string {
  const [fault, setFault] = useState<string>();
  useEffect(() => {
    orvaneInvoke('voice:get-device-faults').then(
      (asked) => setFault((newer) => newer ?? asked?.[direction]),
      () => {},
    );
    return orvaneOn('voice:on-device-faults-changed', (faults) => setFault(faults[direction]));
  }, [direction]);
  return fault ?? '';
}
