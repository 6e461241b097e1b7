import { expect, onTestFinished, test, vi } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { findSink } from './output-routing';
import { forgetSink } from './preferences';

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
