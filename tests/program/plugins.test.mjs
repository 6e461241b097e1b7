import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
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

const isRunning = async (program, id) =>
  (await program.invoke('plugins:list')).find((plugin) => plugin.id === id)?.running;
const webProcesses = () => execFileSync('pgrep', ['-f', 'WebKitWebProcess'], { encoding: 'utf8' }).split('\n').length;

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
    const before = webProcesses();
    await inPlugin(
      program,
      () =>
        void setTimeout(() => {
          for (;;);
        }, 100),
    );
    await sleep(500);
    assert.equal((await program.invoke('plugins:disable', 'probe')).find(({ id }) => id === 'probe').running, false);
    await until(() => webProcesses() < before, 'the end of its process');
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
  const children = desk.run('pgrep', '-g', String(program.process.pid), '-f', 'WebKitWebProcess').trim().split('\n');
  const began = Date.now();
  program.run(() => void window.orvane.invoke('app:quit')).catch(() => {}); // it may be gone before it has answered
  assert.equal(await program.ended(), 0);
  assert.ok(Date.now() - began < 5000);
  await until(() => !children.some((id) => existsSync(`/proc/${id}/exe`)), 'the end of the endless loop');
});
