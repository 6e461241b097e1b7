// The language is one for all windows, the tray and what the back end says.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Program, until } from './driver.mjs';
import { openDialog, open } from './looks.mjs';
import { startPanel } from './screen.mjs';
import { standInFor } from './standin.mjs';

test('choosing a language changes all open windows, the tray, new log lines and errors', async (t) => {
  const server = await standInFor(t);
  await server.addPerson('Ann');
  const desk = await deskFor(t);
  const panel = await startPanel(desk);
  const program = await Program.start(desk);
  const icon = await panel.icon();
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.sees('Ann', '.tree-row');
  await openDialog(program, 'ban-list');
  await open(program, 'profiles', 'app:open-profiles-window');

  await open(program, 'settings', 'app:open-settings-window', { page: 'language' });
  await program.click('.settings-languages button', 'Hungarian');
  await program.sees('Jelenlegi nyelv');
  await program.window('profiles');
  await program.sees('Identitásaid');
  await program.window('dialog/ban-list');
  await program.sees('Kitiltás hozzáadása');
  await program.waitFor(() => document.title.startsWith('Kitiltási lista'));
  await until(() => icon.layout().includes('Kapcsolat'));

  await program.window('');
  await server.refuse('clientpoke', 2568, 'insufficient client permissions');
  await assert.rejects(program.invoke('connection:poke', { clientId: 2, message: 'hi' }), /Ehhez nincs jogod/);
  await server.kick('', 'Ann');
  await program.sees('Ann ki lett rúgva a szerverről');
});
