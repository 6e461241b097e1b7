import { expect, test, vi } from 'vitest';
import { backEnd } from '../testing/backEnd';
import { lateAnswer } from '../testing/server';
import { holdWindowOpen, installBridge, orvaneFollow, orvaneInvoke, orvaneOn } from '.';

test('bytes travel as lists, and a view only with its own window', async () => {
  const buffer = Uint8Array.from({ length: 16 }, (_, i) => i).buffer;
  await orvaneInvoke('native:smoke-test', { parts: [new DataView(buffer, 4, 4)], name: 'x' } as never);
  await orvaneInvoke('native:smoke-test');
  expect(backEnd.sent('native:smoke-test')).toEqual([{ parts: [{ __bytes: [4, 5, 6, 7] }], name: 'x' }, null]);
});

test('a listener that throws or leaves does not disturb the others', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  const stop = orvaneOn('app:on-quit-confirm', () => {
    throw new Error('broken');
  });
  orvaneOn('app:on-quit-confirm', heard);
  backEnd.emit('app:on-quit-confirm');
  stop();
  stop();
  backEnd.emit('app:on-quit-confirm');
  expect(heard.mock.calls).toEqual([[], []]);
});

test('an answer that was on its way when there was news is not taken', async () => {
  const ask = async (whileItWaits: (stop: () => void) => void) => {
    const late = lateAnswer();
    backEnd.answer('plugins:list', late.ask);
    const taken: unknown[] = [];
    const take = (list: unknown) => taken.push(list);
    const isOurs = (list: unknown) => list !== 'not for us';
    whileItWaits(orvaneFollow('plugins:on-changed', ['plugins:list'], take, undefined, isOurs));
    late.give('old');
    await new Promise((done) => setTimeout(done));
    return taken;
  };
  expect(await ask(() => {})).toEqual(['old']);
  expect(await ask(() => backEnd.emit('plugins:on-changed', 'new'))).toEqual(['new']);
  expect(await ask(() => backEnd.emit('plugins:on-changed', 'not for us'))).toEqual(['old']);
  expect(await ask((stop) => stop())).toEqual([]);
});

test('what holds a window decides when it closes, also by the desktop', async () => {
  installBridge();
  const close = async () => {
    dispatchEvent(new Event('yorn:close'));
    await Promise.resolve();
    return backEnd.windowOperations.length;
  };
  const answers = [false, true];
  const letGo = holdWindowOpen(() => answers.shift()!);
  expect([await close(), await close()]).toEqual([0, 1]);
  const stop = holdWindowOpen();
  letGo();
  expect(await close()).toBe(1);
  stop();
  expect(await close()).toBe(2);
});
