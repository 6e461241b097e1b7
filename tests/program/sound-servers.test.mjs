import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Console } from './console.mjs';
import { Desk, sleep, stepsOf, until } from './driver.mjs';
import { PipeWire, PulseAudio } from './soundServers.mjs';
import { standInFor } from './standin.mjs';

for (const Server of [PulseAudio, PipeWire])
  test(`a call through ${Server.name}`, async (t) => {
    const desk = await Desk.withoutScreen();
    t.after(() => desk.stop());
    const sound = new Server(desk);
    const standin = await standInFor(t);
    await standin.addPerson('Ann');
    const program = new Console(desk);
    const step = stepsOf(t);

    const error = async () => (await program.invoke('voice:get-state')).audioError;
    const sentFrames = async () => (await standin.clients('Visitor'))[0].voiceFrames;
    const framesDuring = async (work) => {
      const before = await sentFrames();
      await work();
      return (await sentFrames()) - before;
    };
    const isHeardBothWays = async () => {
      await standin.talk('Ann', { hertz: 1000 });
      await until(async () => (await sound.hears(1000)) > 0.1, 'Ann from the speakers');
      await standin.hush('Ann');
      const stop = sound.play(3500, 'mouth');
      await until(async () => (await framesDuring(() => sleep(500))) > 15, 'the voice at the server');
      stop();
      await until(async () => (await framesDuring(() => sleep(300))) === 0, 'the end of the voice');
    };

    await step('a server that starts after the program is found', async () => {
      await until(async () => (await error()) !== '', 'the missing sound to be told');
      await sound.start();
      await until(async () => (await error()) === '', 'the sound server to be found');
      const names = ['application.name = "Orvane Yorn"', 'media.name = "Voice chat"'];
      await until(() => names.every((name) => sound.control('list', 'sink-inputs').includes(name)), 'its stream');
    });

    await step('with nothing to play the speakers may rest', () =>
      until(() => !/\tspeakers\t.*RUNNING/.test(sound.control('list', 'short', 'sinks')), 'the speakers to rest'),
    );

    await step('voices go both ways', async () => {
      await program.invoke('connection:connect', { address: standin.address, nickname: 'Visitor' });
      await until(async () => (await program.invoke('connection:get-state')) === 'connected');
      await isHeardBothWays();
    });

    await step('a server that stumbles is heard again, also where it hands over much at once', async () => {
      if (Server === PipeWire) sound.setQuantum(4096);
      await sound.stumble(6);
      await isHeardBothWays();
      if (Server === PipeWire) sound.setQuantum(0);
    });

    if (Server === PipeWire)
      await step('streams that have lost their links get new ones', async () => {
        sound.cutLinks();
        await isHeardBothWays();
      });

    await step('what was chosen by its name is kept, whatever the desktop plays on', async () => {
      const { inputs, outputs } = await program.invoke('voice:get-devices');
      const choose = (direction, devices, label) => {
        const { id, name } = devices.find((device) => device.name === label);
        return program.invoke(`voice:set-${direction}-device`, { id, name });
      };
      await choose('input', inputs, 'USB_Headset');
      await choose('output', outputs, 'Desk_Speakers');
      await isHeardBothWays();
      sound.watchTelevision();
      const stop = sound.play(3500, 'television');
      assert.equal(await framesDuring(() => sleep(3000)), 0);
      stop();
      await isHeardBothWays();
      await program.invoke('voice:set-input-device', 'default');
    });

    await step('without a microphone nothing is sent, whatever the speakers play', async () => {
      const stop = sound.play(3500, 'speakers');
      await until(async () => (await sound.hears(3500)) > 0.1, 'the other program');
      sound.unplug();
      const frames = await framesDuring(() => sleep(3000));
      stop();
      assert.equal(await error(), 'No microphone found');
      assert.equal(frames, 0);
      sound.plugIn();
      await until(async () => (await error()) === '', 'the microphone');
      await isHeardBothWays();
    });

    await step('sound comes back by itself after the server has restarted', async () => {
      sound.end();
      await sleep(2000);
      await sound.start();
      const began = Date.now();
      await isHeardBothWays();
      assert.ok(Date.now() - began < 15_000);
    });
  });
