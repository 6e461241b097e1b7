// The road of an administrator through the real program, from a guest with a key to a ban that is lifted.
import { test } from 'node:test';
import { deskFor, Key, stepsOf, until } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

test('a guest becomes an administrator and runs the server', async (t) => {
  const server = await standInFor(t, { demo: true, guests: true });
  const ann = await User.start(await deskFor(t), 'Ann');
  const { program } = ann;
  const step = stepsOf(t, ann.desk);
  const groupsOf = async (who) => (await server.clients(who))[0]?.properties.client_servergroups.split(',') ?? [];

  const isOffered = (entry) =>
    [...document.querySelectorAll('.oyn-menu-item:not(.is-disabled)')].some((it) => it.innerText.includes(entry));

  /** Into a window, from the menu bar. What she may do shows there a moment after the server has changed it. */
  async function open(entry, route) {
    await until(async () => {
      await program.click('[role=menubar] [role=menuitem]', 'Permissions');
      if (await program.run(isOffered, entry)) return true;
      await program.click('[role=menubar] [role=menuitem]', 'Permissions');
    }, `the entry "${entry}"`);
    await program.click('.oyn-menu-item', entry);
    await program.window(route);
  }

  await step('the server asks for its key, and the key makes her an administrator', async () => {
    await ann.connect(server);
    await server.say('notifyserveredited virtualserver_ask_for_privilegekey=1', 'Ann');
    await program.sees('Become server admin', '.modal');
    await ann.answers('wrong');
    await program.sees('Wrong privilege key', '.modal');
    await ann.answers('Rk4nWz7uPq1xVb8yCt5mLs2hJg6dFa9e');
    await ann.readsInLog('Privilege key used');
    await until(async () => (await groupsOf('Ann')).includes('6'), 'the group of administrators');
  });

  await step('she makes a group, which is chosen at once', async () => {
    await open('Server groups', 'permission-editor');
    await program.sees('Server Admin', '.permission-subjects');
    await program.screenshot('admin-permissions');
    await program.click('.permission-group-actions button', 'Add a group');
    await program.window('permission-group-create');
    await program.type('input', 'Lamp keepers');
    await ann.closeWindowBy('[type=submit]');
    await program.window('permission-editor');
    await program.sees('Lamp keepers', '.permission-subjects .selected');
  });

  await step('she gives it a permission', async () => {
    await program.type('.permission-filters input[type=search]', 'i_client_talk_power');
    await program.type('.permission-table input', `60${Key.Enter}`);
    await server.hears(/^servergroupaddperm .*permsid=i_client_talk_power permvalue=60/);
    await program.sees('1 set');
  });

  await step('she puts somebody into it', async () => {
    await program.window('');
    await ann.choose('Tomek', 'Server group', 'Lamp keepers');
    await until(async () => (await groupsOf('Tomek')).length === 2, 'Tomek to be in the group');
    await ann.choose('Tomek', 'Server group', 'Server groups dialog');
    await program.window('server-group-assignment');
    await program.sees('In 2 of 4 groups');
    await program.screenshot('admin-groups');
    await ann.closeWindowBy('footer button');
  });

  await step('she bans him', async () => {
    await ann.choose('Tomek', 'Moderation', 'Ban');
    await program.type('.modal input', 'shouts');
    await program.click('.modal [type=submit]');
    await program.waitFor(() => ![...document.querySelectorAll('.tree-label')].some((it) => it.innerText === 'Tomek'));
    await ann.readsInLog('“Tomek” banned');
  });

  await step('she lifts the ban, and he can come back', async () => {
    await open('Ban list', 'dialog/ban-list');
    await program.type('input[type=search]', 'shouts');
    await program.click('.yorn-table-row');
    await program.screenshot('admin-bans');
    for (let left = 3; left > 0; left--) {
      await program.click('.yorn-table-row');
      await program.click('.yorn-table-detail button', 'Unban');
      await program.click('.modal-footer button', 'Unban');
      await program.waitFor((count) => document.querySelectorAll('.yorn-table-row').length === count, left - 1);
    }
    await ann.closeWindowBy('.yorn-layout-footer button:last-child');
    await program.sees('Tomek', '.tree-row');
  });
});
