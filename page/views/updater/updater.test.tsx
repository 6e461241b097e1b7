import { act, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { press, showInEnglish } from '../../testing/views';
import UpdaterWindow from './UpdaterWindow';

const status = { phase: 'available', currentVersion: '1.0', currentTimestamp: 1, latestVersion: '1.1' } as const;
const isOff = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;

test('an unreachable service says so and can be tried again', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  backEnd.answer('updater:refresh', () => Promise.reject(new Error('no network')));
  showInEnglish(<UpdaterWindow />);
  await screen.findByText('Update server unreachable. Please try again later.');
  backEnd.answer('updater:refresh', { ...status, canUpdate: false });
  await press('Try again');
  await screen.findByText('Development builds cannot be installed via the updater.');
  expect(isOff('Update now')).toBe(true);
});

test('an update can not be left, and a late status does not lead away from it; a failed one can', async () => {
  backEnd.answer('updater:refresh', status);
  showInEnglish(<UpdaterWindow />);
  await screen.findByText('Version 1.1 can be installed.');
  await press('Update now');
  act(() => backEnd.emit('updater:on-status', status));
  act(() => backEnd.emit('updater:on-progress', { message: 'Half', progress: 0.5 }));
  await screen.findByText('50%');
  expect(screen.getAllByRole<HTMLButtonElement>('button', { name: 'Please wait…' }).every((it) => it.disabled)).toBe(
    true,
  );
  act(() => backEnd.emit('updater:on-log', { type: 'info', message: 'one\ntwo' }));
  act(() => backEnd.emit('updater:on-finish', { ok: false }));
  expect(screen.getByRole('log').textContent).toMatch(/> one<.*> two<.*> Failed: Unknown error$/);
  expect([isOff('Close'), isOff('Try again')]).toEqual([false, false]);
});
