import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { draftIn, draftPlace, forgetDrafts, holdsDraft, keepDraft, shareDrafts, useKeptForm, useKeptText } from './drafts';

/** The keeper's other end: what the other windows hear, and what they say. */
function otherWindow() {
  const channel = new BroadcastChannel('orvane.windows');
  onTestFinished(() => channel.close());
  const heard: { topic: string; value: unknown }[] = [];
  let onHeard = () => {};
  channel.onmessage = ({ data }) => {
    heard.push(data);
    onHeard();
  };
  return {
    say: (topic: string, value: unknown = null) => channel.postMessage({ topic, value }),
    async hears(topic: string) {
      while (!heard.some((message) => message.topic === topic)) await new Promise<void>((next) => (onHeard = next));
      return heard.splice(0).find((message) => message.topic === topic)!.value;
    },
  };
}

test('the main window hands what was written to each window that opens, and that shows it', async () => {
  const place = draftPlace('home.test', 'message', 'uid-Kim');
  const other = otherWindow();
  shareDrafts();
  keepDraft(place, 'Hello');
  await other.hears('draft-kept');
  other.say('drafts-asked');
  expect(await other.hears('drafts-told')).toEqual([[place, 'Hello']]);

  // The page is ended, and made anew.
  forgetDrafts();
  shareDrafts();
  expect([draftIn(place), await other.hears('drafts-told')]).toEqual(['Hello', [[place, 'Hello']]]);

  onTestFinished(() => void (location.hash = ''));
  location.hash = '#dialog/admin-tool';
  keepDraft(place, undefined);
  shareDrafts();
  await other.hears('drafts-asked');
  const { result, unmount } = renderHook(() => useKeptText(place));
  expect([result.current[0], holdsDraft()]).toEqual(['', false]);
  await act(async () => {
    other.say('drafts-told', [[place, 'Hello']]);
    await expect.poll(holdsDraft).toBe(true);
  });
  expect(result.current[0]).toBe('Hello');
  act(() => result.current[1](''));
  expect(await other.hears('draft-kept')).toEqual([place, undefined]);
  expect(holdsDraft()).toBe(false);
  unmount();
});

test('of a form only the words outlive their window, and no switch that was tried', () => {
  const open = () => renderHook(() => useKeptForm('form', { topic: '', limit: 0, isDefault: false }, ['topic']));
  const first = open();
  act(() => {
    const [, set] = first.result.current;
    set((old) => ({ ...old, limit: 7, isDefault: true }));
    set((old) => ({ ...old, topic: 'Chess' }));
  });
  expect(first.result.current[0]).toEqual({ topic: 'Chess', limit: 7, isDefault: true });
  first.unmount();
  expect(open().result.current[0]).toEqual({ topic: 'Chess', limit: 0, isDefault: false });
});
