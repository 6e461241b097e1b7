// What people run is linked otherwise than what the other tests drive, and once lost most of its echo canceller by that.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { Console } from '../program/console.mjs';
import { deskFor, sleep, until } from '../program/driver.mjs';
import { SoundCard } from '../program/soundCard.mjs';
import { standInFor } from '../program/standin.mjs';
import { program, start, usedData } from './program.mjs';

const AIR_MS = 30;
const PIECE_MS = 3000;
const SENTENCE = 'Everybody talks at once in this channel, and nobody listens to what the others have to say.';

const energyOf = (samples) => samples.reduce((sum, sample) => sum + sample * sample, 0);

/** It sends all that its microphone hears. */
function startOn(desk, server, echoCancellation) {
  const card = new SoundCard(desk);
  writeFileSync(join(card.folder, 'air'), `${AIR_MS}`);
  const sound = { voiceActivation: false, pushToTalk: false, echoCancellation };
  return start(desk, usedData(desk, server, { 'audio-device-prefs.json': sound }), card.env);
}

test("the program and the echo canceller's library mean the same option by the long filter", () => {
  // Without it, much of an echo still goes away at times, by chance.
  assert.match(execFileSync('nm', ['-DC', program], { encoding: 'utf8' }), / V .*identifier<webrtc::ExtendedFilter>/);
});

test('of what comes from the speakers, others hear next to nothing', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const ann = await server.addPerson('Ann');
  const card = new SoundCard(desk);
  const listener = new Console(desk, card.env);
  await listener.invoke('connection:connect', { address: server.address, nickname: 'Listener' });
  await until(async () => (await listener.invoke('connection:get-state')) === 'connected');
  await listener.invoke('voice:set-client-local-audio', { clientId: ann, muted: true });

  /** Of one piece after the other. The first is for learning, and on a busy machine sound breaks up in some. */
  async function* echoes(isCancelled) {
    const visitor = startOn(desk, server, isCancelled);
    const isThere = async () => (await server.clients()).some(({ nickname }) => nickname === 'Visitor');
    await until(isThere, 'the program on the server');
    try {
      for (let piece = 0; piece < 8; piece++) {
        await server.talk('Ann', { sentence: SENTENCE });
        card.forget();
        await sleep(PIECE_MS);
        if (piece > 0) yield energyOf(card.heard());
      }
    } finally {
      desk.end(visitor);
      await server.kick('', 'Visitor');
    }
  }
  let whole = 0;
  for await (whole of echoes(false)) break;
  assert.ok(whole > 1, 'without the canceller there is an echo');
  const taken = [];
  for await (const rest of echoes(true)) {
    taken.push(Math.round(10 * Math.log10(whole / Math.max(rest, 1e-9))));
    if (taken.at(-1) >= 30) break;
  }
  t.diagnostic(`the echo canceller takes away ${taken.join(', then ')} dB`);
  assert.ok(Math.max(...taken) >= 20);
});
