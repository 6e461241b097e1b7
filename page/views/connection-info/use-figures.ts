import { useEffect, useState } from 'react';
import { useWindowConnection } from '../../window/connection';
import { usePolling } from '../../window/use-polling';
import { POLL_MS, type Sample, withSample } from './figures';

/** Asks every two seconds. A failure leaves the last figures, and adds nothing to the trend. */
export function useFigures<T>(key: string, ask: () => Promise<T>, sampleOf: (figures: NonNullable<T>) => Sample) {
  const { connected, visit } = useWindowConnection();
  const full = connected ? `${key} ${visit}` : null;
  const { data, error } = usePolling(full, ask, POLL_MS);
  const [trend, setTrend] = useState<{ of: string | null; latest?: T; samples: Sample[] }>({ of: null, samples: [] });

  useEffect(() => {
    setTrend((old) => {
      const samples = old.of === full ? old.samples : [];
      if (data == null || (old.of === full && old.latest === data)) return { ...old, of: full, samples };
      return { of: full, latest: data, samples: withSample(samples, sampleOf(data)) };
    });
    // `sampleOf` is written anew with every drawing, and means the same.
  }, [full, data]);
  return { data, error, samples: trend.of === full ? trend.samples : [] };
}
