import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeSetting } from '../../lib/settings';
import { backEnd } from '../../testing/backEnd';
import { lateAnswer, settled } from '../../testing/server';
import { applyAppearance } from './appearance';
import { useBlankPopout } from './popout';
import { startAppearance } from './themes';
import { useStatusBarPreferences, useViewPreferences } from './view-preferences';

const root = document.documentElement;
const property = (name: string) => root.style.getPropertyValue(name);

test('settings and the theme set the look, and the theme has the last word', async () => {
  backEnd.answer('theme:get-active', { css: 'a{}' });
  startAppearance();
  await waitFor(() => expect(root.lastElementChild?.textContent).toBe('a{}'));
  writeSetting('orvane.settings.appearance.theme', 'light');
  writeSetting('orvane.settings.chat.fontSize', 200);
  writeSetting('orvane.settings.appearance.talkGlowColor', '#f00');
  writeSetting('orvane.settings.appearance.whisperTalkGlowColor', 'nonsense');
  expect(root.dataset.theme).toBe('light');
  expect(['--chat-font-size', '--chat-line-height'].map(property)).toEqual(['17px', '23px']);
  expect(['soft', 'hue-on', 'sat-on', 'bright-off'].map((end) => property(`--talk-glow-${end}`))).toEqual([
    'rgba(255, 0, 0, 0.85)',
    '154deg',
    '1.33',
    '0.55',
  ]);
  expect(property('--whisper-talk-glow-hue-on')).toBe('0deg');

  backEnd.emit('theme:on-active-changed', { css: ' ', colorScheme: 'dark' });
  expect([root.dataset.theme, root.lastElementChild?.textContent]).toEqual(['dark', '']);
  expect(backEnd.sent('app:set-color-scheme').at(-1)).toEqual({ scheme: 'dark' });
});

test('of the fonts of other systems the page asks only for those that are installed', () => {
  window.yornFonts = { own: 'Source Sans 3', missing: ['Segoe UI', 'Tahoma'] };
  onTestFinished(() => void delete window.yornFonts);
  applyAppearance({ css: `:root { --font-ui: 'Segoe UI', Arial, Verdana, serif; --yorn-font: Tahoma, system-ui }` });
  expect(['font-ui', 'yorn-font'].map((token) => property(`--installed-${token}`))).toEqual([
    'Arial, Verdana, serif',
    '"Source Sans 3"',
  ]);
});

test('stored view preferences win over a fresh back end on the first load only', async () => {
  localStorage.setItem('dvk2.view.display', '{"showToolbar":false,"channelTreePoppedOut":true}');
  const first = renderHook(useViewPreferences);
  const kept = { showToolbar: false, channelTreePoppedOut: false, showSeasonalEffects: true };
  await waitFor(() => expect(backEnd.sent('app:patch-view-preferences')).toMatchObject([kept]));
  first.unmount();
  const { result } = renderHook(useViewPreferences);
  await waitFor(() => expect(result.current[0].showToolbar).toBe(true));
});

test('a pop-out mirrors styles that come later, and is forgotten when it goes', async () => {
  const popout = document.body.appendChild(document.createElement('iframe')).contentWindow!;
  vi.spyOn(window, 'open').mockReturnValue(popout);
  const { result } = renderHook(useBlankPopout);
  result.current.open();
  await waitFor(() => expect(result.current.root?.ownerDocument).toBe(popout.document));

  document.head.append(Object.assign(document.createElement('style'), { textContent: 'late{}' }));
  applyAppearance({ css: 'theme{}', colorScheme: 'light' });
  const { documentElement } = popout.document;
  await waitFor(() =>
    expect([documentElement.textContent, documentElement.dataset.theme]).toEqual(['late{}theme{}', 'light']),
  );
  popout.dispatchEvent(new Event('pagehide'));
  await waitFor(() => expect(result.current.root).toBeNull());
});

test('two quick choices both hold, whatever the back end still tells of the first', async () => {
  const told = lateAnswer();
  backEnd.answer('app:patch-status-bar-display-preferences', told.ask);
  const { result, unmount } = renderHook(useStatusBarPreferences);
  onTestFinished(unmount);
  await settled();
  const [, update] = result.current;
  act(() => void update({ ping: true }));
  act(() => void update({ identity: true }));
  const tell = (identity: boolean) =>
    backEnd.emit('app:on-status-bar-display-preferences-changed', { ...result.current[0], identity });
  act(() => tell(false));
  expect(result.current[0]).toMatchObject({ ping: true, identity: true });
  act(() => tell(true));
  await act(async () => told.give(null));
  expect(result.current[0]).toMatchObject({ ping: true, identity: true });
});
