// From the start on a used data folder to the end, as one evening goes.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Chromium } from '../program/chromium.mjs';
import { Console } from '../program/console.mjs';
import { deskFor, stepsOf, until } from '../program/driver.mjs';
import { SoundCard } from '../program/soundCard.mjs';
import { PipeWire } from '../program/soundServers.mjs';
import { standInFor } from '../program/standin.mjs';
import { test } from 'node:test';
import { openAccessibility, press, program, start, usedData } from './program.mjs';

const SCREEN = '9';
const FILM = 3000;
const CARDS = { captureBackend: 'alsa', playbackBackend: 'alsa' };
const chosen = {
  'settings.json': { activity: { share: false, games: true, music: false }, quitMessage: 'Good night' },
  'audio-device-prefs.json': {
    ...CARDS,
    voiceActivation: false,
    pushToTalk: false,
    echoCancellation: true,
    masterVolume: 63,
  },
  'status-bar-display-prefs.json': { nickname: true, identity: true, ping: true },
};

test('asked for its options or its version it answers without any window', () => {
  const says = (option) => execFileSync(program, [option], { encoding: 'utf8', env: {} });
  assert.match(says('--version'), /^Orvane Yorn \d+\.\d+\.\d+\n$/);
  assert.match(says('--help'), /--standard-look/);
});

test('what people install talks, listens, shares its screen and keeps what was chosen', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const chromium = await Chromium.behind(t, elsewhere, server);
  await openAccessibility(desk);
  const step = stepsOf(t, desk, elsewhere);
  const sound = new PipeWire(desk); // for other programs; the voices have cards of their own
  await sound.start();
  const [card, friendsCard] = [new SoundCard(desk), new SoundCard(desk)];
  const friend = new Console(desk, friendsCard.env);
  const data = usedData(desk, server, chosen);
  const isThere = async () => (await server.clients()).some(({ nickname }) => nickname === 'Visitor');
  let program;

  const ends = async () => {
    await until(() => program.exitCode !== null, 'the end of the program');
    assert.equal(program.exitCode, 0, program.output);
  };
  const hearsFilm = () => String(chromium.seen.tones['0']) === String(FILM);

  await step('it enters the server, is heard and hears', async () => {
    await friend.invoke('voice:apply-audio-settings', CARDS);
    await friend.invoke('connection:connect', { address: server.address, nickname: 'Friend' });
    await until(async () => (await friend.invoke('connection:get-state')) === 'connected');
    program = start(desk, data, card.env);
    await until(isThere, 'the program on the server');
    card.playTone(1500);
    await friendsCard.hearsTone(1500);
    await server.addPerson('Ann');
    await server.talk('Ann', { hertz: 1000 });
    await card.hearsTone(1000);
    await server.hush('Ann');
  });

  await step('its screen is seen in Chromium, and what is played there is heard', async () => {
    sound.play(FILM, 'speakers');
    await press(desk, 'toggle button', 'Broadcast your screen');
    await press(desk, 'toggle button', 'Share system sound');
    await press(desk, 'push button', 'Broadcast');
    await until(() => chromium.seen.videos[SCREEN]?.frames > 20, 'a moving picture in Chromium');
    await until(hearsFilm, 'the film in Chromium');
  });

  await step('it says goodbye as its user chose, and the next start finds all choices', async () => {
    process.kill(program.pid, 'SIGTERM'); // as when somebody logs out
    await ends();
    await server.hears(/^clientdisconnect .*reasonmsg=Good\\snight/);
    await until(() => !hearsFilm(), 'silence in Chromium');
    program = start(desk, data, card.env);
    await until(isThere, 'the program on the server again');
    await friendsCard.hearsTone(1500);
    await press(desk, 'toggle button', 'Broadcast your screen');
    await press(desk, 'push button', 'Broadcast');
    await until(hearsFilm, 'the film in Chromium, as was chosen the last time');
    desk.run('wmctrl', '-c', 'Orvane Yorn');
    await press(desk, 'push button', 'Disconnect and quit');
    await ends();
    for (const [name, content] of Object.entries(chosen)) {
      const stored = JSON.parse(readFileSync(join(data, name), 'utf8'));
      assert.deepEqual({ ...stored, ...content }, stored, name);
    }
  });
});
