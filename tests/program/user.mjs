// Somebody with the real program on a screen of their own, a microphone and speakers.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { Key, Program, until } from './driver.mjs';
import { noWindowTitled } from './screen.mjs';
import { SoundCard } from './soundCard.mjs';

const SECOND = 48_000;
const peakOf = (samples) => samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);

export class User {
  /** The rest is for `Program.start`. */
  static async start(desk, nickname, { card = new SoundCard(desk), env, ...rest } = {}) {
    const program = await Program.start(desk, { env: { ...card.env, ...env }, ...rest });
    // Without event sounds, all that the speakers play is somebody's voice.
    await program.store('orvane.settings.audio.soundpackVolume', '0');
    await program.store('orvane.seasonal.override', 'none');
    const mainWindow = await program.request('GET', '/window');
    return Object.assign(new User(), { desk, nickname, card, program, mainWindow });
  }

  /** Presses a button that closes its window. WebDriver's own click would wait for that window's answer. */
  async closeWindowBy(selector) {
    await this.program.find(selector);
    await this.program.run((css) => void setTimeout(() => document.querySelector(css).click(), 100), selector);
    await this.program.request('POST', '/window', { handle: this.mainWindow });
  }

  /** Through the connect window. */
  async connect(server) {
    const { program } = this;
    await program.click('.channel-tree-pane button', 'Connect');
    await program.window('connect');
    await program.retype('[name=address]', server.address);
    await program.retype('[name=nickname]', this.nickname);
    await this.closeWindowBy('[type=submit]');
    await noWindowTitled(this.desk, 'Connect');
    await this.isConnected();
  }

  async isConnected() {
    await this.program.sees(`Connected as ${this.nickname}`, '.status-bar');
    await this.program.sees(this.nickname, '.tree-row.self-client');
  }

  isReconnecting = () => this.program.sees('Reconnecting', '.status-bar');

  /** All rows below the server's. */
  seesTree(...names) {
    const shows = (rows) =>
      String([...document.querySelectorAll('.tree-label')].slice(1).map((it) => it.innerText)) === rows;
    return this.program.waitFor(shows, String(names));
  }

  readsInLog = (text) => this.program.sees(text, '.server-log');

  /** Shows the chat of that name. */
  async openChat(name) {
    await this.program.click('.side-panel-switch [role=tab]', 'Chat');
    await this.program.click('.chat-tab', name);
    await this.program.sees(name, '.chat-tab.active');
  }

  writes = (text) => this.program.type('.chat-input-row textarea', `${text}${Key.Enter}`);
  readsInChat = (text) => this.program.sees(text, '.chat-area [role=log]');

  /** Into the dialog that is open, and confirms it. */
  answers = (text) => this.program.retype('.modal input', `${text}${Key.Enter}`);

  join = (channel) => this.program.type('.tree-row', Key.Enter, channel);

  /** Follows the entries through the context menu of a row. From then on WebDriver types without Shift. */
  async choose(row, ...entries) {
    await this.program.rightClick('.tree-row', row);
    for (const entry of entries) await this.program.click('.oyn-menu-item', entry);
  }

  /** From now on, over and over. */
  speaks(sentence) {
    const file = join(this.card.folder, 'sentence.wav');
    execFileSync('flite', ['-voice', 'slt', '-t', sentence, '-o', file]);
    this.card.play(file, 'silence', 1, 0.01, '1%', -1, 0.05, '1%', 'norm', -3);
  }

  hearsVoice() {
    this.card.forget();
    return until(() => peakOf(this.card.heard()) > 0.1, `${this.nickname} to hear a voice`);
  }

  /** Waits for a whole second without a sound, by the speakers' own clock. */
  hearsNothing() {
    this.card.forget();
    return until(() => {
      const samples = this.card.heard();
      return samples.length >= SECOND && peakOf(samples.subarray(-SECOND)) < 0.001;
    }, `${this.nickname} to hear nothing`);
  }

  /** Answers the exit status. */
  async quit() {
    await this.program.click('[role=menubar] [role=menuitem]', 'Connections');
    await this.program.click('.oyn-menu-item', 'Quit');
    await this.program.find('.modal button', 'Disconnect and quit');
    // The program may be gone before it has answered.
    this.program
      .run(() => document.querySelector('.modal button:last-of-type:not(.modal-close)').click())
      .catch(() => {});
    return this.program.ended();
  }
}
