import { useEffect, useState } from 'react';
import { useWindowConnection } from '../../window/connection';
import { usePolling } from '../../window/use-polling';
import { POLL_MS, type Sample, withSample } from './figures';

/** Asks every two seconds. A failure leaves the last figures, and adds nothing to the trend. */
export function useFigures<T>(key: string, ask: () => Promise<T>, sampleOf: (figures: NonNullable<T>) => Sample) {
  const { connected, visit } = useWindowConnection();
  const whole = connected ? `${key} ${visit}` : null;
  const { data, error } = usePolling(whole, ask, POLL_MS);
  const [samples, setSamples] = useState<Sample[]>([]);

  useEffect(() => setSamples([]), [whole]);
  useEffect(() => {
    if (data) setSamples((old) => withSample(old, sampleOf(data)));
    // `sampleOf` is written anew with every drawing, and means the same.
  }, [data]);
  return { data, error, samples };
}
