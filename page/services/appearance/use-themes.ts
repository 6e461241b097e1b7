import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { Theme } from '../../contract';
import { listThemes, subscribeTheme } from './themes';

/** The installed themes and the id of the one that is shown, "" for the program's own look. */
export function useThemes(onFailure: (failure: unknown) => void) {
  const [known, setKnown] = useState({ themes: [] as Theme[], active: '' });
  useEffect(() => {
    const load = async () => {
      try {
        const [themes, shown] = await Promise.all([listThemes(), orvaneInvoke('theme:get-active')]);
        setKnown({ themes, active: shown?.id ?? '' });
      } catch (failure) {
        setKnown(({ active }) => ({ themes: [], active }));
        onFailure(failure);
      }
    };
    void load();
    return subscribeTheme(load);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, []);
  return known;
}
