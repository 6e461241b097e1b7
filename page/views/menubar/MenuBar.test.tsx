import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import { I18nProvider, t } from '../../i18n';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { Modal } from '../../ui/Modal';
import { MenuBar } from './MenuBar';

beforeEach(() => {
  useMainStore.setState(useMainStore.getInitialState());
  render(<MenuBar />, { wrapper: I18nProvider });
});

test('the keyboard alone reaches every menu', async () => {
  await userEvent.keyboard('{F10}');
  await screen.findByText(t('menu.connections.quit'));
  await userEvent.keyboard('{ArrowLeft}');
  await screen.findByText(t('menu.help.about'));
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Enter}');
  await waitFor(() => expect(backEnd.sent('updater:check')).toHaveLength(1));
  expect(screen.queryByRole('menu')).toBeNull();
});

test('a dialog above the window keeps the keys from the menus', async () => {
  render(<Modal title="Name">…</Modal>, { wrapper: I18nProvider });
  await userEvent.keyboard('{F10}{Control>}l{/Control}');
  expect([screen.queryByRole('menu'), backEnd.sent('app:open-dialog-window')]).toEqual([null, []]);
});

test('shortcuts act, those of a server only while connected', async () => {
  await userEvent.keyboard('{Control>}{F1}l{Shift>}L{/Shift}{/Control}');
  expect(backEnd.calls.map(({ channel }) => channel).filter((name) => name.startsWith('app:open'))).toEqual([
    'app:open-dialog-window',
    'app:open-server-list-window',
  ]);
});

test('an audio profile changes the engine and what the next start applies', async () => {
  await userEvent.click(screen.getByText(t('menu.self')));
  await screen.findByText(t('menu.self.audioProfileActive', { name: 'Push-to-Talk' }));
  await userEvent.click(screen.getByText(/Voice Activation/));
  await waitFor(() => expect(localStorage.getItem('orvane.audioProfile.active')).toBe('vad'));
  expect(backEnd.sent('voice:set-voice-activation')).toEqual([{ enabled: true, pushToTalk: false, threshold: 50 }]);
  expect(localStorage.getItem('orvane.settings.audio.pushToTalk')).toBe('false');
});
