import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import type { EventLogEntry } from '../../contract';
import { I18nProvider } from '../../i18n';
import { mainStore, useMainStore } from '../../store';
import { takeEventLogEntry } from '../../store/event-log';
import { ServerLog } from './ServerLog';

let count = 0;
const tell = (text: string, more?: Partial<EventLogEntry>) =>
  act(() => takeEventLogEntry({ id: `${++count}`, timestamp: count, text, level: 'info', ...more }));
const texts = () => mainStore().eventLog.map(({ text }) => text);

test('what concerns the user outlives the comings and goings of others, and leaves room for them', () => {
  useMainStore.setState(useMainStore.getInitialState());
  tell('Not done (71)', { level: 'error' });
  tell('wake up', { kind: 'poke' });
  for (let at = 0; at < 300; at++) tell('left');
  expect(texts().slice(-3)).toEqual(['left', 'wake up', 'Not done (71)']);
  for (let at = 0; at < 300; at++) tell('kicked', { level: 'warn' });
  tell('came');
  expect([texts().length, texts()[0]]).toEqual([200, 'came']);
});

test('whoever reads further up keeps the line when older ones go', () => {
  const height = 20;
  const offsetTop = { configurable: true, get: (): number => 0 };
  offsetTop.get = function (this: HTMLElement) {
    return this.matches('.server-log-line') ? height * [...this.parentElement!.children].indexOf(this) : 0;
  };
  const before = Object.getOwnPropertyDescriptor(HTMLElement.prototype, 'offsetTop')!;
  Object.defineProperty(HTMLElement.prototype, 'offsetTop', offsetTop);
  onTestFinished(() => void Object.defineProperty(HTMLElement.prototype, 'offsetTop', before));
  useMainStore.setState(useMainStore.getInitialState());
  for (let at = 0; at < 200; at++) tell('left');
  render(<ServerLog />, { wrapper: I18nProvider });
  const list = screen.getByRole('log');
  Object.defineProperties(list, { scrollHeight: { value: 200 * height }, clientHeight: { value: 100 } });
  for (const scrollTop of [3900, 2000]) fireEvent.scroll(list, { target: { scrollTop } });
  for (let at = 0; at < 5; at++) tell('left');
  expect(list.scrollTop).toBe(2000 - 5 * height);
});
