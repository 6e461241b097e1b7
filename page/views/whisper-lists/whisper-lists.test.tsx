import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { I18nProvider, setLocale } from '../../i18n';
import { loadWhisperLists } from '../../services/whisper/lists';
import { backEnd } from '../../testing/backEnd';
import { channel, client, serverTree, startConnected } from '../../testing/server';
import { press } from '../../testing/views';
import { VoiceControl } from '../voice-control/VoiceControl';
import { targetsOf, withTargets } from './targets';
import WhisperListsDialog from './WhisperListsDialog';

test('a channel brings its channels on demand, and nobody is a target twice', () => {
  const [server] = serverTree(channel(1, 'A', [channel(2, 'B', [channel(3, 'C')]), client(5, 'Me', ['self'])]));
  const [first] = server.children!;
  const all = targetsOf(first, 'uid:home', true);
  expect(all.map(({ channelId, includeSubchannels }) => [channelId, includeSubchannels])).toEqual([
    [1, true],
    [2, true],
    [3, true],
  ]);
  expect(withTargets(all, targetsOf(first, 'uid:home'))).toHaveLength(3);
  expect([...targetsOf(first.children![1], 'uid:home'), ...targetsOf(first, '')]).toEqual([]);
});

test('a key that becomes a hotkey does nothing else', async () => {
  await startConnected();
  setLocale('en');
  render([<VoiceControl key={0} />, <WhisperListsDialog key={1} />], { wrapper: I18nProvider });
  await press('Create first list');
  await press('Hotkey (hold): No hotkey');
  await userEvent.keyboard('{Control>}d{/Control}');
  await press('Reply hotkey: No hotkey');
  await userEvent.keyboard('{Delete}');
  fireEvent.doubleClick(screen.getByText('Kim'));
  await waitFor(() =>
    expect(loadWhisperLists()).toMatchObject([
      { hotkey: 'ctrl+d', replyHotkey: 'delete', targets: [{ label: 'Kim' }] },
    ]),
  );
  expect(backEnd.sent('connection:disconnect')).toEqual([]);
  fireEvent.contextMenu(screen.getByRole('button', { name: /^Hotkey/ }));
  expect(loadWhisperLists()[0].hotkey).toBe('');
});
