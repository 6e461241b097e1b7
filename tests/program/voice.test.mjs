import { test } from 'node:test';
import { deskFor, Program, until } from './driver.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';

test('one program is heard from the speakers of another, until a reload lets go of its key', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const join = async (nickname) => {
    const card = new SoundCard(desk);
    const program = await Program.start(desk, { env: card.env });
    await program.invoke('connection:connect', { address: server.address, nickname });
    await until(async () => (await program.invoke('connection:get-state')) === 'connected');
    return { card, program };
  };
  const speaker = await join('Speaker');
  const listener = await join('Listener');

  // No event sound has a tone this high. The page lets go of the key whenever it sets its keys up.
  speaker.card.playTone(3500);
  await until(async () => {
    await speaker.program.invoke('voice:set-voice-activation', { pushToTalk: true });
    await speaker.program.invoke('voice:set-ptt-held', true);
    return listener.card.loudness(3500) > 0.1;
  });

  await speaker.program.request('POST', '/refresh', {});
  await until(async () => (await speaker.program.invoke('voice:get-state')).pttHeld === false);
});

test('the echo test plays the microphone back', async (t) => {
  const desk = await deskFor(t);
  const card = new SoundCard(desk);
  const program = await Program.start(desk, { env: { ...card.env, ORVANE_YORN_MOCK_CAPTURE: '1' } });
  await program.click('[role=menuitem]', 'Self');
  await program.click('[role^=menuitem]', 'Echo');
  await program.click('.modal button', 'Start');
  // The web view's made-up microphone beeps at this pitch.
  await card.hearsTone(1500);
});
