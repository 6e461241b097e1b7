import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { I18nProvider } from '../../i18n';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { tabs } from '../../testing/server';
import { WhisperHistory } from './WhisperHistory';

const whispers = (connectionId: string, clientId: number, nickname: string) =>
  act(() =>
    backEnd.emit('connection:on-talking-changed', {
      ...{ connectionId, clientId, talking: true, whispering: true },
      whisperer: { visit: connectionId === 'a' ? 1 : 2, nickname, uniqueId: `uid-${nickname}` },
    }),
  );
const names = () =>
  [...document.querySelectorAll('.whisper-history div > button')].map(({ firstChild }) => firstChild!.textContent);

beforeEach(() => {
  useMainStore.setState(tabs('a'));
  render(<WhisperHistory />, { wrapper: I18nProvider });
});

test('whoever whispers is answered on that server', async () => {
  whispers('b', 4, 'Cleo');
  fireEvent.click(screen.getByText('Cleo'));
  await waitFor(() =>
    expect(backEnd.sent('voice:start-whisper')).toMatchObject([
      { connectionId: 'b', visit: 2, people: [{ clientId: 4, clientUniqueId: 'uid-Cleo' }] },
    ]),
  );
});

test('the newest comes first, but no name moves away under the pointer', () => {
  whispers('a', 4, 'Cleo');
  whispers('a', 5, 'Dan');
  expect(names()).toEqual(['Dan', 'Cleo']);
  fireEvent.pointerEnter(screen.getByText('Cleo').parentElement!.parentElement!);
  whispers('a', 4, 'Cleo');
  whispers('a', 6, 'Eve');
  expect(names()).toEqual(['Dan', 'Cleo', 'Eve']);
  fireEvent.pointerLeave(screen.getByText('Cleo').parentElement!.parentElement!);
  expect(names()).toEqual(['Eve', 'Cleo', 'Dan']);
});
