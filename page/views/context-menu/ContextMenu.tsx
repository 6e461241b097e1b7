import { answerInPage } from '../../bridge';
import type { MenuRequest } from '../../contract/context-menu';
import { inTurn } from '../../lib/asking';
import { levelOf } from './levels';
import { Menu } from './Menu';

const { useShown, ask } = inTurn<MenuRequest, string | null>(null);

answerInPage('context-menu:show', (request) => {
  if (request.signal?.aborted || levelOf(request.items).items.length === 0) return Promise.resolve(null);
  const chosen = ask(request);
  const { id } = useShown.getState().shown!;
  request.follow?.((items) =>
    useShown.setState(({ shown }) => ({ shown: shown?.id === id ? { ...shown, items } : shown })),
  );
  return chosen;
});

/** Draws the menus that views ask for with "context-menu:show". */
export function ContextMenuHost() {
  const { shown } = useShown();
  return shown && <Menu key={shown.id} {...shown} />;
}
