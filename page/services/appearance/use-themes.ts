import { useCallback, useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { Theme } from '../../contract';
import { listThemes, subscribeTheme } from './themes';

/** The installed themes and the id of the one that is shown, "" for the program's own look. */
export function useThemes(onFailure: (failure: unknown) => void) {
  const [themes, setThemes] = useState<Theme[]>([]);
  const [active, setActive] = useState('');
  const load = useCallback(async () => {
    try {
      const [list, shown] = await Promise.all([listThemes(), orvaneInvoke('theme:get-active')]);
      setThemes(list);
      setActive(shown?.id ?? '');
    } catch (failure) {
      setThemes([]);
      onFailure(failure);
    }
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, []);
  useEffect(() => {
    void load();
    return subscribeTheme(() => void load());
  }, [load]);
  return { themes, active, load };
}
