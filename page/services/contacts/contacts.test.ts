import { expect, onTestFinished, test, vi } from 'vitest';
import { findContact, storeSightings, touchLastSeen, upsertContact } from './contacts';

test('a busy server does not have the contact book written again and again', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  for (let number = 0; number < 200; ++number) upsertContact(`friend-${number}=`, { nickname: `Friend ${number}` });
  const stored = vi.spyOn(Storage.prototype, 'setItem');
  onTestFinished(() => stored.mockRestore());
  const bytes = () => stored.mock.calls.reduce((sum, [, text]) => sum + text.length, 0);
  const book = localStorage.getItem('orvane.contacts.v1')!.length;

  for (let minute = 0; minute < 24 * 60; ++minute) {
    touchLastSeen([{ uniqueId: `friend-${minute % 200}=`, nickname: 'Anna' }], 'Lobby');
    vi.advanceTimersByTime(60_000);
  }
  expect(bytes()).toBeGreaterThan(book);
  expect(bytes()).toBeLessThan(1_500_000);

  touchLastSeen([{ uniqueId: 'friend-7=', nickname: 'Kim' }], 'Other');
  upsertContact('friend-7=', { customName: 'K' });
  expect(findContact('friend-7=')).toMatchObject({ nickname: 'Kim', customName: 'K', lastSeenServer: 'Other' });
  vi.setSystemTime(Date.now() - 3_600_000); // it was an hour ahead
  touchLastSeen([{ uniqueId: 'friend-7=', nickname: 'Kim' }]);
  storeSightings();
  expect(findContact('friend-7=')!.lastSeenAt).toBe(Date.now());
});
