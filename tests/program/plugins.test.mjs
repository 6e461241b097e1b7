import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { test } from 'node:test';
import { deskFor, Program, root, sleep, stepsOf, until } from './driver.mjs';

/** Runs a function inside the probe's page. */
async function inPlugin(program, work, ...args) {
  const port = readFileSync(`${program.data}/plugins/probe/port`, 'utf8');
  const body = `return (${work})(context, require, here, ...${JSON.stringify(args)})`;
  const response = await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', body });
  const text = await response.text();
  assert.equal(response.status, 200, text);
  const { value, failure } = JSON.parse(text);
  if (failure !== undefined) throw new Error(failure);
  return value;
}

/** Lines as bundles for Node have them. Gives what each comes to: a value, an error's code, or "never". */
async function tryFiles(context, require, here, folder) {
  const [fs, http, { once }, { join }] = ['fs', 'http', 'events', 'path'].map(require);
  const at = (name) => join(folder ?? context.pluginPath, name);
  const written = (name) => fs.readFileSync(at(name), 'utf8');
  const digits = (name) => (fs.writeFileSync(at(name), '0123456789'), at(name));
  const eventsOf = (stream, names) =>
    new Promise((done) => {
      const seen = [];
      for (const name of names) stream.on(name, () => seen.push(name));
      stream.on('close', () => done(seen.join(' ')));
    });
  const a = digits('a');
  const lines = {
    copied: (done) =>
      fs
        .createReadStream(a)
        .pipe(fs.createWriteStream(at('b')))
        .on('finish', () => done(written('b'))),
    async finished(done) {
      const stream = fs.createWriteStream(at('c'));
      stream.end('x');
      await once(stream, 'finish');
      done(written('c'));
    },
    missing: (done) => fs.createReadStream(at('none')).on('error', ({ code }) => done(code)),
    opened: (done) => fs.createReadStream(a).on('open', () => done('open')),
    async served(done) {
      const server = http.createServer((request, response) => {
        response.setHeader('Access-Control-Allow-Origin', '*');
        fs.createReadStream(at('none'))
          .on('error', () => {
            response.statusCode = 404;
            response.end();
          })
          .pipe(response);
      });
      await new Promise((listening) => server.listen(0, '127.0.0.1', listening));
      done((await fetch(`http://127.0.0.1:${server.address().port}/`)).status);
      server.close();
    },
    overwritten: (done) =>
      fs.createWriteStream(digits('d'), { flags: 'r+', start: 2 }).end('XX', () => done(written('d'))),
    overwrittenAtOnce: (done) => (fs.writeFileSync(digits('e'), 'XX', { flag: 'r+' }), done(written('e'))),
    beyondTheStart: (done) => fs.createWriteStream(digits('f'), { start: 2 }).end('XX', () => done(written('f'))),
    async part(done) {
      let text = '';
      for await (const piece of fs.createReadStream(a, { start: 2, end: 4, encoding: 'utf8' })) text += piece;
      done(text);
    },
    async missingInALoop() {
      for await (const piece of fs.createReadStream(at('none'))) void piece;
    },
    reading: async (done) => done(await eventsOf(fs.createReadStream(a), ['open', 'data', 'end'])),
    async writing(done) {
      const stream = fs.createWriteStream(at('g'));
      const events = eventsOf(stream, ['open', 'finish']);
      stream.write('a');
      stream.end();
      done(`${await events} ${written('g')}`);
    },
    untouched: (done) => fs.createWriteStream(digits('h')).on('open', () => done(written('h'))),
    unwritable: (done) => fs.createWriteStream(at('none/x')).on('error', ({ code }) => done(code)),
    tooLate(done) {
      const stream = fs.createWriteStream(at('i')).on('error', ({ code }) => done(code));
      stream.end();
      stream.write('x');
    },
    folderOverFile: () => fs.mkdirSync(a, { recursive: true }),
    intoItself() {
      fs.mkdirSync(at('q/..r'), { recursive: true });
      fs.cpSync(at('q'), at('q/..r/s'), { recursive: true });
    },
  };
  const results = {};
  for (const [name, line] of Object.entries(lines)) {
    results[name] = await new Promise((done) => {
      setTimeout(done, 5000, 'never');
      Promise.resolve(done)
        .then(line)
        .catch(({ code }) => done(code));
    });
  }
  return results;
}

const isRunning = async (program, id) =>
  (await program.invoke('plugins:list')).find((plugin) => plugin.id === id)?.running;
/** Only this program's: another test may run beside this one. */
const webProcesses = ({ desk, process }) =>
  desk.run('pgrep', '-g', String(process.pid), '-f', 'WebKitWebProcess').trim().split('\n');

test('plugins run beside the page', async (t) => {
  const desk = await deskFor(t);
  const program = await Program.start(desk);
  const step = stepsOf(t, desk);

  await step('one is installed, switched on and opened', async () => {
    await program.invoke('plugins:install', `${root}/docs/plugin-example`);
    const [plugin] = await program.invoke('plugins:enable', 'talk-board');
    assert.equal(plugin.running && plugin.canOpenUi, true);
    await program.invoke('plugins:open-ui', 'talk-board');
    const isShown = () => desk.run('wmctrl', '-l').includes('Talk board');
    await until(isShown, 'its window');
    await sleep(500);
    desk.screenshot('plugin-window');
    await program.invoke('plugins:disable', 'talk-board');
    await until(() => !isShown(), 'its end');
  });

  await step('it finds the modules of Node and Electron', async () => {
    await program.invoke('plugins:install', `${root}/tests/program/probe-plugin`);
    await program.invoke('plugins:enable', { id: 'probe' });
    const found = await inPlugin(program, async (context, require, here) => {
      const { dirname, join, relative, win32 } = require('path');
      const fs = require('node:fs');
      const { createHash } = require('crypto');
      const { format } = require('util');
      const folder = dirname(require('url').fileURLToPath(here));
      fs.mkdirSync('deep/er', { recursive: true });
      const stream = fs.createWriteStream('deep/log');
      stream.write('a');
      const halfway = fs.readFileSync('deep/log', 'utf8');
      stream.end('ü');
      fs.writeFileSync('deep/log', '!', { flag: 'a' });
      fs.cpSync('deep', 'copy', { recursive: true });
      const large = Buffer.alloc(5 << 20, 7);
      await require('fs/promises').writeFile('large', large);
      await context.storage.set('a', { b: [1] });
      return {
        folder: relative(context.pluginPath, folder),
        joined: join('a', '..', '..', 'b'),
        windows: win32.normalize('c:/x/../y'),
        halfway,
        text: fs.readFileSync(join(context.pluginPath, 'copy/log'), 'utf8'),
        exclusive: (() => {
          try {
            fs.copyFileSync('deep/log', 'copy/log', fs.constants.COPYFILE_EXCL);
          } catch ({ code }) {
            return code;
          }
        })(),
        large: (await require('fs/promises').readFile('large')).equals(large),
        hash: createHash('md5').update('a').update('b').digest('hex'),
        format: format('%s is %d%%', 'x', '5.5', [1]),
        stored: await context.storage.get('a'),
        timers: await new Promise((done) => {
          const began = performance.now();
          let left = 10;
          const next = () => (left-- ? setTimeout(next, 20) : done(performance.now() - began < 2000));
          next();
        }),
      };
    });
    assert.deepEqual(found, {
      folder: 'dist',
      joined: '../b',
      windows: 'C:\\y',
      halfway: 'a',
      text: 'aü!',
      exclusive: 'EEXIST',
      large: true,
      hash: '187ef4436122d1cc2f40dc2b92f0eba0',
      format: 'x is 5% [1]',
      stored: { b: [1] },
      timers: true,
    });
    const long = await inPlugin(program, () => Array.from({ length: 300_000 }, (_, at) => `ü${at}`).join(' '));
    assert.ok(long === Array.from({ length: 300_000 }, (_, at) => `ü${at}`).join(' '));
  });

  await step('files and streams do what they do in Node', async () => {
    const folder = `${desk.home}/node`;
    mkdirSync(folder);
    const inNode = await tryFiles(undefined, createRequire(import.meta.url), '', folder);
    assert.ok(!Object.values(inNode).includes('never'), JSON.stringify(inNode));
    assert.deepEqual(await inPlugin(program, tryFiles), inNode);
  });

  await step('a script finds the page that was loaded before it', async () => {
    await inPlugin(program, async (context, require) => {
      const { BrowserWindow } = require('electron');
      const window = new BrowserWindow({ show: false });
      const heard = new Promise((done) => (globalThis.heard = done));
      await window.loadURL(`http://localhost:${require('fs').readFileSync('port', 'utf8')}/`);
      await window.webContents.executeJavaScript("void fetch('/', { method: 'POST', body: 'heard()' })");
      await heard;
      window.close();
    });
  });

  await step('its file dialog ends with it', async () => {
    const isShown = () => desk.run('wmctrl', '-l').includes('Pick a file');
    await inPlugin(program, (context, require) => {
      void require('electron').dialog.showOpenDialog({ title: 'Pick a file' });
    });
    await until(isShown, 'the dialog');
    await program.invoke('plugins:disable', 'probe');
    await until(() => !isShown(), 'its end');
    await program.invoke('plugins:enable', 'probe');
  });

  await step('a window does what it is asked while it opens', async () => {
    await inPlugin(program, async (context, require) => {
      const { BrowserWindow } = require('electron');
      const page = `http://127.0.0.1:${require('fs').readFileSync('port', 'utf8')}/`;
      const [closed, shown] = ['Closed early', 'Shown early'].map((title) => {
        const window = new BrowserWindow({ title, show: title === 'Closed early' });
        window.loadURL(page);
        return window;
      });
      closed.close();
      shown.show();
      await new Promise((end) => closed.once('closed', end));
    });
    const titles = () => desk.run('wmctrl', '-l');
    await until(() => titles().includes('Shown early'), 'the window');
    await until(() => !titles().includes('Closed early'), 'the closed window to go');
  });

  await step('its exceptions are in the log', async () => {
    await inPlugin(program, () => void Promise.reject(new TypeError('a promise broke')));
    const [log] = readdirSync(`${program.data}/logs`);
    const line = 'unhandled rejection TypeError: a promise broke';
    await until(() => readFileSync(`${program.data}/logs/${log}`, 'utf8').includes(line), 'the log line');
  });

  await step('one that can not be loaded says why', async () => {
    const folder = `${desk.home}/broken`;
    mkdirSync(`${folder}/lib`, { recursive: true });
    const manifest = { id: 'broken', name: 'Broken', version: '1', permissions: [], entry: 'main.js' };
    writeFileSync(`${folder}/manifest.json`, JSON.stringify(manifest));
    writeFileSync(`${folder}/main.js`, "import fs from 'fs';\nimport { a } from './lib/a.js';");
    const reasons = [
      ["import net from 'node:net';", /no module "node:net"/],
      ["import './b.js';", /no module "lib\/b.js"/],
      ['export const a = ;', /Unexpected token/],
    ];
    for (const [code, reason] of reasons) {
      writeFileSync(`${folder}/lib/a.js`, code);
      await program.invoke('plugins:install', folder);
      await assert.rejects(program.invoke('plugins:enable', 'broken'), reason);
      await program.invoke('plugins:disable', 'broken');
    }
    const [log] = readdirSync(`${program.data}/logs`);
    assert.match(readFileSync(`${program.data}/logs/${log}`, 'utf8'), /Unexpected token.*\n *plugin\/lib\/a.js:1/);
    await program.invoke('plugins:uninstall', 'broken');
  });

  await step('it gets to nobody else', async () => {
    const gained = await inPlugin(program, async () => {
      const found = [];
      const attempts = {
        shell: () => window.webkit.messageHandlers.yorn.postMessage('ipc\tx\tapp:quit\tnull'),
        page: async () => (await fetch('app://localhost/index.html')).text(),
        file: async () => (await fetch('file:///etc/passwd')).text(),
        popup: () => window.open('https://site.example/').document,
        key: async () => (await fetch('key')).ok || Promise.reject(),
        frame: async () => {
          const frame = document.createElement('iframe');
          frame.src = location.href;
          document.body.append(frame);
          await new Promise((later) => setTimeout(later, 500));
          return frame.contentWindow.__oyn.info.id;
        },
      };
      for (const [name, attempt] of Object.entries(attempts)) {
        try {
          await attempt();
          found.push(name);
        } catch {}
      }
      // These once ended the program, or waited for ever.
      const form = new FormData();
      form.append('a', new Blob(['b']));
      for (const body of [new Blob(['{"op":"log"}']), form, 'text']) await fetch('rpc', { method: 'POST', body });
      alert('nobody sees this');
      if (confirm('really?')) found.push('confirm');
      location.href = 'about:blank';
      return found;
    });
    assert.deepEqual(gained, []);
    assert.equal(await isRunning(program, 'probe'), true);
  });

  await step('it asks for as much at once as it would in Node', async () => {
    const answers = await inPlugin(program, async (context, require) => {
      const fs = require('fs').promises;
      fs.writeFile('a', 'A');
      const order = [];
      for (let at = 0; at < 300; at++) context.storage.set('last', at).then(() => order.push(at));
      const sizes = await Promise.all(Array.from({ length: 25_000 }, async () => (await fs.stat('a')).size));
      const texts = await Promise.all(Array.from({ length: 3000 }, () => fs.readFile('a', 'utf8')));
      const failures = await Promise.allSettled(Array.from({ length: 100 }, () => fs.stat('none')));
      return {
        size: sizes.reduce((sum, size) => sum + size),
        text: texts.join('').length,
        codes: [...new Set(failures.map(({ reason }) => reason.code))],
        last: [await context.storage.get('last'), order.every((at, place) => at === place)],
      };
    });
    assert.deepEqual(answers, { size: 25_000, text: 3000, codes: ['ENOENT'], last: [299, true] });
  });

  await step('what a page in its window keeps outlasts the window', async () => {
    const opened = await inPlugin(program, async (context, require) => {
      const { BrowserWindow } = require('electron');
      const counts = [];
      for (let time = 0; time < 2; time++) {
        const window = new BrowserWindow({ show: false });
        await window.loadURL(`http://localhost:${require('fs').readFileSync('port', 'utf8')}/`);
        const heard = new Promise((done) => (globalThis.heard = done));
        await window.webContents.executeJavaScript(`
          localStorage.count = 1 + Number(localStorage.count ?? 0);
          void fetch('/', { method: 'POST', body: \`heard(\${localStorage.count})\` });`);
        counts.push(await heard);
        const closed = new Promise((done) => window.once('closed', done));
        window.close();
        await closed;
      }
      return counts;
    });
    assert.deepEqual(opened, [1, 2]);
  });

  await step('when its page has crashed, the settings say so, and start it again', async () => {
    await program.invoke('plugins:disable', 'probe');
    const others = webProcesses(program);
    await program.invoke('plugins:enable', 'probe');
    for (const id of webProcesses(program)) if (!others.includes(id)) process.kill(Number(id), 'SIGKILL');
    await until(async () => !(await isRunning(program, 'probe')), 'its end');
    await program.invoke('app:open-settings-window', { page: 'extensions' });
    await program.window('settings');
    await program.sees('Plugin probe has crashed', '.extension');
    await program.run(() => document.querySelector('.extension .yorn-notice').scrollIntoView({ block: 'center' }));
    await program.screenshot('crashed-plugin');
    await program.click('.extension button', 'Try again');
    await until(() => inPlugin(program, () => true), 'its new start');
    await program.window('');
  });

  await step('a flood of calls leaves the windows alone', async () => {
    await inPlugin(program, () => {
      setTimeout(async () => {
        for (;;) await Promise.all(Array.from({ length: 500 }, () => fetch('nothing')));
      });
    });
    const waited = await program.run(async () => {
      const began = performance.now();
      for (let call = 0; call < 20; call++) await window.orvane.invoke('app:get-system-locale');
      return performance.now() - began;
    });
    assert.ok(waited < 15_000, `${waited} ms`);
  });

  await step('an endless loop can be stopped', async () => {
    const before = webProcesses(program).length;
    await inPlugin(
      program,
      () =>
        void setTimeout(() => {
          for (;;);
        }, 100),
    );
    await sleep(500);
    assert.equal((await program.invoke('plugins:disable', 'probe')).find(({ id }) => id === 'probe').running, false);
    await until(() => webProcesses(program).length < before, 'the end of its process');
  });

  await step('uninstalling leaves nothing', async () => {
    for (const id of ['probe', 'talk-board']) await program.invoke('plugins:uninstall', id);
    assert.deepEqual(readdirSync(`${program.data}/plugins`), []);
  });
});

test('an enabled plugin starts with the program, and can not keep it from ending', async (t) => {
  const desk = await deskFor(t);
  const data = `${desk.home}/data`;
  cpSync(`${root}/tests/program/probe-plugin`, `${data}/plugins/anything`, { recursive: true });
  writeFileSync(`${data}/plugins/anything/state.json`, '{"enabled": true}');
  const program = await Program.start(desk, { data });
  const port = await until(() => readFileSync(`${data}/plugins/anything/port`, 'utf8'), 'the plugin');
  await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', body: 'setTimeout(() => { for (;;); }, 100)' });
  await sleep(500);
  const children = webProcesses(program);
  const began = Date.now();
  program.run(() => void window.orvane.invoke('app:quit')).catch(() => {}); // it may be gone before it has answered
  assert.equal(await program.ended(), 0);
  assert.ok(Date.now() - began < 5000);
  await until(() => !children.some((id) => existsSync(`/proc/${id}/exe`)), 'the end of the endless loop');
});
