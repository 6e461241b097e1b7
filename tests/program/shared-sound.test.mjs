// What others hear of a shared screen: what the user's other programs play, and nobody's voice.
import { test } from 'node:test';
import { Chromium } from './chromium.mjs';
import { deskFor, stepsOf, until } from './driver.mjs';
import { PipeWire, PulseAudio } from './soundServers.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

const VOICE = 1000;
const GAME = 2000;
const FILM = 3000;

/** Ann hears somebody's voice while another program of hers plays a film. */
async function annOn(sound, desk, server) {
  await sound.start();
  const ann = await User.start(desk, 'Ann', { card: { env: {} } });
  await ann.connect(server);
  await server.addPerson('Kim');
  await server.talk('Kim', { hertz: VOICE });
  sound.play(FILM, 'speakers');
  await until(async () => {
    const [voice, film] = [await sound.hears(VOICE), await sound.hears(FILM)];
    return voice > 0.1 && film > 0.1;
  }, 'both from the speakers');
  return ann;
}

async function broadcastWithSound(program) {
  await program.click('.toolbar button', 'Broadcast your screen');
  await program.click('.modal label', 'Share system sound');
  await program.click('.modal [type=submit]');
  await program.sees('Stop sound', '.video-tile');
}

test('another peer connection hears the film alone, as long as it is shared', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const chromium = await Chromium.behind(t, elsewhere, server);
  const sound = new PipeWire(desk);
  const ann = await annOn(sound, desk, server);
  const step = stepsOf(t, desk, elsewhere);
  const hears = (...tones) =>
    until(() => String(chromium.seen.tones['0']) === String(tones), `the tones ${tones}`).catch((error) => {
      throw new Error(`${error.message}, but ${JSON.stringify(chromium.seen.tones)}`);
    });

  await step('on', async () => {
    await broadcastWithSound(ann.program);
    await hears(FILM);
  });
  await step('with a game that plays through ALSA', async () => {
    const end = sound.playByAlsa(GAME);
    await hears(GAME, FILM);
    end();
    await hears(FILM);
  });
  await step('off', async () => {
    await ann.program.click('.video-tile button', 'Stop sound');
    await hears();
  });
  await step('on again', async () => {
    const { energy } = chromium.seen;
    await ann.program.click('.video-tile button', 'Share sound');
    await until(() => chromium.seen.energy > energy + 0.1, 'its sound');
  });
});

test('another program hears it too, on the speakers that its user has chosen', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const ann = await annOn(new PulseAudio(desk), desk, server);
  const bob = await User.start(elsewhere, 'Bob');
  await bob.connect(server);
  await server.hush('Kim');
  await broadcastWithSound(ann.program);
  await bob.program.click('.side-panel-switch [role=tab]', 'Video');
  await bob.program.click('.video-tile button', 'Watch');
  await bob.card.hearsTone(FILM);
  await bob.program.click('.toolbar button', 'Mute speakers');
  await until(() => {
    bob.card.forget();
    return bob.card.heard().length === 0 || bob.card.loudness(FILM) < 0.01;
  }, 'silence while deafened');
});

test('without a sound server the screen is shared without sound, and the user is told', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const ann = await User.start(desk, 'Ann');
  await ann.connect(server);
  await ann.program.click('.toolbar button', 'Broadcast your screen');
  await ann.program.click('.modal label', 'Share system sound');
  await ann.program.click('.modal [type=submit]');
  await ann.program.sees('without sound');
  await ann.program.sees('Share sound', '.video-tile');
});
