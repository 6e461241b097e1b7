// libopus as the npm package has it. Its functions take and give sound as bytes, each of which fills two on the heap.
import createLibrary from 'opusscript/build/opusscript_native_wasm.js';
import program from 'opusscript/build/opusscript_native_wasm.wasm?url&no-inline';

const RATE = 48_000;
const FRAME = 960;
const LONGEST_FRAME = 5760;
const LONGEST_PACKET = 4000;
const VOICE_APPLICATION = 2048;
/** By the request's number: bitrate, variable bitrate, complexity, correction, expected loss in percent, DTX, voice. */
const SETTINGS = { 4002: 96_000, 4006: 1, 4010: 8, 4012: 1, 4014: 5, 4016: 0, 4024: 3001 };

interface Codec {
  _encoder_ctl(request: number, value: number): number;
  _encode(sound: number, bytes: number, packet: number, samples: number): number;
  _decode(packet: number, length: number, sound: number): number;
}

interface Library {
  ready: Promise<unknown>;
  HEAPU8: Uint8Array;
  HEAPU16: Uint16Array;
  _malloc(bytes: number): number;
  _free(place: number): void;
  OpusScriptHandler: {
    new (rate: number, channels: number, application: number): Codec;
    destroy_handler(codec: Codec): void;
  };
}

export type Opus = ReturnType<typeof codecOf>;

function codecOf(library: Library) {
  const codec = new library.OpusScriptHandler(RATE, 1, VOICE_APPLICATION);
  for (const [request, value] of Object.entries(SETTINGS)) codec._encoder_ctl(Number(request), value);
  const sound = library._malloc(LONGEST_FRAME * 4);
  const packet = library._malloc(LONGEST_PACKET);

  function decoded(length: number): Float32Array<ArrayBuffer> | undefined {
    const count = codec._decode(packet, length, sound);
    if (count <= 0) return undefined;
    const bytes = Uint8Array.from(library.HEAPU16.subarray(sound / 2, sound / 2 + count * 2));
    return Float32Array.from(new Int16Array(bytes.buffer), (sample) => sample / 32_768);
  }

  return {
    encode(samples: Float32Array): Uint8Array {
      const whole = Int16Array.from(samples, (sample) => Math.max(-1, Math.min(sample, 1)) * 32_767);
      library.HEAPU16.set(new Uint8Array(whole.buffer), sound / 2);
      const length = codec._encode(sound, FRAME * 2, packet, FRAME);
      return library.HEAPU8.slice(packet, packet + Math.max(length, 0));
    },
    /** Nothing for a packet that can't be read. */
    decode(data: Uint8Array): Float32Array<ArrayBuffer> | undefined {
      if (data.length > LONGEST_PACKET) return undefined;
      library.HEAPU8.set(data, packet);
      return decoded(data.length);
    },
    /** 20 ms in place of a packet that is missing. */
    conceal: (): Float32Array<ArrayBuffer> => decoded(0)?.slice(0, FRAME) ?? new Float32Array(FRAME),
    free() {
      library.OpusScriptHandler.destroy_handler(codec);
      library._free(sound);
      library._free(packet);
    },
  };
}

export async function loadOpus(): Promise<() => Opus> {
  const wasmBinary = await (await fetch(program)).arrayBuffer();
  const library: Library = createLibrary({ wasmBinary });
  await library.ready;
  return () => codecOf(library);
}
