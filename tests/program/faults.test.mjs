// The real program when things go wrong: it keeps running, loses nothing that was stored, and says what happened.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { diskIn } from './disk.mjs';
import { deskFor, stepsOf, until } from './driver.mjs';
import { SoundCard } from './soundCard.mjs';
import { line, standInFor } from './standin.mjs';
import { User } from './user.mjs';

const linkTo = (server) => `oynserver://${server.address}?nickname=Ann`;

async function chatsWithKim(ann, server, word) {
  await ann.openChat('Lobby');
  await ann.writes(`asks ${word}`);
  await server.hears(new RegExp(`^sendtextmessage .*asks.s${word}`));
  await server.act('Kim', 'sendtextmessage', { targetmode: 2, msg: `answers ${word}` });
  await ann.readsInChat(`answers ${word}`);
}

async function talksWithKim(ann, server) {
  const framesSent = async () => (await server.clients('Ann'))[0].voiceFrames;
  const before = await framesSent();
  ann.speaks('Is anybody listening to this?');
  await server.talk('Kim', { hertz: 500 });
  await ann.hearsVoice();
  await until(async () => (await framesSent()) > before + 25, 'her voice at the server');
  await server.hush('Kim');
  ann.card.fallSilent();
}

/** Every notification that changes what is shown, with values that no server should send. */
function nonsense() {
  const names = `channelcreated channeledited channelmoved channelshow channeldescriptionchanged cliententerview
    clientupdated clientmoved clientchannelgroupchanged clientchatcomposing connectioninfo serveredited servergrouplist
    channelgrouplist servergroupclientadded conversationhistory textmessage clientleftview channeldeleted`.split(/\s+/);
  const properties = `cid cpid ctid cfid order channel_order channel_name channel_codec channel_icon_id clid reasonid
    client_nickname client_type client_servergroups client_country client_badges client_meta_data client_away sgid cgid
    name iconid targetmode msg invokerid invokername timestamp virtualserver_name virtualserver_uptime
    virtualserver_maxclients virtualserver_hostbanner_gfx_url virtualserver_hostbanner_gfx_interval`.split(/\s+/);
  const values = ['', '-1', '77', '9223372036854775807', '1e999', '__proto__', '[b]'.repeat(60), '<img src=x>\u202e'];
  const everywhere = (value) => Object.fromEntries(properties.map((property) => [property, value]));
  const aboutSomebody = { clid: 77, cid: 77, ctid: 1, targetmode: 3 };
  return [
    ...['|||', '= = =', 'error', 'error id=x return_code=1', 'notifyunheardof a=\\', `x${'y'.repeat(20_000)}`],
    ...values.flatMap((value) =>
      names.flatMap((name) => [
        line(`notify${name}`, everywhere(value)),
        line(`notify${name}`, { ...everywhere(value), ...aboutSomebody }),
      ]),
    ),
  ];
}

test('trouble outside', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  await server.addPerson('Kim');
  const card = new SoundCard(desk);
  card.unplug();
  const ann = await User.start(desk, 'Ann', { card, args: [linkTo(server)] });
  const step = stepsOf(t, desk);

  await step('without sound she is told so and can chat; when it is back, it is used', async () => {
    await ann.isConnected();
    await ann.program.sees('Sound problem', '.status-bar');
    await chatsWithKim(ann, server, 'silently');
    await ann.program.screenshot('faults-no-sound');
    card.plugIn();
    await talksWithKim(ann, server);
    await ann.program.waitFor(() => !document.querySelector('.status-audio'));
  });

  await step('with every tenth packet lost, doubled or late she enters, chats and talks', async () => {
    await server.stop('Bad weather ahead');
    await ann.isReconnecting();
    await server.weather({ lost: 0.1, doubled: 0.1, reordered: 0.1 });
    await server.comeBack();
    await ann.isConnected();
    await chatsWithKim(ann, server, 'stormily');
    await talksWithKim(ann, server);

    const numbers = Array.from({ length: 40 }, (_, at) => `#${at};`);
    for (const msg of numbers) await server.act('Kim', 'sendtextmessage', { targetmode: 2, msg });
    await ann.readsInChat(numbers.at(-1));
    const kept = JSON.stringify(await ann.program.invoke('chat:get-messages', 'ch-1'));
    assert.deepEqual(kept.match(/#\d+;/g), numbers);
    await server.weather({});
  });

  await step('nonsense from the server breaks neither program nor page', async () => {
    await ann.program.run(() => (window.survivor = true));
    for (const text of nonsense()) await server.say(text);
    await server.act('Kim', 'sendtextmessage', { targetmode: 3, msg: 'Sorry about that' });
    await ann.readsInLog('Sorry about that');
    await chatsWithKim(ann, server, 'sensibly');
    await ann.program.screenshot('faults-nonsense');
    assert.equal(await ann.program.run(() => window.survivor), true, 'the page was loaded again');
    assert.doesNotMatch(ann.program.process.output, /\[ui\](?!.*ResizeObserver)|\[ipc\]/);
  });

  await step(
    'a page that ends in the middle of a sentence comes back with it, with its chats and the log',
    async () => {
      const { program } = ann;
      await program.type('.chat-input-row textarea', 'half a sen');
      await program.crashPage();
      desk.end(program.driver);
      await program.attach(program.inspector);
      await program.waitFor(() => document.querySelector('.chat-input-row textarea')?.value === 'half a sen');
      await program.find('.chat-tab.active', 'Lobby');
      await ann.readsInLog('Bad weather ahead');
    },
  );

  await step('something that is no voice server ends in a notice', async () => {
    const babbler = createSocket('udp4').bind(0, '127.0.0.1');
    t.after(() => babbler.close());
    babbler.on('message', (packet, { port, address }) => babbler.send(packet.reverse(), port, address));
    await once(babbler, 'listening');
    await ann.program.invoke('connection:connect', { address: `127.0.0.1:${babbler.address().port}`, nickname: 'Ann' });
    await ann.program.sees('Connection failed', '.modal');
    await ann.program.screenshot('faults-no-server');
  });
});

const PAGE_STORAGE = 'webview/localstorage/app_localhost_0.localstorage';
/** Those that are not there yet come with later use. */
const RARE_DOCUMENTS = [
  'autostart.json',
  'forum.json',
  'server-nickname-directory.json',
  'spatial-3d.json',
  'status-bar-display-prefs.json',
];

/** Waits for the program's own message box, and closes it. */
async function getsMessage(desk, picture) {
  const isDialog = (id) => desk.run('xprop', '-id', id, '_NET_WM_WINDOW_TYPE').includes('DIALOG');
  const boxes = () => desk.run('wmctrl', '-l').match(/^\S+/gm).filter(isDialog);
  await until(() => boxes().length > 0, 'a message box');
  desk.screenshot(picture);
  await until(() => boxes().map((id) => desk.run('wmctrl', '-ic', id)).length === 0, 'the message box to go');
}

test('trouble with the data folder', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  await server.addPerson('Kim');
  const step = stepsOf(t, desk);
  const data = join(desk.home, 'data');
  const { full: diskIsFull, env } = diskIn(desk);

  let ann;
  const start = async () => (ann = await User.start(desk, 'Ann', { data, env, args: [linkTo(server)] }));
  const read = (name) => readFileSync(join(data, name), 'latin1');
  const documents = () => readdirSync(data).filter((name) => name.endsWith('.json'));
  const saveBookmark = (label) => ann.program.invoke('bookmarks:save', { label, address: `${label}.invalid` });
  const belongings = async () => ({
    identity: (await ann.program.invoke('identity:get-active')).uniqueId,
    bookmarks: (await ann.program.invoke('bookmarks:list')).map(({ label }) => label),
    hotkeys: await ann.program.run(() => localStorage.getItem('orvane.hotkeys')),
  });
  let before;

  await step('a disk that fills up is reported, and the call goes on', async () => {
    await start();
    await ann.isConnected();
    await ann.program.store('orvane.hotkeys', '{"toggleMute":"f9"}');
    await until(() => read(`${PAGE_STORAGE}-wal`).includes('orvane.hotkeys'), 'the page to store its setting');
    await saveBookmark('kept');
    before = await belongings();

    writeFileSync(diskIsFull, '');
    await assert.rejects(saveBookmark('refused'), /No space left/);
    await getsMessage(desk, 'faults-full-disk');
    await assert.rejects(ann.program.invoke('identity:create', { name: 'Refused' }), /No space left/);
    assert.deepEqual(await belongings(), before);
    await chatsWithKim(ann, server, 'fully');
    assert.equal(await ann.quit(), 0);
  });

  await step('a setting of the page that a full disk loses is reported too', async () => {
    rmSync(diskIsFull);
    await start();
    await ann.isConnected();
    writeFileSync(diskIsFull, '');
    await ann.program.store('orvane.chat.lastCodeLanguage', 'go');
    await getsMessage(desk, 'faults-full-disk-setting');
    assert.equal(await ann.quit(), 0);
  });

  await step('the program starts on a full disk as the same person', async () => {
    await start();
    await ann.isConnected();
    const { identity, bookmarks } = await belongings();
    assert.deepEqual([identity, bookmarks], [before.identity, before.bookmarks]);
    rmSync(diskIsFull);
  });

  await step('killed in the middle of writing, it has all that it had confirmed', async () => {
    await ann.program.run(() => {
      window.confirmed = [];
      const saveForEver = async (writer) => {
        for (let count = 0; ; count++) {
          const label = `${writer}${count}`;
          await window.orvane.invoke('bookmarks:save', { label, address: `${label}.invalid` });
          window.confirmed.push(label);
        }
      };
      [...'abcd'].forEach(saveForEver);
    });
    const confirmed = await ann.program.waitFor(() => window.confirmed.length >= 10 && window.confirmed);
    ann.program.kill();
    await ann.program.ended();

    await start();
    const { bookmarks, ...rest } = await belongings();
    assert.deepEqual(rest, { identity: before.identity, hotkeys: before.hotkeys });
    assert.deepEqual(
      [...before.bookmarks, ...confirmed].filter((label) => !bookmarks.includes(label)),
      [],
    );
    assert.equal(execFileSync('find', [data, '-name', '*.corrupt*'], { encoding: 'utf8' }), '');
    ann.program.kill();
    await ann.program.ended();
  });

  await step('with every document damaged it says so, keeps them all, and connects', async () => {
    const harms = [(text) => text.slice(0, text.length / 2), (text) => `\0\xff${text}`, (text) => `${text}}`];
    const damaged = new Map();
    for (const [at, name] of [...new Set([...documents(), ...RARE_DOCUMENTS])].entries())
      damaged.set(name, harms[at % harms.length](existsSync(join(data, name)) ? read(name) : `{"name":"${name}"}`));
    damaged.set(PAGE_STORAGE, `no database ${read(PAGE_STORAGE)}`);
    for (const [name, bytes] of damaged) writeFileSync(join(data, name), bytes, 'latin1');
    rmSync(join(data, `${PAGE_STORAGE}-wal`), { force: true });

    await start();
    await getsMessage(desk, 'faults-damaged');
    await ann.isConnected();
    await saveBookmark('afresh');
    await ann.program.invoke('app:patch-status-bar-display-preferences', { ping: true });
    for (const [name, bytes] of damaged) {
      const fileAndCopies = () => readdirSync(dirname(join(data, name))).filter((it) => it.startsWith(basename(name)));
      await until(() => fileAndCopies().some((it) => read(join(dirname(name), it)) === bytes), `a copy of ${name}`);
    }
  });
});
