// A private sound server with speakers and a microphone that are made up. `desk.env` leads programs to it.
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, sleep, until } from './driver.mjs';
import { loudness, rate } from './soundCard.mjs';

// Unpacked by tools/setup: installed, they would change the sound of the machine.
const servers = join(root, 'build/sound-servers/usr');
const libraries = join(servers, 'lib/x86_64-linux-gnu');

class SoundServer {
  sinkOptions = [];

  /** Sets the desk up for this server, as its packages do, but doesn't start it yet. */
  constructor(desk) {
    this.desk = desk;
    writeFileSync(join(desk.home, '.asoundrc'), this.settings());
    Object.assign(desk.env, { ALSA_CONFIG_PATH: '/usr/share/alsa/alsa.conf' }, this.alsaEnv());
  }

  async start() {
    this.processes = await this.spawnAll();
    await until(() => this.control('info'), 'the sound server');
    const nullSink = (name, label) =>
      this.control(
        'load-module',
        'module-null-sink',
        ...[`sink_name=${name}`, ...this.sinkOptions],
        `sink_properties=device.description=${label}`,
      );
    nullSink('speakers', 'Desk_Speakers');
    nullSink('mouth', 'Mouth');
    this.control('set-default-sink', 'speakers');
    this.plugIn();
  }

  /** As a crash or an update of the server would. */
  end() {
    for (const process of this.processes) this.desk.end(process);
  }

  control(...words) {
    return this.desk.run('pactl', ...words).trim();
  }

  plugIn() {
    this.microphone = this.control(
      ...['load-module', 'module-remap-source', 'source_name=headset', 'master=mouth.monitor'],
      'source_properties=device.description=USB_Headset',
    );
    this.control('set-default-source', 'headset');
  }

  unplug() {
    this.control('unload-module', this.microphone);
  }

  /**
   * A tone from another program, to "speakers" or into the user's "mouth", for so long in each second. It lasts until the
   * answer is called.
   */
  play(hertz, sink, ms = 1000) {
    const tone = (at) => (at < (ms * rate) / 1000 ? 13000 * Math.sin((2 * Math.PI * hertz * at) / rate) : 0);
    const samples = Int16Array.from({ length: rate }, (_, at) => tone(at));
    const format = ['--raw', `--rate=${rate}`, '--channels=1', '--format=s16le', '--latency-msec=100'];
    const player = this.desk.spawn('pacat', ['--playback', `--device=${sink}`, ...format]);
    player.stdin.on('error', () => {});
    const feed = () => player.stdin.write(Buffer.from(samples.buffer), (failure) => failure || feed());
    feed();
    return () => this.desk.end(player);
  }

  /** A tone from a program that knows ALSA alone. */
  playByAlsa(hertz) {
    const player = this.desk.spawn('gst-launch-1.0', `audiotestsrc freq=${hertz} volume=0.4 ! alsasink`.split(' '));
    return () => this.desk.end(player);
  }

  /** Other speakers and another microphone become the desktop's choice, as where somebody watches a film. */
  watchTelevision() {
    this.control('load-module', 'module-null-sink', 'sink_name=television', ...this.sinkOptions);
    this.control('set-default-sink', 'television');
    this.control('set-default-source', 'television.monitor');
  }

  /** Stands still for a moment, so often. */
  async stumble(times) {
    for (let time = 0; time < times; time++)
      for (const signal of ['SIGSTOP', 'SIGCONT']) {
        process.kill(this.processes[0].pid, signal);
        await sleep(250);
      }
  }

  /** What the speakers play, or another sink, as it comes: 16 bits each. */
  async *listen({ sink = 'speakers', latencyMs = 100 } = {}) {
    const format = ['--raw', `--rate=${rate}`, '--channels=1', '--format=s16le', `--latency-msec=${latencyMs}`];
    const recorder = spawn('parec', [`--device=${sink}.monitor`, ...format], { env: this.desk.env });
    try {
      yield* recorder.stdout;
    } finally {
      recorder.kill();
    }
  }

  /** What the speakers play for so long, at full scale ±1. */
  async record(seconds) {
    const pieces = [];
    let missing = 2 * rate * seconds;
    for await (const piece of this.listen()) {
      pieces.push(piece);
      missing -= piece.length;
      if (missing <= 0) break;
    }
    const bytes = Buffer.concat(pieces);
    return Float32Array.from({ length: rate * seconds }, (_, at) => bytes.readInt16LE(2 * at) / 32768);
  }

  /** The tone's loudness in what the speakers play within a second. */
  async hears(hertz) {
    return loudness(await this.record(1), hertz);
  }
}

export class PulseAudio extends SoundServer {
  /** Else they play two seconds at once when they begin, and ask for nothing meanwhile. */
  sinkOptions = ['norewinds=1'];

  alsaEnv() {}

  /** ALSA looks for the server when it reads this. */
  settings() {
    return `
      hook_func.pulse_load_if_running {
        lib "libasound_module_conf_pulse.so"
        func "conf_pulse_hook_load_if_running"
      }
      @hooks [ { func pulse_load_if_running  files [ "${servers}/share/alsa/pulse-alsa.conf" ]  errors false } ]`;
  }

  spawnAll() {
    const modules = join(servers, 'lib/pulse-16.1+dfsg1/modules');
    const options = ['-n', '--daemonize=no', '--exit-idle-time=-1', `--dl-search-path=${modules}`];
    return [
      this.desk.spawn(join(servers, 'bin/pulseaudio'), [...options, '-L', 'module-native-protocol-unix'], {
        LD_LIBRARY_PATH: `${join(libraries, 'pulseaudio')}:${modules}`,
      }),
    ];
  }
}

export class PipeWire extends SoundServer {
  alsaEnv() {
    return { ALSA_PLUGIN_DIR: join(libraries, 'alsa-lib') };
  }

  settings() {
    const files = ['50-pipewire.conf', '99-pipewire-default.conf'];
    return files.map((name) => `<${servers}/share/alsa/alsa.conf.d/${name}>\n`).join('');
  }

  async spawnAll() {
    const server = this.desk.spawn('pipewire');
    // The others give up at once where there is none yet.
    await until(() => this.desk.run('pw-cli', 'info', '0'), 'PipeWire');
    return [
      server,
      this.desk.spawn('wireplumber'),
      this.desk.spawn('pipewire', ['-c', join(servers, 'share/pipewire/pipewire-pulse.conf')]),
    ];
  }

  /** How many frames all programs hand over at once; 0 lets them say so. */
  setQuantum(frames) {
    this.desk.run('pw-metadata', '-n', 'settings', '0', 'clock.force-quantum', `${frames}`);
  }

  /** All of the program's, as under a session manager that was too busy to make them. */
  cutLinks() {
    const links = this.desk.run('pw-link', '--links', '--id').matchAll(/^ *(\d+) +\|.*Orvane Yorn:/gm);
    for (const [, link] of links) this.desk.run('pw-link', '--disconnect', link);
  }
}
