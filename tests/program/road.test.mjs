// One call from start to end, between two real programs. Leaves screenshots in build/screenshots.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { deskFor, stepsOf, until } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

test('two people meet on a server', async (t) => {
  const server = await standInFor(t);
  await server.addChannel('Back room', 0, { channel_password: createHash('sha1').update('sesame').digest('base64') });
  const [ann, bob] = await Promise.all(['Ann', 'Bob'].map(async (name) => User.start(await deskFor(t), name)));
  const step = stepsOf(t, ann.desk, bob.desk);
  const bothSee = (...rows) => Promise.all([ann.seesTree(...rows), bob.seesTree(...rows)]);
  const atServer = async (who) => (await server.clients(who))[0];

  await step('they connect and see each other', async () => {
    await Promise.all([ann.connect(server), bob.connect(server)]);
    await bothSee('Lobby', 'Ann', 'Bob', 'Back room');
  });

  await step('they chat in the channel and in private', async () => {
    await ann.openChat('Lobby');
    await ann.writes('Is **anybody** here?');
    await bob.openChat('Lobby');
    await bob.readsInChat('Is anybody here?');

    await bob.choose('Ann', 'Open text chat');
    await bob.program.sees('Ann', '.chat-tab.active');
    await bob.writes('only me, a / and a \\');
    await ann.openChat('Bob');
    await ann.readsInChat('only me, a / and a \\');
    await ann.program.screenshot('road-chat');
  });

  await step('what she says comes from his speakers', async () => {
    await bob.hearsNothing();
    ann.speaks('Good evening, can you hear me over there?');
    await bob.hearsVoice();
    await bob.program.sees('Ann', '.tree-row.talking');
    await bob.program.screenshot('road-talking');
    await ann.hearsNothing();
  });

  await step('muted, her voice does not leave her computer', async () => {
    await ann.program.click('.toolbar button', 'Mute microphone');
    await bob.program.sees('Ann', '.tree-row.input-muted');
    await until(async () => {
      const before = (await atServer('Ann')).voiceFrames;
      await bob.hearsNothing();
      return (await atServer('Ann')).voiceFrames === before;
    }, 'a second without a frame from her');
    await ann.program.click('.toolbar button', 'Unmute microphone');
    await bob.hearsVoice();
  });

  await step('away, she is silent until she is back', async () => {
    await ann.program.click('.toolbar button', 'Set away');
    await bob.program.sees('Ann', '.tree-row.away');
    await bob.hearsNothing();
    await ann.program.click('.toolbar button', 'Go online');
    await bob.hearsVoice();
  });

  await step('he goes into a room with a password, where only her whisper reaches him', async () => {
    await bob.join('Back room');
    await bob.answers('barley');
    await bob.program.sees('Wrong channel password', '.modal');
    await bob.answers('sesame');
    await bothSee('Lobby', 'Ann', 'Back room', 'Bob');
    await ann.readsInLog('Bob switched from channel Lobby to Back room');
    await bob.hearsNothing();

    await ann.choose('Bob', 'Whisper');
    await ann.readsInLog('You are whispering to Bob');
    await bob.hearsVoice();
    await bob.program.sees('Ann', '.tree-row.whispering');
    await bob.program.screenshot('road-whisper');
  });

  await step('the server stops and returns, and each is where they were', async () => {
    await ann.openChat('Lobby');
    ann.desk.run('xdotool', 'type', 'some ');
    await server.stop('Back in a moment');
    for (const user of [ann, bob]) await user.readsInLog('The server has stopped (Back in a moment)');
    await ann.program.sees('Nobody hears you: Bob', '.toolbar-whisper');
    await Promise.all([ann.isReconnecting(), bob.isReconnecting()]);
    await bob.program.screenshot('road-stopped');
    // Of these letters each would be a hotkey.
    ann.desk.run('xdotool', 'type', 'mak');
    await server.comeBack();
    await Promise.all([ann.isConnected(), bob.isConnected()]);
    await ann.program.sees('Lobby', '.chat-tab.active');
    await ann.program.waitFor(() => document.querySelector('.chat-input-row textarea').value === 'some mak');
    await ann.program.waitFor(() => !document.querySelector('.toolbar [aria-pressed=true]'));
    await bothSee('Lobby', 'Ann', 'Back room', 'Bob');
    await bob.program.waitFor(() => !document.querySelector('.modal'));
    // Her whisper to him is over: she reads that nobody hears her until she does something.
    await ann.program.sees('Nobody hears you: Bob', '.toolbar-whisper');
    await bob.hearsNothing();
    await ann.choose('Bob', 'Whisper');
    await bob.hearsVoice();
    await ann.choose('Bob', 'Whisper');
    await bob.hearsNothing();
    await bob.join('Lobby');
    await bothSee('Lobby', 'Ann', 'Bob', 'Back room');
    await bob.hearsVoice();
    ann.card.fallSilent();
  });

  await step('she pokes him', async () => {
    await ann.program.waitFor(() => !document.querySelector('.modal'));
    await ann.choose('Bob', 'Poke');
    await ann.answers('time for bed');
    await bob.readsInLog('You received a poke from Ann: time for bed');
    await bob.program.window('poke-received');
    await bob.program.sees('time for bed');
    bob.desk.screenshot('road-poke');
    await bob.closeWindowBy('.poke-buttons button:last-child');
  });

  await step('she kicks him, and he is told why', async () => {
    await ann.choose('Bob', 'Whisper');
    await ann.program.sees('Whispering to Bob', '.toolbar-whisper');
    await ann.choose('Bob', 'Moderation', 'Kick from server');
    await ann.answers('good night');
    await bob.program.sees('You got kicked from the server by Ann (good night)', '.modal');
    await bob.program.screenshot('road-kicked');
    await ann.readsInLog('Bob was kicked from the server');
    await ann.program.sees('Nobody hears you: Bob', '.toolbar-whisper');
    await ann.program.screenshot('road-unheard');
  });

  await step('she quits, and says goodbye to the server', async () => {
    assert.equal(await ann.quit(), 0);
    await server.hears(/^clientdisconnect/);
  });
});
