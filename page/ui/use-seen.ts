import { useEffect, useState } from 'react';

/** Whether what takes `place` as its reference has been in sight. */
export function useSeen(): { seen: boolean; place: (element: Element | null) => void } {
  const [seen, setSeen] = useState(false);
  const [element, place] = useState<Element | null>(null);
  useEffect(() => {
    if (!element || seen) return;
    const watcher = new IntersectionObserver((changes) => changes.some((it) => it.isIntersecting) && setSeen(true));
    watcher.observe(element);
    return () => watcher.disconnect();
  }, [element, seen]);
  return { seen, place };
}
