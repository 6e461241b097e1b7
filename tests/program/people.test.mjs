// The world goes on while somebody reads a menu, a question or their own sentence. What they then do reaches whom they saw.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, stepsOf, until } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

const isGone = (selector) => document.querySelector(selector) === null;

test('an action reaches whom the user saw', async (t) => {
  const server = await standInFor(t);
  const other = await standInFor(t);
  await server.addChannel('Room');
  const ann = await User.start(await deskFor(t), 'Ann');
  const { program } = ann;
  const step = stepsOf(t, ann.desk);
  await ann.connect(server);

  /** She leaves, and who comes next has her number. */
  async function takesThePlaceOf(leaving, coming) {
    const [{ id }] = await server.clients(leaving);
    await server.kick('', leaving);
    assert.equal(await server.addPerson(coming, 1, { client_servergroups: '6' }), id);
  }

  await step('a menu names its person and closes when she leaves', async () => {
    await server.addPerson('Ada');
    await program.rightClick('.tree-row', 'Ada');
    await program.sees('Ada', '.oyn-menu-title');
    await takesThePlaceOf('Ada', 'Ben');
    await program.waitFor(isGone, '.oyn-menu');
  });

  await step('who leaves while the question stands is banned, and not the newcomer', async () => {
    await ann.choose('Ben', 'Moderation', 'Ban');
    await program.sees('Ben', '.modal');
    const [{ properties }] = await server.clients('Ben');
    await takesThePlaceOf('Ben', 'Cleo');
    await program.sees('Cleo', '.channel-tree-pane');
    await program.click('.modal [type=submit]');
    await server.hears(new RegExp(`^banadd uid=${properties.client_unique_identifier.replace(/[+/\\]/g, '.*')}`));
    assert.equal((await server.clients('Cleo')).length, 1);
    assert.ok(!(await server.heard()).some((line) => /^banclient/.test(line)));
  });

  await step('who goes into a room out of sight while the question stands is thrown out there', async () => {
    const hidden = await server.addChannel('Hidden');
    await server.addPerson('Dan');
    await ann.choose('Hidden', 'Unsubscribe');
    await ann.choose('Dan', 'Moderation', 'Ban');
    await program.sees('Dan', '.modal');
    const [{ id: clid }] = await server.clients('Dan');
    await server.act('Dan', 'clientmove', { clid, cid: hidden });
    await program.waitFor(
      (name) => ![...document.querySelectorAll('.tree-row')].some((it) => it.innerText.includes(name)),
      'Dan',
    );
    await program.click('.modal [type=submit]');
    await server.hears(new RegExp(`^banclient clid=${clid} `));
    await program.waitFor(isGone, '.modal');
  });

  await step('a ban that waits for a busy server is cancelled with its dialog', async () => {
    await server.refuse('banclient', 524, 'client is flooding, please wait 2 seconds');
    await ann.choose('Cleo', 'Moderation', 'Ban');
    await program.click('.modal [type=submit]');
    const [{ id }] = await server.clients('Cleo');
    const bans = async () => (await server.heard()).filter((line) => line.startsWith(`banclient clid=${id} `)).length;
    await until(bans, 'the ban to be refused');
    await program.click('.modal button', 'Cancel');
    await program.waitFor(isGone, '.modal');
    await server.refuse('banclient');
    await ann.choose('Cleo', 'Poke');
    await program.click('.modal [type=submit]');
    await server.hears(/^clientpoke/); // it came after the ban
    assert.equal(await bans(), 1);
  });

  await step('the end of a sentence stays with its beginning when an administrator moves her meanwhile', async () => {
    await ann.openChat('Lobby');
    await program.type('.chat-input-row textarea', 'between us ');
    const [{ id: clid }] = await server.clients('Ann');
    await server.act('Cleo', 'clientmove', { clid, cid: 2 });
    await program.sees('Room', '.chat-receiver');
    await ann.writes('he is leaving');
    await program.sees('You are not in this channel', '.server-log');
    await program.sees('between us he is leaving', '.set-aside');
    assert.ok(!(await server.heard()).some((line) => /^sendtextmessage/.test(line)));
  });

  await step('a question ends when the tab enters another server', async () => {
    await ann.choose('Room', 'Delete channel');
    await program.find('[role=alertdialog]');
    await program.invoke('connection:connect', { address: other.address, nickname: 'Ann' });
    await program.waitFor(isGone, '[role=alertdialog]');
    await until(async () => (await other.clients('Ann')).length === 1, 'Ann to be on the other server');
    assert.ok(![...(await server.heard()), ...(await other.heard())].some((line) => /^channeldelete/.test(line)));
  });
});
