// node seeds.mjs FOLDER: gives each fuzzer a folder there with the known answers to start from.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';

const known = (name) => JSON.parse(readFileSync(new URL(`../vectors/${name}.json`, import.meta.url), 'utf8'));
const base64 = (text) => Buffer.from(text, 'base64');
const [packets, handshake, compressed] = ['packets', 'handshake', 'quicklz'].map(known);

// As packet.cpp reads it: sealed under the agreed keys.
function packetStep({ id, type, flags, payload }) {
  const datagram = Buffer.from([...Buffer.alloc(8), id >> 8, id, type | flags, ...Buffer.from(payload, 'hex')]);
  return Buffer.from([7, datagram.length >> 8, datagram.length, ...datagram]);
}
const packetSteps = [...packets.encrypted, ...packets.unencrypted].map(packetStep);

const seeds = {
  packet: [...packetSteps, Buffer.concat(packetSteps)],
  command: [handshake.newer.answer, ...compressed.pairs.map((pair) => base64(pair.plain).subarray(0, 2000))],
  decompress: [...compressed.pairs, ...compressed.mustBeRefused].map((one) => base64(one.compressed)),
  licence: [handshake.newer, ...handshake.licencesToRefuse].map((one) => base64(one.l)),
  request: [
    Buffer.from('POST /a?b=%20 HTTP/1.1\r\nHost: localhost:80\r\nContent-Length: 3\r\n\r\nabcd'),
    Buffer.from('GET / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n'),
  ],
  path: ['a/../b', '..\\..\\c', '/etc/passwd', '..\0', './plugins/x//'].map((text) => Buffer.from(text)),
};

for (const [name, inputs] of Object.entries(seeds)) {
  const folder = `${process.argv[2]}/${name}`;
  mkdirSync(folder, { recursive: true });
  inputs.forEach((input, number) => writeFileSync(`${folder}/seed-${number}`, input));
}
