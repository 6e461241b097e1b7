// Writes the models that find a person in a picture into the page.
// They come without a word on how they want their pictures, and the runtime refuses them so. This adds the word.
// Models are FlatBuffers: tables and vectors that point forward, so what is new stands in front of the old file.
import { readFileSync, writeFileSync } from 'node:fs';

// A field is a node or { value: number }. A node is one of
//   { table: [field or null, …] }  { vector: [node, …] }  { floats: [number, …] }  { text }  { bytes }
//   { old: where it stands in the old file }

const METADATA_NAME = 'TFLITE_METADATA';
const BUFFERS = 4;

class Writer {
  bytes = [];
  references = [];

  constructor(identifier, root) {
    this.u32(0);
    this.put(new TextEncoder().encode(identifier));
    this.point(0, root);
  }

  /** With the old file behind it. */
  finish(old = new Uint8Array()) {
    const start = Math.ceil(this.bytes.length / 16) * 16;
    const whole = new Uint8Array(start + old.length);
    whole.set(this.bytes);
    whole.set(old, start);
    const view = new DataView(whole.buffer);
    for (const { from, old: at } of this.references) view.setUint32(from, start + at - from, true);
    return whole;
  }

  put(bytes) {
    this.bytes.push(...bytes);
  }

  u32(value, at = this.bytes.length) {
    for (let i = 0; i < 4; i++) this.bytes[at + i] = (value >>> (8 * i)) & 255;
  }

  point(from, to) {
    if ('old' in to) this.references.push({ from, old: to.old });
    else {
      while (this.bytes.length % 4) this.bytes.push(0);
      const start = this.write(to);
      this.u32(start - from, from);
    }
  }

  /** Answers where it begins. */
  write(node) {
    if ('table' in node) return this.writeTable(node.table);
    const start = this.bytes.length;
    if ('vector' in node) {
      this.u32(node.vector.length);
      node.vector.forEach(() => this.u32(0));
      node.vector.forEach((entry, index) => this.point(start + 4 + 4 * index, entry));
    } else if ('floats' in node) {
      this.u32(node.floats.length);
      this.put(new Uint8Array(Float32Array.from(node.floats).buffer));
    } else {
      const bytes = 'text' in node ? new TextEncoder().encode(node.text) : node.bytes;
      this.u32(bytes.length);
      this.put([...bytes, 0]);
    }
    return start;
  }

  /** In front of it stands where its fields are. Each takes four bytes. */
  writeTable(fields) {
    const present = fields.flatMap((field, index) => (field ? [{ field, index }] : []));
    const listSize = Math.ceil((4 + 2 * fields.length) / 4) * 4;
    const places = fields.map((_, index) => 4 + 4 * present.findIndex((entry) => entry.index === index));
    this.put(
      new Uint8Array(
        Uint16Array.from([
          listSize,
          4 + 4 * present.length,
          ...places,
          ...Array((listSize - 4) / 2 - fields.length).fill(0),
        ]).buffer,
      ),
    );
    const start = this.bytes.length;
    this.u32(listSize);
    present.forEach(({ field }) => this.u32('value' in field ? field.value : 0));
    present.forEach(({ field }, place) => 'value' in field || this.point(start + 4 + 4 * place, field));
    return start;
  }
}

/** Colours from 0 to 1: the model's own scale. */
function pictureNotes() {
  const normalization = { table: [{ floats: [0] }, { floats: [255] }] };
  const tensor = { table: [null, null, null, null, { vector: [{ table: [{ value: 1 }, normalization] }] }] };
  const graph = { table: [null, null, { vector: [tensor] }] };
  return new Writer('M001', { table: [null, null, null, { vector: [graph] }] }).finish();
}

function withPictureNotes(model) {
  const view = new DataView(model);
  const follow = (at) => at + view.getUint32(at, true);
  const root = follow(0);
  const places = root - view.getInt32(root, true);
  const fieldAt = (index) => root + view.getUint16(places + 4 + 2 * index, true);
  const buffers = follow(fieldAt(BUFFERS));
  const count = view.getUint32(buffers, true);
  const oldBuffers = Array.from({ length: count }, (_, index) => ({ old: follow(buffers + 4 + 4 * index) }));
  return new Writer('TFL3', {
    table: [
      { value: view.getUint32(fieldAt(0), true) },
      { old: follow(fieldAt(1)) },
      { old: follow(fieldAt(2)) },
      null,
      { vector: [...oldBuffers, { table: [{ bytes: pictureNotes() }] }] },
      null,
      { vector: [{ table: [{ text: METADATA_NAME }, { value: count }] }] },
    ],
  }).finish(new Uint8Array(model));
}

for (const [source, name] of [
  ['selfie_segmentation', 'person'],
  ['selfie_segmentation_landscape', 'person-landscape'],
]) {
  const model = new Uint8Array(readFileSync(`node_modules/@mediapipe/selfie_segmentation/${source}.tflite`));
  writeFileSync(`page/media/sharing/background/${name}.tflite`, withPictureNotes(model.buffer));
}
