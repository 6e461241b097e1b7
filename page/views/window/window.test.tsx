import { act, createEvent, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { I18nProvider, t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { migrateLegacyKeys } from '../../lib/legacy-keys';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { askConfirm, ConfirmHost } from '../../ui/confirm';
import { ErrorBoundary } from './ErrorBoundary';
import { refuseLongPastes } from './long-pastes';

test('legacy keys move to the new prefix, where an existing value wins', () => {
  Object.assign(localStorage, { 'dralven.a': 'old', 'dralven.b': 'old', 'orvane.b': 'new' });
  migrateLegacyKeys();
  expect({ ...localStorage }).toEqual({ 'orvane.a': 'old', 'orvane.b': 'new' });
});

test('a text is not pasted that no server would take, and the user is told', () => {
  refuseLongPastes();
  render(<textarea maxLength={8192} defaultValue="begun" />);
  const isTaken = (letters: number) => {
    const clipboardData = { getData: () => 'x'.repeat(letters) };
    return fireEvent(screen.getByRole('textbox'), createEvent.paste(screen.getByRole('textbox'), { clipboardData }));
  };
  expect([isTaken(8000), useMainStore.getState().uiToast]).toEqual([true, null]);
  expect([isTaken(1_000_000), useMainStore.getState().uiToast]).toEqual([false, t('window.pasteTooLong')]);
});

test('a view that fails again after its reload is reported and stays on the crash panel', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  window.addEventListener('error', (event) => event.preventDefault());
  sessionStorage.setItem('orvane.window.autoReloaded', '1');
  const Broken = () => {
    throw new Error('x'.repeat(600));
  };
  render(<Broken />, { wrapper: ErrorBoundary });
  expect(screen.getAllByRole('button').map((button) => button.textContent)).toEqual([t('windowError.reload')]);
  expect(backEnd.calls).toMatchObject([{ payload: { window: 'main', kind: 'render', message: 'x'.repeat(500) } }]);
});

test('a question is answered by Enter, by Escape, by the next question, or by the end of what it is about', async () => {
  render(<ConfirmHost />, { wrapper: I18nProvider });
  const answers: Promise<boolean>[] = [];
  const ask = (danger = false, signal = UNTIL_ANSWERED) =>
    act(() => void answers.push(askConfirm({ title: 'Sure?', message: 'Really.', danger, signal })));
  ask();
  ask();
  await userEvent.keyboard('{Enter}');
  ask();
  await userEvent.keyboard('{Escape}');
  ask(true);
  await userEvent.keyboard('{Enter}');
  const gone = new AbortController();
  ask(false, gone.signal);
  act(() => gone.abort());
  expect(await Promise.all(answers)).toEqual([false, true, false, false, false]);
  expect(screen.queryByRole('alertdialog')).toBeNull();
});
