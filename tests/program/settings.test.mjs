// The windows in which the user sets things up, each at its least size, in both colour schemes and languages.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deskFor, Key, Program, until } from './driver.mjs';
import { lookAt, open, resize } from './looks.mjs';
import { hasKeyboard, saveFile } from './screen.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';

/** With the real keyboard: WebDriver waits for ever when a window closes in the middle of a command. */
async function closeByEnter(program, field) {
  const windows = () => program.desk.run('wmctrl', '-l').trim().split('\n').length;
  const before = windows();
  await program.run((css) => document.querySelector(css).focus(), field);
  await program.waitFor(() => document.hasFocus());
  program.desk.run('xdotool', 'key', 'Return');
  await until(() => windows() < before, 'the window to close');
}

const stored = (program, name) => JSON.parse(readFileSync(join(program.data, name), 'utf8'));

test('a new user sets the program up', async (context) => {
  const desk = await deskFor(context);
  const server = await standInFor(context);
  const card = new SoundCard(desk);
  const program = await Program.start(desk, { env: card.env, newUser: true });

  await context.test('the wizard names the identity, by the keyboard alone', async () => {
    await program.sees('Welcome');
    await resize(program, 900, 540);
    for (const [step, typed] of Object.entries({ welcome: '', identity: 'Ada', audio: null, finish: '' })) {
      await program.find(`.setup-page.is-${step}`);
      await lookAt(program, `wizard-${step}`);
      await program.type(typed === null ? '.modal [type=submit]' : '.modal :focus', `${typed ?? ''}${Key.Enter}`);
    }
    await program.waitFor(() => !document.querySelector('.modal'));
    assert.equal(stored(program, 'identities.json').identities[0].name, 'Ada');
  });

  await context.test('a second identity is made and becomes the default', async () => {
    await open(program, 'profile-create', 'app:open-profile-create-window');
    await program.type('input', 'Grace Hopper');
    await resize(program, 420, 240);
    await lookAt(program, 'profile-create');
    await closeByEnter(program, 'input');

    await open(program, 'profiles', 'app:open-profiles-window');
    await program.click('[role=option]', 'Grace');
    await program.click('button:enabled', 'Set as default');
    await program.sees('Default', '[role=option].selected');
    await resize(program, 780, 520);
    await lookAt(program, 'profiles');
  });

  await context.test('the connect window grows with its form, and connects', async () => {
    await open(program, 'connect', 'app:open-connect-window');
    const fits = () => Math.abs(document.querySelector('form').getBoundingClientRect().bottom - innerHeight) <= 2;
    await program.type('[name=address]', server.address);
    await program.waitFor(fits);
    await resize(program, 560, await program.run(() => innerHeight));
    await lookAt(program, 'connect');
    await program.click('button', 'More');
    await program.find('[name=identityId]');
    await program.waitFor(fits);
    await lookAt(program, 'connect-more');
    await closeByEnter(program, 'input');
    await until(async () => (await server.clients())[0]?.nickname === 'Grace Hopper');
  });

  await context.test('a bookmark is saved, and leads to its server under the known nickname', async () => {
    await open(program, 'dialog/favorites', 'app:open-dialog-window', { view: 'favorites' });
    await program.click('.yorn-master-buttons button', 'New');
    await program.type('[name=address]', `${server.address}${Key.Enter}`);
    await program.sees(server.address, '[role=option].selected');
    await resize(program, 680, 460);
    await lookAt(program, 'bookmarks');
    await program.run(() => [...document.querySelectorAll('button')].find((it) => it.innerText === 'New tab').focus());
    await closeByEnter(program, ':focus');
    await until(async () => (await server.clients()).length === 2);
  });

  await context.test('the settings reach the voice engine', async () => {
    await open(program, 'settings', 'app:open-settings-window', { page: 'audio' });
    await resize(program, 900, 520);
    card.playTone(400);
    await program.click('label', 'Hear myself');
    await program.click('button:enabled', 'Start test');
    await program.sees('Transmission active');
    await lookAt(program, 'settings-microphone-test');
    await program.run(() => document.querySelector('[name=activation]').scrollIntoView({ block: 'center' }));
    await program.click('label', 'Push-to-Talk');
    await until(() => stored(program, 'audio-device-prefs.json').pushToTalk);

    for (const page of ['Playback', 'Microphone', 'Whisper', 'Notifications', 'Hotkeys']) {
      await program.click('.settings-nav-item', page);
      await program.sees(page, '.settings-header');
      await lookAt(program, `settings-${page.toLowerCase()}`);
    }
    await program.type('[type=search]', 'mi');
    await lookAt(program, 'settings-search');
  });

  await context.test('the question whether to replace a file holds up no other window', async () => {
    const file = join(desk.home, 'orvane-bookmarks.json'); // the name that the dialog proposes
    writeFileSync(file, 'old');
    await open(program, 'dialog/favorites', 'app:open-dialog-window', { view: 'favorites' });
    await program.click('button', 'Export');
    await saveFile(desk, 'Export favorites');
    await hasKeyboard(desk, ''); // the question
    desk.run('wmctrl', '-a', 'Orvane Yorn');
    await hasKeyboard(desk, 'Orvane Yorn');
    await program.window('');
    const [x, y] = await program.run(() => {
      const place = document.querySelector('[aria-label="Mute speakers"]').getBoundingClientRect();
      return [screenX + place.x + 9, screenY + place.y + 9].map(Math.round);
    });
    desk.run('xdotool', 'mousemove', `${x}`, `${y}`, 'click', '1');
    await program.find('[aria-label="Unmute speakers"]');
    desk.run('xdotool', 'keydown', 'space');
    await until(async () => (await program.invoke('voice:get-state')).pttHeld, 'the talk key to be held');
    desk.run('xdotool', 'keyup', 'space');
    assert.equal(readFileSync(file, 'utf8'), 'old');
  });
});
