// Walks through the main window and leaves screenshots in build/screenshots, for people to look at.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Key, Program, until } from './driver.mjs';
import { standInFor } from './standin.mjs';

/**
 * In the page: the visible controls that a screen reader could not name. `labels` isn't asked: the web view aborts now
 * and then when it frees such a list.
 */
function namelessControls() {
  const roles = ['button', 'link', 'tab', 'tablist', 'tree', 'treeitem', 'menuitem', 'log', 'dialog', 'img'];
  const controls = `button, input, select, textarea, a[href], [tabindex="0"], ${roles.map((role) => `[role=${role}]`)}`;
  const nameOf = (it) =>
    it.ariaLabel ||
    document.getElementById(it.getAttribute('aria-labelledby'))?.textContent ||
    it.closest('label')?.textContent ||
    document.querySelector(`label[for="${CSS.escape(it.id)}"]`)?.textContent ||
    it.title ||
    (it.matches('button, a, [role=link], [role=treeitem], [role^=menuitem]') ? it.textContent : '');
  return [...document.querySelectorAll(controls)]
    .filter((it) => it.getClientRects().length > 0 && !/[\p{L}\p{N}]/u.test(nameOf(it)) && !it.matches('.spacer'))
    .map((it) => it.outerHTML.slice(0, 200));
}

const LOOKS = [
  { scheme: 'dark', language: 'en', size: [1280, 800] },
  { scheme: 'light', language: 'de', size: [900, 540] },
];

async function take({ scheme, language, size }, program) {
  await program.store('orvane.settings.appearance.theme', scheme);
  await program.invoke('app:sync-application-language', { language });
  program.desk.run('wmctrl', '-r', 'Orvane Yorn', '-e', `0,20,20,${size}`);
  await program.waitFor(
    (code, width) => document.documentElement.lang === code && innerWidth === width,
    language,
    size[0],
  );
}

async function look(program, name) {
  assert.deepEqual(await program.run(namelessControls), [], name);
  assert.equal(await program.run(() => document.querySelector('.app-shell').scrollWidth > innerWidth), false, name);
  await program.screenshot(name);
}

test('the main window shows a server, works by mouse and keys, and names all its controls', async (t) => {
  const server = await standInFor(t);
  await server.addChannel('[*spacer1]');
  await server.addChannel('[cspacer2]Games');
  await server.addChannel('[*spacer3]-');
  const raid = await server.addChannel('Raid night', 0, { channel_topic: 'Fridays at eight' });
  const tactics = await server.addChannel('Tactics', raid, { channel_flag_password: 1, channel_needed_talk_power: 20 });
  await server.addPerson('Odile', raid, { client_country: 'FR' });
  await server.addPerson('Bruno', raid, { client_country: 'T1', client_input_muted: 1 });
  await server.addPerson('Ines', tactics, { client_country: 'PT', client_away: 1, client_away_message: 'lunch' });
  await server.addPerson('Kasimir', 1, { client_country: 'DE', client_is_channel_commander: 1 });

  const program = await Program.start(await deskFor(t));
  await program.store('orvane.seasonal.override', 'none');
  await program.sees('Not connected', '.channel-tree-pane');
  await look(program, 'main-disconnected');

  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.doubleClick('.tree-row', 'Raid night');
  await program.sees('Raid night', '.tree-row.own-channel');
  await server.talk('Odile', { hertz: 440 });
  await program.sees('Odile', '.tree-row.talking');

  await program.click('.side-panel-switch [role=tab]', 'Chat');
  await program.sees('Raid night', '.chat-tab.active');
  await program.type('.chat-input-row textarea', `Good **evening**${Key.Enter}`);
  await server.hears(/^sendtextmessage .*Good\\s\[b\]evening/);
  const say = (who, msg) => server.act(who, 'sendtextmessage', { targetmode: 2, msg });
  await say('Odile', 'Hello Visitor :) 🇫🇷 <img src=x>');
  await say('Odile', 'The plan: [url]http://127.0.0.1:9/plan.png[/url]');
  await say('Bruno', '[codeblock=js]const ready = team.every((one) => one.hp > 90); // "go"[/codeblock]');
  await program.sees('const', '.chat-code .hljs-keyword');

  for (const wanted of LOOKS) {
    const name = `main-${wanted.scheme}-${wanted.language}`;
    await take(wanted, program);
    await look(program, `${name}-chat`);
    await program.click('.chat-input-row button', 'BBCode');
    await program.find('.chat-format');
    await look(program, `${name}-format`);
    await program.click('.tree-row', 'Odile');
    await program.find('.side-panel-switch [aria-selected=true]', 'Info');
    await look(program, `${name}-info`);
    await program.click('.side-panel-switch [role=tab]', 'Chat');
  }

  await program.run(() => document.querySelector('.tree-row.selected').focus());
  program.desk.run('xdotool', 'key', 'Menu');
  await program.sees('Anstupsen', '[role=menu]');
  await look(program, 'main-client-menu');
  program.desk.run('xdotool', 'key', 'Escape');
  await program.waitFor(() => !document.querySelector('[role=menu]'));

  await program.type('.tree-row', Key.Enter, 'Odile');
  await program.sees('Odile', '.chat-tab.active');
  await program.find('.chat-input-row textarea:focus');

  await program.type('.tree-row[tabindex="0"]', `${Key.Home}${Key.Down}${Key.Enter}`);
  await until(async () => (await server.clients('Visitor'))[0].channel === 1, 'the move to the lobby');

  await program.invoke('app:patch-view-preferences', { showInfoPanel: false });
  await program.store('orvane.seasonal.override', 'winter');
  await program.find('.is-tree-only .seasonal-effects');
  await look(program, 'main-tree-only');
  await program.invoke('app:open-connect-window');
  await program.waitFor(() => !document.querySelector('.seasonal-effects'));
  await until(() => {
    program.desk.run('wmctrl', '-F', '-a', 'Orvane Yorn');
    return program.run(() => document.querySelector('.seasonal-effects') !== null);
  }, 'the snow to return with the focus');

  await server.kick('Closing time');
  await program.sees('Closing time', '.channel-tree-pane');
});
