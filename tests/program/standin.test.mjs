import { test } from 'node:test';
import { deskFor, Program, until } from './driver.mjs';
import { standInFor } from './standin.mjs';

test('the program joins the demo server, sees its people and finds it again after a stop', async (t) => {
  const server = await standInFor(t, { demo: true });
  const program = await Program.start(await deskFor(t));
  const sees = async (text) => JSON.stringify(await program.invoke('connection:get-tree')).includes(text);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await until(() => sees('Odile'));
  // Connected before the main window had started: its log has the lines all the same.
  await program.sees('Connected as Visitor', '.server-log');

  await server.stop('Back in a moment');
  await until(async () => !(await sees('Odile')));
  await server.addPerson('Newcomer');
  await server.comeBack();
  await until(() => sees('Newcomer'));
});
