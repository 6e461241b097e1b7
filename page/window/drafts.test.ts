import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { closeWindow, leaveWindow } from '../bridge';
import {
  draftIn,
  draftPlace,
  followDrafts,
  forgetDrafts,
  handOver,
  keepDraft,
  useForm,
  useReturned,
  useSetAside,
} from './drafts';

const AT_HOME = { address: 'home.test', identity: 'first' };
const EMPTY = { topic: '', message: '', limit: 0, password: '' as string | null };

const open = (place = 'form') =>
  renderHook(() => {
    const [form, set] = useForm(place, EMPTY);
    return { form, set, ...useReturned() };
  });
const write = ({ result }: ReturnType<typeof open>, change: Partial<typeof EMPTY>) =>
  act(() => result.current.set((old) => ({ ...old, ...change })));

function openAsWindow() {
  location.hash = '#dialog/form';
  onTestFinished(() => void (location.hash = ''));
  return open();
}

test('what was taken from the user comes back whole and marked, and of a password only that there was one', () => {
  followDrafts();
  const first = open();
  write(first, { topic: 'Chess' });
  write(first, { limit: 7, password: 'secret' });
  expect(first.result.current).toEqual({
    form: expect.objectContaining({ password: 'secret' }),
    set: expect.anything(),
  });
  first.unmount();
  document.dispatchEvent(new Event('visibilitychange'));
  expect(JSON.stringify(localStorage)).not.toContain('secret');

  forgetDrafts(); // as the next page, or the next start
  followDrafts();
  const { result } = open();
  expect(result.current.form).toEqual({ ...EMPTY, topic: 'Chess', limit: 7, password: null });
  act(() => result.current.beginAfresh!());
  expect(result.current).toEqual({ form: EMPTY, set: expect.anything() });
});

test.each([
  ['refused', false],
  ['taken back', true],
])('what comes back of an order that was %s says whether it had been sent', (_, isTakenBack) => {
  const first = open();
  write(first, { topic: 'Chess' });
  const end = handOver('form');
  first.unmount();
  end(false, isTakenBack);
  expect(open().result.current).toMatchObject({ form: { topic: 'Chess' }, wasSent: !isTakenBack });
});

test.each([
  ['closed by hand', { topic: 'a line' }, closeWindow, undefined],
  ['closed by hand with a longer text', { topic: 'two\nlines' }, closeWindow, 'whole'],
  ['closed by hand with a letter', { message: 'Hi' }, closeWindow, 'whole'],
  ['closed by hand with a stray key', { message: 'x' }, closeWindow, undefined],
  ['closed by the program', { topic: 'a line' }, leaveWindow, 'whole'],
])('a form that is %s', async (_, written, close, kept) => {
  followDrafts();
  const form = openAsWindow();
  write(form, { ...written, limit: 7 });
  await act(close);
  form.unmount();
  expect(draftIn('form')).toEqual(kept && { ...EMPTY, ...written, limit: 7 });
});

test('of a text that somebody else wrote only the change counts when its form is closed by hand', async () => {
  followDrafts();
  const over = 'Be kind to each other.\n'.repeat(9);
  for (const [typed, kept] of [
    [`${over}x`, undefined],
    [over.replace('kind', 'good'), 'whole'],
  ] as const) {
    location.hash = '#dialog/form';
    const { result, unmount } = renderHook(() => useForm<string>('description', over));
    act(() => result.current[1](typed));
    await act(closeWindow);
    unmount();
    location.hash = '';
    expect(draftIn('description')).toBe(kept && typed);
  }
});

test('an order that is refused when its form has gone is offered beside the next one, and takes nothing of that', () => {
  const first = open();
  write(first, { topic: 'First', message: 'one' });
  const end = handOver('form');
  expect([first.result.current.form.topic, draftIn('form')]).toEqual(['First', undefined]);
  first.unmount();
  const next = open();
  write(next, { topic: 'Second', limit: 7 });
  end(false);
  const { result } = renderHook(() => useSetAside());
  expect([next.result.current.form.topic, result.current[0].text]).toEqual(['Second', 'First\none']);
  act(() => result.current[0].takeUp());
  expect(next.result.current.form).toMatchObject({ topic: 'First', message: 'one' });
  expect(result.current[0].text).toBe('Second');
});

test('another window shows what is written in this one', () => {
  followDrafts();
  keepDraft('form', { ...EMPTY, topic: 'Chess' });
  document.dispatchEvent(new Event('visibilitychange'));
  forgetDrafts();
  const { result } = open();
  act(() => void window.dispatchEvent(new StorageEvent('storage', { key: 'orvane.draft.form' })));
  expect(result.current.form.topic).toBe('Chess');
});

test('what one writes is kept for who writes it, and where', () => {
  const places = [AT_HOME, { ...AT_HOME, identity: 'second' }, { ...AT_HOME, address: 'work.test' }];
  expect(new Set(places.map((at) => draftPlace(at, 'poke', 'uid-Kim'))).size).toBe(3);
});
