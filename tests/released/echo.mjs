// What others hear of the program's own speakers, by way of the microphone beside them.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Console } from '../program/console.mjs';
import { sleep, until } from '../program/driver.mjs';
import { SoundCard } from '../program/soundCard.mjs';
import { start, usedData } from './program.mjs';

export const PIECE_SECONDS = 3;
export const SENTENCE = 'Everybody talks at once in this channel, and nobody listens to what the others have to say.';

const energyOf = (samples) => samples.reduce((sum, sample) => sum + sample * sample, 0);

/** By how many decibels `rest` is less than `whole`. */
export const decibels = (whole, rest) => Math.round(10 * Math.log10(whole / Math.max(rest, 1e-9)));

/** It sends all that its microphone hears. */
function startOn(desk, server, { airMs, isCancelled }) {
  const card = new SoundCard(desk);
  writeFileSync(join(card.folder, 'air'), `${airMs}`);
  const sound = { voiceActivation: false, pushToTalk: false, echoCancellation: isCancelled };
  return start(desk, usedData(desk, server, { 'audio-device-prefs.json': sound }), card.env);
}

/** Answers `echoes({ airMs, isCancelled })`: the energy of one piece after the other. */
export async function listenForEchoes(desk, server) {
  const ann = await server.addPerson('Ann');
  const card = new SoundCard(desk);
  const listener = new Console(desk, card.env);
  await listener.invoke('connection:connect', { address: server.address, nickname: 'Listener' });
  await until(async () => (await listener.invoke('connection:get-state')) === 'connected');
  await listener.invoke('voice:set-client-local-audio', { clientId: ann, muted: true });

  return async function* echoes(how) {
    const visitor = startOn(desk, server, how);
    const isThere = async () => (await server.clients()).some(({ nickname }) => nickname === 'Visitor');
    await until(isThere, 'the program on the server');
    try {
      // The first piece is for learning.
      for (let isLearnt = false; ; isLearnt = true) {
        await server.talk('Ann', { sentence: SENTENCE });
        card.forget();
        await sleep(1000 * PIECE_SECONDS);
        if (isLearnt) yield energyOf(card.heard());
      }
    } finally {
      desk.end(visitor);
      await server.kick('', 'Visitor');
    }
  };
}
