// node seeds.mjs FOLDER: gives each fuzzer a folder there with the known answers to start from.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const known = (name) => JSON.parse(readFileSync(new URL(`../vectors/${name}.json`, import.meta.url), 'utf8'));
const base64 = (text) => Buffer.from(text, 'base64');
const [packets, handshake, compressed] = ['packets', 'handshake', 'quicklz'].map(known);

// As packet.cpp reads it: sealed under the agreed keys.
function packetStep({ id, type, flags, payload }) {
  const datagram = Buffer.from([...Buffer.alloc(8), id >> 8, id, type | flags, ...Buffer.from(payload, 'hex')]);
  return Buffer.from([7, datagram.length >> 8, datagram.length, ...datagram]);
}
const packetSteps = [...packets.encrypted, ...packets.unencrypted].map(packetStep);

// Sound packs as people make them.
function packs() {
  const folder = mkdtempSync(join(tmpdir(), 'yorn-seeds-'));
  const settings = '[info]\nname = Bells\n[soundfiles]\nSPECIAL_SOUND_TEST = play("sub/${clienttype}.wav") x\n';
  mkdirSync(join(folder, 'sub'));
  writeFileSync(join(folder, 'settings.ini'), settings);
  writeFileSync(join(folder, 'sub/neutral.wav'), 'RIFF');
  const tools = [
    ['7zz', 'a', '-tzip', 'a.bin'],
    ['7zz', 'a', '-tzip', '-mm=LZMA', 'b.bin'],
    ['tar', '-czf', 'c.bin'],
  ];
  const archives = tools.map(([tool, ...words]) => {
    execFileSync(tool, [...words, 'settings.ini', 'sub'], { cwd: folder, stdio: 'ignore' });
    return readFileSync(join(folder, words.at(-1)));
  });
  rmSync(folder, { recursive: true });
  return archives;
}

// RIFF SIZE WAVE "fmt " … "data" …
function wav(channels, bits, rate) {
  const sounds = Buffer.alloc(((channels * bits) / 8) * 64, 'sound');
  const head = Buffer.alloc(44);
  head.write('RIFF\0\0\0\0WAVEfmt ');
  head.writeUInt32LE(36 + sounds.length, 4);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(channels, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE((rate * channels * bits) / 8, 28);
  head.writeUInt16LE((channels * bits) / 8, 32);
  head.writeUInt16LE(bits, 34);
  head.write('data', 36);
  head.writeUInt32LE(sounds.length, 40);
  return Buffer.concat([head, sounds]);
}

// A still and a moving picture of each kind.
function pictures() {
  const made = (...words) => execFileSync('convert', ['-size', '8x8', 'xc:red', ...words]);
  const png = made('png:-');
  const frame = pngChunk(
    'fcTL',
    Buffer.from([...[0, 8, 8, 0, 0].flatMap((number) => [0, 0, 0, number]), 0, 1, 0, 9, 0, 0]),
  );
  const data = pngChunk('fdAT', Buffer.from('0000 some picture'));
  const moving = [png.subarray(0, 33), pngChunk('acTL', Buffer.alloc(8)), frame, png.subarray(33, -12), frame, data];
  const others = ['jpeg:-', 'gif:-', 'webp:-'].flatMap((kind) => [made(kind), made('xc:blue', kind)]);
  return [png, Buffer.concat(moving), ...others];
}

// SIZE NAME BODY CHECKSUM
function pngChunk(name, body) {
  const size = Buffer.alloc(4);
  size.writeUInt32BE(body.length);
  return Buffer.concat([size, Buffer.from(name), body, Buffer.alloc(4)]);
}

const linkedPage = `<head><title>A &amp; B</title><meta property="og:title" content='C'><meta name=description content=D>
  <meta property="og:image" content="/i.png"></head>`;

const seeds = {
  pack: packs(),
  picture: pictures(),
  preview: [Buffer.from(linkedPage)],
  packet: [...packetSteps, Buffer.concat(packetSteps)],
  command: [handshake.newer.answer, ...compressed.pairs.map((pair) => base64(pair.plain).subarray(0, 2000))],
  decompress: [...compressed.pairs, ...compressed.mustBeRefused].map((one) => base64(one.compressed)),
  licence: [handshake.newer, ...handshake.licencesToRefuse].map((one) => base64(one.l)),
  request: [
    Buffer.from('POST /a?b=%20 HTTP/1.1\r\nHost: localhost:80\r\nContent-Length: 3\r\n\r\nabcd'),
    Buffer.from('GET / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n'),
  ],
  wav: [wav(1, 16, 48_000), wav(2, 24, 44_100), wav(1, 8, 8000)],
  tab: [Buffer.from(Array.from({ length: 2000 }, (_, at) => (at * 7919 + (at >> 3)) % 256))],
  path: ['a/../b', '..\\..\\c', '/etc/passwd', '..\0', './plugins/x//'].map((text) => Buffer.from(text)),
};

for (const [name, inputs] of Object.entries(seeds)) {
  const folder = `${process.argv[2]}/${name}`;
  mkdirSync(folder, { recursive: true });
  inputs.forEach((input, number) => writeFileSync(`${folder}/seed-${number}`, input));
}
