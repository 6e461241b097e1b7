// The stand-in voice server as a process of its own, for trials of the real program.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build, until } from './driver.mjs';

const letters = { '\\': '\\', '/': '/', ' ': 's', '|': 'p', '\n': 'n', '\r': 'r', '\t': 't' };

/** A command or a notification as it travels: line('clientpoke', { clid: 2, msg: 'wake up' }). */
export function line(name, properties = {}) {
  const escaped = (value) => String(value).replace(/[\\/ |\n\r\t]/g, (character) => `\\${letters[character]}`);
  return [name, ...Object.entries(properties).map(([property, value]) => `${property}=${escaped(value)}`)].join(' ');
}

/** Without options it has the channel "Lobby" (id 1) and nobody in it. `who` is a nickname; left out, the real clients. */
export class StandIn {
  /** Options are those of `yorn-standin --help`: { demo: true }, { channels: 500, people: 2000, changes: 50 }, … */
  static async start(options = {}) {
    const args = Object.entries(options).flatMap(([name, value]) =>
      value === true ? [`--${name}`] : [`--${name}`, String(value)],
    );
    const server = new StandIn();
    server.process = spawn(join(build, 'yorn-standin'), args, { stdio: ['pipe', 'pipe', 'inherit'] });
    server.lines = createInterface(server.process.stdout)[Symbol.asyncIterator]();
    server.port = Number(await server.nextLine());
    server.address = `127.0.0.1:${server.port}`;
    if (options.licence) server.rootKey = await server.nextLine();
    return server;
  }

  async nextLine() {
    const { value, done } = await this.lines.next();
    if (done) throw new Error('the stand-in server has ended');
    return value;
  }

  async order(name, details = {}) {
    this.process.stdin.write(`${JSON.stringify({ do: name, ...details })}\n`);
    const { value, error } = JSON.parse(await this.nextLine());
    if (error) throw new Error(error);
    return value;
  }

  /** These two answer the new id. Properties go by the server's names: { channel_topic: 'News' }. */
  addChannel = (name, parent = 0, properties = {}) => this.order('addChannel', { name, parent, properties });
  addPerson = (name, channel = 1, properties = {}) => this.order('addPerson', { name, channel, properties });

  /** As if that person had sent the command: act('Ann', 'sendtextmessage', { targetmode: 2, msg: 'hello' }). */
  act = (who, command, properties) => this.order('act', { who, line: line(command, properties) });
  /** A line from the server, just as it stands. */
  say = (text, who) => this.order('say', { line: text, who });
  kick = (message = '', who) => this.order('kick', { message, who });
  /** Of the people of { people: 3000 }, { timeOut: 2500 } are gone at once, or { return: 2500 } come back. */
  crowd = (what) => this.order('crowd', what);
  /** The command gets this error from now on; without an id, no longer. */
  refuse = (command, id, message) => this.order('refuse', { command, id, message });

  /** The server's own pictures lie in channel 0: "/icons/icon_5000", "/avatar_abc". */
  putFile = (path, bytes, channel = 0) =>
    this.order('putFile', { path, channel, base64: Buffer.from(bytes).toString('base64') });
  /** Each quarter of a megabyte takes { delay } ms, and a transfer ends after { breaksOffAfter } bytes. */
  treatFiles = (how = {}) => this.order('treatFiles', how);

  /** { sentence } is spoken once; otherwise a tone of { hertz } goes on until `hush`. { whisper: true } whispers. */
  talk = (who, how = {}) => this.order('talk', { who, ...how });
  hush = (who) => this.order('hush', { who });

  /** That person shows a screen, or with { camera: true } a camera; { pattern: 'red', width: 5120, height: 2880 } is red and large. */
  showVideo = (who, how = {}) => this.order('showVideo', { who, ...how });
  /** As if the network had lost that client's video. */
  cutVideo = (who) => this.order('cutVideo', { who });

  /** [{ id, nickname, channel, voiceFrames, properties, said: { Lobby: 250, 'Ann, Bob': 50 } }] */
  clients = (who) => this.order('clients', { who });
  /** The lines that clients have sent so far. */
  heard = () => this.order('heard');
  /** Waits for a line that matches, and answers it. */
  hears = (pattern) => until(async () => (await this.heard()).find((it) => pattern.test(it)), `the line ${pattern}`);

  /** Shares of the packets: { lost: 0.2, doubled: 0.2, reordered: 0.2 }. */
  weather = (shares) => this.order('weather', shares);
  /** Answers take { least: 1000, most: 5000 } ms, { lost: 0.1 } never come, { shuffled: true } overtake each other,
      { inParts: true } come row by row. */
  mood = (how = {}) => this.order('mood', how);
  /** Of a second's commands those { refusedAbove: 10 } get the error 524; { bannedAbove: 30, ban: 10 } bans for 10 s. */
  pace = (limits = {}) => this.order('pace', limits);
  /** As if the network were gone, or back. */
  silence = (on = true) => this.order('silence', { on });
  /** With a message the server says goodbye first; without, it is simply gone. */
  stop = (message) => this.order('stop', { message });
  comeBack = () => this.order('start');

  end() {
    this.process.kill('SIGKILL');
  }
}

/** A stand-in that lasts as long as the test. */
export async function standInFor(test, options) {
  const server = await StandIn.start(options);
  test.after(() => server.end());
  return server;
}
