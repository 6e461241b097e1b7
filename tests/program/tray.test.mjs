import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deskFor, Program, until } from './driver.mjs';
import { noWindowTitled, startPanel, windowsOn, windowTitled } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

function hiddenStart(desk) {
  const data = mkdtempSync(join(desk.home, 'data-'));
  writeFileSync(join(data, 'autostart.json'), '{"startHidden": true}');
  return Program.start(desk, { data, args: ['--autostart'] });
}

test('the program starts into the tray, which shows its state and steers it', async (t) => {
  const desk = await deskFor(t);
  const panel = await startPanel(desk);
  const program = await hiddenStart(desk);
  const icon = await panel.icon();
  assert.deepEqual(windowsOn(desk), []);
  assert.match(icon.read('ToolTip'), /'Orvane Yorn', 'Disconnected'/);
  const normal = icon.read('IconPixmap');
  assert.match(normal, /^\(<\[\(32, 32, /);

  await program.invoke('voice:set-muted', true);
  await until(() => ['NewIcon', 'NewToolTip', 'LayoutUpdated'].every((signal) => panel.output.includes(signal)));
  assert.notEqual(icon.read('IconPixmap'), normal);
  assert.match(icon.layout(), /'Unmute microphone'>, 'enabled': <false>/);

  icon.activate();
  await windowTitled(desk, 'Orvane Yorn');
  await icon.choose('Collapse main window');
  await noWindowTitled(desk, 'Orvane Yorn');

  // What strangers write is no markup, and a click on it leads back to the program.
  await program.run(() => void new Notification('Poke', { body: 'Kim: wake <b>up</b> & a<b' }));
  await until(() => panel.output.includes('Orvane Yorn: Poke: Kim: wake &lt;b&gt;up&lt;/b&gt; &amp; a&lt;b'));
  await windowTitled(desk, 'Orvane Yorn');
  await program.invoke('app:sync-application-language', { language: 'nl' });
  await until(() => icon.layout().includes('Afsluiten'));
  await icon.choose('Afsluiten');
  assert.equal(await program.ended(), 0);
  assert.doesNotMatch(program.process.output, /\[ERROR\].*g_(variant|dbus)/);
});

test('a tray that comes late is waited for, the window comes back when it goes, and a crashed page too', async (t) => {
  const desk = await deskFor(t);
  const starting = hiddenStart(desk);
  const { pid } = await until(() => desk.children.find(({ spawnfile }) => spawnfile.endsWith('yorn-driven')));
  await until(() => desk.run('pgrep', '-P', pid, '-f', 'WebKitWebProcess'));
  const panel = await startPanel(desk);
  const program = await starting;
  assert.match((await panel.icon()).layout(), /Show Orvane Yorn/);
  assert.deepEqual(windowsOn(desk), []);
  desk.end(panel);
  const main = await windowTitled(desk, 'Orvane Yorn');

  await program.crashPage();
  desk.run('wmctrl', '-ic', main.id);
  assert.equal(await program.ended(), 0);
});

test('a click on a notification leads from the tray to the message, in a window that is where it was', async (t) => {
  const [desk, server, other] = await Promise.all([deskFor(t), standInFor(t), standInFor(t)]);
  const panel = await startPanel(desk);
  const ann = await User.start(desk, 'Ann');
  const { program } = ann;
  await ann.connect(server);
  await server.addPerson('Kim');
  await ann.seesTree('Lobby', 'Ann', 'Kim');
  await program.invoke('connection:connect', { address: other.address, nickname: 'Ann', newTab: true });
  await ann.seesTree('Lobby', 'Ann');

  const place = async () => {
    const { id } = await windowTitled(desk, 'Orvane Yorn');
    return desk.run('xwininfo', '-id', id).match(/-geometry (\S+)/)[1];
  };
  desk.run('wmctrl', '-r', 'Orvane Yorn', '-e', '0,40,60,-1,-1');
  await until(async () => (await place()).endsWith('+40+60'));
  await (await panel.icon()).choose('Collapse main window');
  await noWindowTitled(desk, 'Orvane Yorn');
  const [{ id: target }] = await server.clients('Ann');
  await server.act('Kim', 'sendtextmessage', { targetmode: 1, target, msg: 'are you there?' });
  await until(() => panel.output.includes(`Orvane Yorn: Chat — ${server.address} · Stand-in: Kim: are you there?`));
  await until(async () => (await place()).endsWith('+40+60'));
  await program.sees('Kim', '.chat-tab.active');
  await ann.readsInChat('are you there?');
});
