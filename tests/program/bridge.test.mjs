import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Program } from './driver.mjs';

test('the page calls the back end, hears its events and closes the program', async (t) => {
  const program = await Program.start(await deskFor(t));
  assert.equal(await program.invoke('app:get-system-locale'), 'en_US.UTF-8');
  await assert.rejects(program.invoke('app:get-path', 'nowhere'), /Ungültiger Wert/);
  await program.waitFor(() => document.documentElement.lang === 'en');

  await program.invoke('app:sync-application-language', { language: 'fa' });
  await program.waitFor(() => document.documentElement.dir === 'rtl');

  await program.run(() => void setTimeout(window.close, 100));
  assert.equal(await program.ended(), 0);
});
