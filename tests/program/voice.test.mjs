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
  const program = await Program.start(desk, { env: card.env });
  card.playTone(1500);
  await program.click('[role=menuitem]', 'Self');
  await program.click('[role^=menuitem]', 'Echo');
  await program.click('.modal button', 'Start');
  await card.hearsTone(1500);
});

/** In the page: its program has no voice engine from now on, and the server gives back what it hears. */
function withoutEngine() {
  const [claim, truth] = ['"nativeVoice":true', '"nativeVoice":false'];
  const deliver = (detail) => dispatchEvent(new CustomEvent('yorn:to-page', { detail }));
  const correct = (event) => {
    if (!event.detail.includes(claim)) return;
    event.stopImmediatePropagation();
    deliver(event.detail.replaceAll(claim, truth));
  };
  addEventListener('yorn:to-page', correct, true);
  addEventListener('yorn:to-shell', ({ detail }) => {
    const [, , channel, payload] = detail.split('\t');
    if (channel !== 'voice:send-frame') return;
    const { codec, data } = JSON.parse(payload);
    const frame = { connectionId: 'here', clientId: 7, codec, data: [...Uint8Array.fromBase64(data.__bytes)] };
    deliver(JSON.stringify([[0, 'voice:on-frame', [frame]]]));
    dispatchEvent(new Event('yorn:hand-out', { cancelable: true }));
  });
}

test('without a voice engine the page itself speaks and plays', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const card = new SoundCard(desk);
  const program = await Program.start(desk, { env: { ...card.env, ORVANE_YORN_MOCK_CAPTURE: '1' } });
  await program.invoke('connection:connect', { address: server.address, nickname: 'Speaker' });
  await program.run(withoutEngine);
  await program.invoke('voice:set-voice-activation', { enabled: false, pushToTalk: false });
  // The web view's made-up microphone beeps at this pitch.
  await card.hearsTone(1500);
});
