import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { deskFor, Program, root } from './driver.mjs';
import { standInFor } from './standin.mjs';

test('the page calls the back end and hears its events', async (t) => {
  const program = await Program.start(await deskFor(t));
  assert.equal(await program.invoke('app:get-system-locale'), 'en_US.UTF-8');
  await assert.rejects(program.invoke('app:get-path', 'nowhere'), /Ungültiger Wert/);
  // The page tells the back end its first language, too; that event is over before any of the test's own.
  await program.waitFor(() => localStorage.getItem('orvane.settings.application.language') === 'en');

  await program.invoke('app:sync-application-language', { language: 'fa' });
  await program.waitFor(() => document.documentElement.dir === 'rtl');

  await t.test('the page was told of fonts before it drew', async () => {
    const missing = () => {
      const { fontFamily } = getComputedStyle(document.querySelector('.app-shell'));
      return window.yornFonts.missing.filter((family) => fontFamily.includes(family));
    };
    assert.deepEqual(await program.run(missing), []);
  });

  await t.test('events and answers are acted on in the order in which they were made', async () => {
    const languages = ['de', 'en', 'nl', 'pt', 'hu', 'es', 'it', 'tr'];
    const order = await program.run(async (languages) => {
      const order = [];
      const stop = window.orvane.on('app:on-application-language-changed', ({ language }) => order.push(language));
      const ask = async (language) => {
        await window.orvane.invoke('app:sync-application-language', { language });
        order.push(`answer ${language}`);
      };
      await Promise.all(languages.map(ask));
      stop();
      return order;
    }, languages);
    assert.deepEqual(
      order,
      languages.flatMap((language) => [language, `answer ${language}`]),
    );
  });

  await t.test('eight megabytes travel in one call', async () => {
    const path = `${program.data}/large`;
    await program.run((path) => {
      const data = Uint8Array.from({ length: 8 << 20 }, (_, at) => at % 251);
      return window.orvane.invoke('app:write-binary-file', { path, data });
    }, path);
    assert.ok(readFileSync(path).equals(Uint8Array.from({ length: 8 << 20 }, (_, at) => at % 251)));
  });

  await t.test('both sides read addresses alike', async () => {
    const table = JSON.parse(readFileSync(`${root}/tests/base/urls.json`, 'utf8'));
    const read = (rows) => rows.map(([text]) => [text, URL.canParse(text) ? new URL(text).href : null]);
    assert.deepEqual(await program.run(read, table), table);
  });

  await t.test('a foreign frame can neither call nor listen', async () => {
    const intruder = () => {
      const found = [];
      const call = 'ipc\tx\tapp:sync-application-language\t{"language":"ru"}';
      const attempts = {
        shell: () => window.yornShell.invoke,
        handler: () => webkit.messageHandlers.yorn.postMessage(call),
        parentShell: () => parent.yornShell.invoke,
        parentEvent: () => parent.dispatchEvent(new CustomEvent('yorn:to-shell', { detail: call })),
      };
      for (const [name, attempt] of Object.entries(attempts)) {
        try {
          attempt();
          found.push(name);
        } catch {}
      }
      dispatchEvent(new CustomEvent('yorn:to-shell', { detail: call }));
      parent.postMessage(call, '*');
      addEventListener('yorn:to-page', () => found.push('event'));
      onmessage = () => parent.postMessage({ found }, '*');
      parent.postMessage({ ready: true }, '*');
    };
    const outcome = await program.run(async (script) => {
      const languages = [];
      window.orvane.on('app:on-application-language-changed', ({ language }) => languages.push(language));
      const told = (key) =>
        new Promise((done) => addEventListener('message', ({ data }) => data[key] && done(data[key])));
      const frame = Object.assign(document.createElement('iframe'), { srcdoc: `<script>(${script})()</script>` });
      frame.sandbox = 'allow-scripts';
      document.body.append(frame);
      await told('ready');
      await window.orvane.invoke('app:sync-application-language', { language: 'en' });
      frame.contentWindow.postMessage('what did you get?', '*');
      return { found: await told('found'), languages };
    }, String(intruder));
    assert.deepEqual(outcome, { found: [], languages: ['en'] });
  });
});

test('a large tree travels as patches, and is whole again in the page, also after a reload', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t, { channels: 30, people: 100 }), deskFor(t)]);
  const program = await Program.start(desk);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  const listen = () => {
    window.orvane.on('connection:on-tree-changed', ({ tree }) => (window.heard = JSON.stringify(tree)));
    addEventListener('yorn:to-page', ({ detail }) => (window.patched ||= detail.includes('tree-changed",{"list"')));
  };
  const hasHeard = async (words) =>
    window.heard?.includes(words) && window.heard === JSON.stringify(await window.orvane.invoke('connection:get-tree'));

  for (const name of ['Ann', 'Bob']) {
    await program.sees('Person 1', '.tree-row');
    await program.run(listen);
    await server.addPerson(name);
    await program.waitFor(hasHeard, name);
    await server.act(name, 'clientupdate', { client_away: 1, client_away_message: `${name} "]},[ eats` });
    await program.waitFor(hasHeard, `${name} \\"]},[ eats`);
    assert.equal(await program.run(() => window.patched), true);
    await program.request('POST', '/refresh', {});
    await program.mounted();
  }
});
