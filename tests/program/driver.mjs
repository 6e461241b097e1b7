// Starts the real program on a display, a session bus and folders of its own, and drives it through its pages.
import { execFileSync, spawn } from 'node:child_process';
import { createECDH } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

import { Patience } from './patience.mjs';

export { sleep };
export const root = fileURLToPath(new URL('../..', import.meta.url));
export const build = process.env.YORN_BUILD ?? join(root, 'build/check');
export const screenshots = join(root, 'build/screenshots');

/** WebDriver's codes for keys without a character. */
export const Key = { Enter: '\uE007', Escape: '\uE00C', Tab: '\uE004', Up: '\uE013', Down: '\uE015', Home: '\uE011' };
const SELECT_ALL = '\uE009a\uE009'; // the second Control lets go of the first

const running = new Set(); // all that the desks have started

/** Tries until the result is truthy. Only a failing test waits for the limit, so it is generous. */
export async function until(attempt, what = String(attempt), limit = 90_000) {
  let failure;
  const patience = new Patience(limit, () => [...running].map((child) => child.pid));
  for (; patience.holds(); await sleep(50)) {
    try {
      const result = await attempt();
      if (result) return result;
    } catch (error) {
      if (/^invalid session id/.test(error.message)) throw error; // the page has crashed, and nothing will answer
      failure = error;
    }
  }
  throw new Error(`waited in vain for ${what}`, { cause: failure });
}

/**
 * Where a program is to listen that can't choose a port by itself. This address belongs to this process alone: a port
 * that was free at everybody's could be taken before the program listens there.
 */
export const ownAddress = `127.${1 + (process.pid >> 16)}.${(process.pid >> 8) & 255}.${process.pid & 255}`;
let lastPort = 21_000;
const freePlace = () => `${ownAddress}:${++lastPort}`;

// A test that is broken off ends its programs too: they'd go on for ever.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));

/** A screen with a window manager, a session bus and a home folder. `stop` ends all that was started on it. */
export class Desk {
  children = [];
  home = mkdtempSync(join(tmpdir(), 'yorn-desk-'));
  env = {
    PATH: process.env.PATH,
    HOME: this.home,
    XDG_RUNTIME_DIR: this.home,
    LANG: 'en_US.UTF-8',
    ALSA_CONFIG_PATH: '/dev/null',
    NO_AT_BRIDGE: '1',
    GIO_USE_VFS: 'local',
    GSETTINGS_BACKEND: 'memory',
    GTK_USE_PORTAL: '0',
    GST_REGISTRY: join(build, 'gstreamer-registry'), // or every program would look through all plugins
    ASAN_OPTIONS: 'detect_leaks=0',
  };

  /** For what needs no windows. */
  static async withoutScreen() {
    const desk = new Desk();
    process.on('exit', () => desk.stop());
    const bus = ['--config-file', join(root, 'tests/program/bus.conf'), '--nofork', '--print-address'];
    desk.env.DBUS_SESSION_BUS_ADDRESS = await desk.firstLine(desk.spawn('dbus-daemon', bus));
    return desk;
  }

  static async start(size = '1400x900') {
    const desk = await Desk.withoutScreen();
    const screen = ['-displayfd', '1', '-screen', '0', `${size}x24`, '-nolisten', 'tcp', '-noreset'];
    desk.env.DISPLAY = `:${await desk.firstLine(desk.spawn('Xvfb', screen))}`;
    desk.spawn('openbox');
    await until(() => desk.run('wmctrl', '-m'), 'the window manager');
    return desk;
  }

  /** From the home folder, as a launcher does. The child's `output` collects what it prints. */
  spawn(command, args = [], env = {}) {
    const child = spawn(command, args, { env: { ...this.env, ...env }, cwd: this.home, detached: true });
    child.output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (child.output += text));
    this.children.push(child);
    running.add(child);
    child.once('exit', () => running.delete(child));
    return child;
  }

  firstLine(child) {
    return new Promise((resolve, reject) => {
      child.stdout.once('data', (text) => resolve(String(text).split('\n')[0]));
      child.once('close', () => reject(new Error(`${child.spawnfile} ended: ${child.output}`)));
    });
  }

  /** Runs a tool such as xdotool to its end. */
  run(command, ...args) {
    return execFileSync(command, args, { env: this.env, encoding: 'utf8', stdio: 'pipe' });
  }

  /** Of the whole screen or an area of it, with native menus and dialogs. */
  screenshot(name, area = '100%') {
    mkdirSync(screenshots, { recursive: true });
    this.run('import', '-silent', '-window', 'root', '-crop', area, '+repage', join(screenshots, `${name}.png`));
  }

  end(child) {
    try {
      // Xvfb needs the chance to remove its socket.
      process.kill(-child.pid, child.spawnfile === 'Xvfb' ? 'SIGTERM' : 'SIGKILL');
    } catch {
      // It has ended already.
    }
  }

  stop() {
    for (const child of this.children.splice(0).reverse()) this.end(child);
    rmSync(this.home, { recursive: true, force: true, maxRetries: 20 });
  }
}

/** An identity with a real name keeps the set-up wizard away. */
export function giveIdentity(data) {
  const file = join(data, 'identities.json');
  if (existsSync(file)) return;
  // Not as a key pair to export: Debian's Node hangs for good when it collects garbage meanwhile.
  const keys = createECDH('prime256v1');
  const point = keys.generateKeys();
  const numbers = [point.subarray(1, 33), point.subarray(33), keys.getPrivateKey()];
  const der = (tag, bytes) => [tag, bytes.length, ...bytes];
  const integer = (number) => {
    const bytes = [0, ...number];
    while (bytes[0] === 0 && bytes[1] < 0x80) bytes.shift();
    return der(2, bytes);
  };
  const key = Buffer.from(der(0x30, [...der(3, [7, 0x80]), ...der(2, [32]), ...numbers.flatMap(integer)]));
  mkdirSync(data, { recursive: true });
  writeFileSync(
    file,
    JSON.stringify({ identities: [{ id: 'own', name: 'Tester', privateKey: key.toString('base64') }] }),
  );
}

/** One running program. Its methods act on the window that was chosen last, at first the main window. */
export class Program {
  static async start(desk, { args = [], env = {}, data = mkdtempSync(join(desk.home, 'data-')), newUser } = {}) {
    if (!newUser) giveIdentity(data);
    const program = Object.assign(new Program(), { desk, data });
    const inspector = (program.inspector = freePlace());
    program.began = Date.now();
    program.process = desk.spawn(join(build, 'yorn-driven'), args, {
      ORVANE_YORN_DATA: data,
      WEBKIT_INSPECTOR_SERVER: inspector,
      ...env,
    });
    try {
      await program.attach(inspector);
    } catch (error) {
      throw new Error(`the program did not come up:\n${program.process.output}`, { cause: error });
    }
    return program;
  }

  async attach(inspector) {
    // A session that is asked for before the main web view exists stays without it.
    await until(() => this.pageProcess(), 'the web view');
    const place = freePlace();
    const [host, port] = place.split(':');
    this.driver = this.desk.spawn('WebKitWebDriver', [`--host=${host}`, `--port=${port}`, `--target=${inspector}`]);
    this.address = `http://${place}/session`;
    const { sessionId } = await until(() => this.request('POST', '', { capabilities: {} }), 'a WebDriver session');
    this.address += `/${sessionId}`;
    await this.request('POST', '/timeouts', { script: 120_000 });
    await this.mounted();
  }

  /** Another one after a crash. */
  pageProcess() {
    return this.desk.run('pgrep', '-P', this.process.pid, '-f', 'WebKitWebProcess').trim();
  }

  /** Answers when another one has taken its place. */
  async crashPage() {
    const first = this.pageProcess();
    process.kill(Number(first), 'SIGKILL');
    await until(() => this.pageProcess() !== first, 'another page');
  }

  async request(method, path, body) {
    const response = await fetch(this.address + path, {
      method,
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(130_000),
    });
    const { value } = await response.json();
    if (!response.ok) throw new Error(`${value.error}: ${value.message}`);
    return value;
  }

  mounted() {
    return this.waitFor(() => window.orvane && document.querySelector('#root > *') !== null);
  }

  /** Stores a setting of the page as another window would. */
  store(key, value) {
    const write = (name, newValue) => {
      localStorage.setItem(name, newValue);
      dispatchEvent(new StorageEvent('storage', { key: name, newValue }));
    };
    return this.run(write, key, value);
  }

  /** Runs a function in the page; it may be async. */
  async run(inPage, ...args) {
    const script = `const done = arguments[arguments.length - 1];
      (async () => (${inPage})(...[...arguments].slice(0, -1)))()
        .then((value) => done({ value }), (error) => done({ failure: String(error?.message ?? error) }));`;
    const { value, failure } = await this.request('POST', '/execute/async', { script, args });
    if (failure !== undefined) throw new Error(failure);
    return value;
  }

  waitFor(inPage, ...args) {
    return until(() => this.run(inPage, ...args), `${inPage} with ${JSON.stringify(args)}`);
  }

  invoke(channel, payload = null) {
    return this.run((name, value) => window.orvane.invoke(name, value), channel, payload);
  }

  /** Waits until the text shows in an element that the selector names. */
  sees(text, selector = 'body') {
    const shows = (words, css) => [...document.querySelectorAll(css)].some((it) => it.innerText.includes(words));
    return this.waitFor(shows, text, selector);
  }

  /** The first visible element for the selector that has the text in it or as its label. */
  find(selector, text = '') {
    const first = (css, words) =>
      [...document.querySelectorAll(css)].find(
        (it) => it.getClientRects().length > 0 && `${it.innerText}\n${it.ariaLabel ?? ''}`.includes(words),
      );
    return this.waitFor(first, selector, text);
  }

  async onElement(selector, text, path, body) {
    await until(async () => {
      const element = await this.find(selector, text);
      await this.request('POST', `/element/${Object.values(element)[0]}/${path}`, body);
      return true;
    }, `${selector} ${text} to take a ${path}`);
  }

  /** Once, as people do: when the element can be pressed and stands still. */
  async click(selector, text = '') {
    const button = `:is(${selector}):not(:disabled)`;
    const stands = async (it) => {
      const places = [];
      for (let look = 0; look < 3; look++) {
        await new Promise((seen) => setTimeout(seen, 30));
        const { x, y, width, height } = it.getBoundingClientRect();
        places.push([it.isConnected, x, y, width, height].join());
      }
      return places.every((place) => place === places[0]);
    };
    await until(async () => this.run(stands, await this.find(button, text)), `${selector} ${text} to stand still`);
    return this.onElement(button, text, 'click', {});
  }

  /** A user clicks there first: the page gives no keys to what took the focus from a field by itself. */
  async type(selector, text, having = '') {
    await this.run(
      (element) => void element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })),
      await this.find(selector, having),
    ).catch(() => {}); // it was drawn anew meanwhile
    return this.onElement(selector, having, 'value', { text });
  }

  /** In place of what is there. Not by WebDriver's "clear": the page doesn't hear of it, and may put the old text back. */
  retype(selector, text, having = '') {
    return this.type(selector, SELECT_ALL + text, having);
  }

  async rightClick(selector, text = '') {
    const actions = [
      { type: 'pointerMove', origin: await this.find(selector, text), x: 0, y: 0 },
      { type: 'pointerDown', button: 2 },
      { type: 'pointerUp', button: 2 },
    ];
    await this.request('POST', '/actions', { actions: [{ type: 'pointer', id: 'mouse', actions }] });
  }

  /** With the real mouse: WebDriver's clicks wait for the page, and on a busy machine lie too far apart for a double one. */
  async doubleClick(selector, text = '') {
    const middle = (it) => {
      const { x, y, width, height } = it.getBoundingClientRect();
      return [screenX + x + width / 2, screenY + y + height / 2].map(Math.round);
    };
    const place = await this.run(middle, await this.find(selector, text));
    await sleep(600); // right after another one, it would be a third and a fourth click
    this.desk.run('xdotool', 'mousemove', ...place.map(String), 'click', '--repeat', '2', '--delay', '20', '1');
  }

  /** Goes on in the window with that route; "" is the main window. */
  async window(route) {
    await until(async () => {
      for (const handle of await this.request('GET', '/window/handles')) {
        await this.request('POST', '/window', { handle });
        if ((await this.run(() => location.hash.slice(1).split('?')[0])) === route) return true;
      }
    }, `the window "${route}"`);
    await this.mounted();
  }

  /** Into build/screenshots. Taken from the screen: WebDriver's own waits for ever when nothing more is drawn. */
  async screenshot(name) {
    await this.run(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))));
    this.desk.screenshot(name, await this.run(() => `${innerWidth}x${innerHeight}+${screenX}+${screenY}`));
  }

  /** The exit status, once it has ended by itself. */
  async ended() {
    await until(() => this.process.exitCode !== null || this.process.signalCode, 'the end of the program');
    return this.process.exitCode;
  }

  kill() {
    for (const child of [this.driver, this.process]) this.desk.end(child);
  }
}

/** A desk that lasts as long as the test. */
export async function deskFor(test) {
  const desk = await Desk.start();
  test.after(() => desk.stop());
  return desk;
}

/** Subtests that build on each other: after one has failed, the others would only wait in vain. */
export function stepsOf(test, ...desks) {
  let failed = false;
  return (name, step) =>
    test.test(name, { skip: failed }, () =>
      step().catch((failure) => {
        failed = true;
        desks.forEach((desk, at) => desk.screenshot(`failed-${name.replace(/\W+/g, '-')}-${at}`));
        throw failure;
      }),
    );
}
