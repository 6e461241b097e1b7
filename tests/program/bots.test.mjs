// A server's music bot: what the user hears, and what the buttons do to it.
import { test } from 'node:test';
import { deskFor, Key, stepsOf } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

test('a music bot is heard and controlled', async (context) => {
  const desk = await deskFor(context);
  const server = await standInFor(context, { demo: true });
  const step = stepsOf(context, desk);
  const user = await User.start(desk, 'Tester');
  const { program } = user;

  await step('it plays in its channel, and stops', async () => {
    await user.connect(server);
    await user.join('Music');
    await user.hearsVoice();
    await program.click('.tree-row', 'DJ Tide');
    await program.sees('Harbour at dawn', '.bot-now');
    await program.sees('Playing', '.bot-state');
    await program.screenshot('bot');
    await program.click('.bot-buttons [aria-label=Stop]');
    await program.sees('Stopped', '.bot-state');
    await user.hearsNothing();
  });

  await step('another song is chosen, and the bot gets another name', async () => {
    await program.doubleClick('.bot-song', 'Fog horn');
    await program.sees('Fog horn', '.bot-now h2');
    await user.hearsVoice();
    await program.click('.bot-actions button', 'Manage bot');
    await program.window('dialog/bot-manage');
    await program.retype('.bot-settings input', `DJ Ebb${Key.Enter}`);
    await program.screenshot('bot-manage');
    await program.window('');
    await program.sees('DJ Ebb', '.tree-row');
    await program.sees('DJ Ebb', '.bot-actions');
  });
});
