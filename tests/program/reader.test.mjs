// What a screen reader learns of the program: names, words and lines, and which row has the focus.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, deskFor, Key, Program, until } from './driver.mjs';
import { open, openDialog } from './looks.mjs';
import { standInFor } from './standin.mjs';

test('a screen reader finds every name and word, and hears the rows that the arrow keys choose', async (t) => {
  const server = await standInFor(t, { demo: true });
  const desk = await deskFor(t);
  desk.spawn('/usr/libexec/at-spi-bus-launcher', ['--launch-immediately']);
  await until(() => desk.run('gdbus', 'introspect', '--session', '-d', 'org.a11y.Bus', '-o', '/org/a11y/bus'));
  const program = await Program.start(desk, { env: { NO_AT_BRIDGE: '0' } });

  const read = () => JSON.parse(desk.run(join(build, 'yorn-reader')));
  const reads = (role, name) =>
    until(() => read().find((it) => it.role === role && name.test(it.name)), `the ${role} ${name}`);
  const hears = (role, name) =>
    until(() => read().find((it) => it.focused && it.role === role && name.test(it.name)), `${name} to have the focus`);

  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.sees('Jonas', '.tree-row');
  const [visitor] = await server.clients('Visitor');
  const msg = '🎮 look at [url]http://127.0.0.1:9/plan[/url] now';
  await server.act('Jonas', 'sendtextmessage', { targetmode: 1, target: visitor.id, msg });
  await program.click('.side-panel-switch [role=tab]', 'Chat');
  await program.click('.chat-tab', 'Jonas');

  await t.test('tree, chat and log', async () => {
    await reads('tree item', /^Back room Channel has a password$/);
    await reads('article', /^Jonas: 🎮 look at http:.*plan now$/);
    await reads('article', /^Connected as Visitor$/);
    const texts = read().filter(({ text }) => /\p{L}/u.test(text ?? ''));
    assert.ok(texts.length > 10);
    for (const { text, words, lines } of texts) assert.ok(words.join('') && (!lines || lines.join('')), text);
    assert.ok(texts.filter(({ lines }) => lines).length > 3);
    await program.sees('look at', '.chat-area'); // the page is still the same
  });

  await t.test('a menu', async () => {
    desk.run('xdotool', 'key', 'F10');
    await reads('menu', /^Connections$/);
    desk.run('xdotool', 'key', 'Down');
    await hears('menu item', /^Connect…/);
    desk.run('xdotool', 'key', 'Escape');
  });

  await t.test('F6 leads from pane to pane', async () => {
    await program.type('.chat-input-row textarea', 'half a sentence');
    desk.run('xdotool', 'key', 'F6', 'F6', 'F6');
    await hears('tree item', /./);
    desk.run('xdotool', 'key', 'F6');
    await hears('entry', /^Message/);
  });

  await t.test('a table and a list', async () => {
    await openDialog(program, 'ban-list');
    await program.find('.yorn-table-row');
    await program.type('[role=grid]', Key.Down);
    await hears('table row', / by Jonas /);
    await open(program, 'profiles', 'app:open-profiles-window');
    await program.type('[role=option].selected', Key.Down);
    await hears('list item', /^Tester/);
  });

  await t.test('a list that a field drops down', async () => {
    await open(program, 'connect', 'app:open-connect-window');
    await program.click('.connect-more');
    await program.run(() => document.querySelector('select').focus());
    await hears('combo box', /^Audio profile$/);
    const chosen = await program.run(() => document.querySelector('select').selectedOptions[0].label);
    desk.run('xdotool', 'key', 'space');
    await hears('list item', new RegExp(`^${chosen}$`));
    desk.run('xdotool', 'key', 'Escape');
    await hears('combo box', /^Audio profile$/);
  });
});
