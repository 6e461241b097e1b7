import { create } from 'zustand';
import { answerInPage } from '../../bridge';
import { endWith, UNTIL_ANSWERED } from '../../lib/endings';
import { levelOf } from './levels';
import { Menu, type MenuProps } from './Menu';

const useShown = create<{ menu: (MenuProps & { serial: number }) | null }>(() => ({ menu: null }));
let menusShown = 0;

answerInPage('context-menu:show', (request) => {
  const { signal = UNTIL_ANSWERED } = request;
  if (signal.aborted) return Promise.resolve(null);
  useShown.getState().menu?.answer(null);
  return new Promise((resolve) => {
    const letGo = endWith(signal, () => answer(null));
    const answer = (id: string | null) => {
      letGo();
      useShown.setState({ menu: null });
      resolve(id);
    };
    if (levelOf(request.items).items.length === 0) return answer(null);
    const serial = ++menusShown;
    useShown.setState({ menu: { ...request, serial, answer } });
    request.follow?.((items) =>
      useShown.setState(({ menu }) => ({ menu: menu?.serial === serial ? { ...menu, items } : menu })),
    );
  });
});

/** Draws the menus that views ask for with "context-menu:show". */
export function ContextMenuHost() {
  const { menu } = useShown();
  return menu && <Menu key={menu.serial} {...menu} />;
}
