import { expect, onTestFinished, test, vi } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { chooseDevice } from './devices';
import { applySink, findSink } from './output-routing';
import { forgetSink, SINK_KEY } from './preferences';

const SINKS = { default: 'Default', usb: 'Acme Studio Mk2 Analog', hdmi: 'Monitor (HDMI 2)' };

function withSinks(): void {
  const outputs = Object.entries(SINKS).map(([deviceId, label]) => ({ kind: 'audiooutput', deviceId, label }));
  vi.stubGlobal('navigator', { mediaDevices: { enumerateDevices: async () => outputs } });
  onTestFinished(() => void vi.unstubAllGlobals());
  backEnd.answer('voice:get-devices', () => ({
    inputs: [],
    outputs: [{ id: 'ma-built-in', name: 'Onboard', outputDefault: true }],
  }));
  forgetSink();
}

test.each([
  ['ma-pulse-out:Monitor', '', 'hdmi'],
  ['ma-1', 'acme  studio (USB 3)', 'usb'],
  ['ma-1', 'Speakers Acme Deluxe', 'usb'],
  ['ma-1', 'Speakers Acme Deluxe Wireless', ''],
  ['ma-built-in', '', 'default'],
  ['hdmi', 'Unplugged', 'hdmi'],
])('the device "%s" named "%s" plays on "%s"', async (id, name, sink) => {
  withSinks();
  expect(await findSink({ id, name })).toBe(sink);
});

test('a remembered sink is given up when it fails, and when another device is chosen', async () => {
  withSinks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const setSinkId = vi.fn(async (id: string) => void (id in SINKS || (await Promise.reject(new Error('gone')))));
  const element = { setSinkId } as unknown as HTMLMediaElement;
  await chooseDevice('output', { id: 'ma-1', name: 'Monitor' });
  localStorage.setItem(SINK_KEY, 'gone');
  await applySink(element);
  await applySink(element);
  localStorage.setItem(SINK_KEY, 'hdmi');
  await chooseDevice('output', { id: 'ma-2', name: 'Acme Studio' });
  await applySink(element);
  expect(setSinkId.mock.calls.flat()).toEqual(['gone', 'hdmi', 'usb']);
});
