import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { TreeNode } from '../contract';
import { I18nProvider } from '../i18n';
import { backEnd } from '../testing/backEnd';
import { channel, client, serverTree, settled, startConnected } from '../testing/server';
import { setStatus, useSharing } from './sharing/state';
import { VideoButtons } from './VideoButtons';

const button = () => screen.getAllByRole('button')[0] as HTMLButtonElement;

const showTree = (...channels: TreeNode[]) =>
  act(async () => {
    backEnd.emit('connection:on-tree-changed', serverTree(...channels));
    await settled();
  });

test('the rights are those of the channel that the user is in', async () => {
  await startConnected();
  backEnd.answer('media:get-video-permissions', { screen: false, camera: false });
  render(<VideoButtons />, { wrapper: I18nProvider });
  await act(settled);
  expect(button().disabled).toBe(true);
  backEnd.answer('media:get-video-permissions', { screen: true, camera: true });
  const me = client(1, 'Me', ['self']);
  await showTree(channel(1, 'Lobby'), channel(2, 'Cinema', [me]));
  expect(button().disabled).toBe(false);
});

test('nothing can be shared before the own channel is known', async () => {
  await startConnected();
  await showTree();
  render(<VideoButtons />, { wrapper: I18nProvider });
  await act(settled);
  expect(button().disabled).toBe(true);
  await showTree(channel(1, 'Lobby', [client(1, 'Me', ['self'])]));
  expect(button().disabled).toBe(false);
});

test("a start that waits for the desktop's own picker can be ended", async () => {
  await startConnected();
  render(<VideoButtons />, { wrapper: I18nProvider });
  act(() => setStatus('screen', 'starting'));
  fireEvent.click(button());
  await act(() => import('./sharing/sharing'));
  await act(settled);
  expect(useSharing.getState().status.screen).toBe('idle');
});
