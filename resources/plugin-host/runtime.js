// The ground of a plugin's page: the way to the program, and what Node has as globals. Runs before any plugin's code.
'use strict';
(() => {
  for (const name of ['yornShell', 'orvane', 'webkit', 'ipc']) {
    try {
      delete window[name];
      if (name in window) Object.defineProperty(window, name, { value: undefined, configurable: false });
    } catch {
      // The web view keeps "webkit", which has no handler here.
    }
  }

  // Requests to the program

  // The program reads the bodies of this script's requests only. A body that isn't a text would end the program, so the
  // key stays in here, and nothing that a plugin can replace gets to see it.
  // A path would be completed with the base address, which a plugin can set: its own server would get the key.
  const base = new URL('.', location.href).href;
  const { apply } = Reflect;
  const { stringify, parse } = JSON;
  const { open, send, setRequestHeader, getResponseHeader } = XMLHttpRequest.prototype;
  const getter = (prototype, name) => Object.getOwnPropertyDescriptor(prototype, name).get;
  const status = getter(XMLHttpRequest.prototype, 'status');
  const responseText = getter(XMLHttpRequest.prototype, 'responseText');
  const response = getter(XMLHttpRequest.prototype, 'response');
  const { set: setResponseType } = Object.getOwnPropertyDescriptor(XMLHttpRequest.prototype, 'responseType');
  const listen = EventTarget.prototype.addEventListener;
  const { slice, charCodeAt } = String.prototype;
  const Request = XMLHttpRequest;
  const Pledge = Promise;
  const LONGEST_PIECE = 1 << 20;

  function post(route, text, isAsync, done, wantsBytes) {
    const it = new Request();
    apply(open, it, ['POST', base + route, isAsync]);
    if (wantsBytes) apply(setResponseType, it, ['arraybuffer']);
    apply(setRequestHeader, it, ['Content-Type', 'application/json']);
    if (key) apply(setRequestHeader, it, ['X-Body-Key', key]);
    if (done) apply(listen, it, ['loadend', () => done(it)]);
    apply(send, it, [`${text}`]);
    return it;
  }

  const own = new Request();
  apply(open, own, ['GET', `${base}key`, false]);
  apply(send, own, []);
  const key = apply(status, own, []) === 200 ? apply(responseText, own, []) : '';

  // Long texts go in pieces: the program's windows stand still while one is read.
  let pieces = 0;
  function split(text) {
    const parts = [];
    let count = 0;
    for (let at = 0; at < text.length;) {
      let end = at + LONGEST_PIECE;
      const last = apply(charCodeAt, text, [end - 1]);
      if (last >= 0xd800 && last < 0xdc00) end++; // else half a character
      parts[count++] = apply(slice, text, [at, end]);
      at = end;
    }
    return parts;
  }

  // Bytes go ahead of the call whose `data` they are: as a part of its text they would be copied time and again.
  const MOST_BYTES_INSIDE = 1 << 16;
  const BYTES_IN_PIECE = (LONGEST_PIECE / 4) * 3;
  const goAhead = (bytes) => bytes?.length > MOST_BYTES_INSIDE;

  function written(op, args = null, bytes = undefined) {
    const isInside = bytes && !goAhead(bytes);
    return `${stringify({ op: `${op}`, args: isInside ? { ...args, data: bytesToBase64(bytes) } : args })}`;
  }

  /** Routes and texts, one after the other; the last one is the call itself. */
  function* requestsFor(call, bytes) {
    const isLong = goAhead(bytes);
    const parts = split(call);
    const name = isLong || parts.length > 1 ? `${++pieces}` : '';
    for (let at = 0; isLong && at < bytes.length; at += BYTES_IN_PIECE) {
      yield [`data/${name}/${bytes.length}`, bytesToBase64(bytes.subarray(at, at + BYTES_IN_PIECE))];
    }
    for (let at = 0; at < parts.length - 1; at++) yield [`piece/${name}`, parts[at]];
    yield [name ? `rpc/${name}` : 'rpc', parts[parts.length - 1]];
  }

  /** What was to come as bytes does, unless it has failed. */
  function replyOf(it, wantsBytes) {
    const bytes = wantsBytes && apply(response, it, []);
    if (bytes && apply(getResponseHeader, it, ['Content-Type']) === 'application/octet-stream') return { value: bytes };
    try {
      return parse(wantsBytes ? decoder.decode(bytes) : apply(responseText, it, []));
    } catch {
      throw new Error(`Plugin-Bridge: ungültige Antwort (${apply(status, it, [])})`);
    }
  }

  function valueIn(reply) {
    if (reply.ok !== false) return reply.value;
    const error = new Error(reply.error || 'Plugin-Bridge-Fehler');
    if (reply.code) error.code = reply.code;
    throw error;
  }

  function rpcSync(op, args, bytes) {
    let answer;
    for (const [route, text] of requestsFor(written(op, args, bytes), bytes)) {
      answer = valueIn(replyOf(post(route, text, false)));
    }
    return answer;
  }

  const sent = (route, text, wantsBytes = false) =>
    new Pledge((resolve, reject) => {
      const done = (it) => {
        try {
          resolve(replyOf(it, wantsBytes));
        } catch (error) {
          reject(error);
        }
      };
      post(route, text, true, done, wantsBytes);
    });

  /** The last reply, or the first that refuses. */
  async function sentInPieces(call, bytes) {
    let reply = {};
    for (const [route, text] of requestsFor(call, bytes)) {
      const before = await reply; // while it was on its way, the next one has been written
      if (before.ok === false) return before;
      reply = sent(route, text);
    }
    return reply;
  }

  // Plugins look at 25,000 files at once, and move sixty people twenty times a second. So of each sort of call only some
  // are under way; the others wait here, and then go together. They take effect in the order in which they were made.

  const MOST_TOGETHER = 200;

  class Lane {
    #most; // at a time, one by one
    #left;
    #waiting = [];
    #newest = new Map(); // the waiting call about each subject

    constructor(most) {
      this.#most = this.#left = most;
    }

    /**
     * `text` is the call, or `send` sends one that is long. Of the waiting calls with the same `subject` only the newest
     * counts, and answers them all.
     */
    call({ text, send, subject }) {
      return new Pledge((resolve, reject) => {
        const call = { text, send, subject, callers: [{ resolve, reject }] };
        const earlier = subject && this.#newest.get(subject);
        if (earlier) {
          earlier.text = text;
          earlier.callers.push(...call.callers);
        } else if (text && this.#waiting.length === 0 && this.#left > 0) {
          this.#send([call], 1);
        } else {
          if (subject) this.#newest.set(subject, call);
          else this.#newest.clear(); // what is said from now on comes after this
          this.#waiting.push(call);
          this.#goOn();
        }
      });
    }

    #goOn() {
      if (this.#waiting.length === 0 || this.#left < this.#most) return;
      let length = 0;
      const end = this.#waiting.findIndex(({ text, send }) => send || (length += text.length) > LONGEST_PIECE);
      const calls = this.#waiting.splice(0, Math.min(end < 0 ? MOST_TOGETHER : Math.max(end, 1), MOST_TOGETHER));
      for (const { subject } of calls) this.#newest.delete(subject);
      this.#send(calls, this.#most);
    }

    async #send(calls, room) {
      this.#left -= room;
      const [{ text, send }] = calls;
      let replies;
      try {
        if (calls.length > 1) replies = await sent('rpc', `[${calls.map((call) => call.text).join()}]`);
        else replies = [await (send ? send() : sent('rpc', text))];
        if (!Array.isArray(replies)) valueIn(replies);
        this.#waiting.unshift(...calls.splice(replies.length)); // together the answers would have been too long
      } catch (error) {
        replies = calls.map(() => ({ ok: false, error: error.message, code: error.code }));
      }
      this.#left += room;
      this.#goOn();
      calls.forEach(({ callers }, at) => {
        for (const { resolve, reject } of callers) {
          try {
            resolve(valueIn(replies[at]));
          } catch (error) {
            reject(error);
          }
        }
      });
    }
  }

  const lanes = new Map(
    Object.entries({ fs: 8, storage: 8, log: 8, voice: 1 }).map(([of, most]) => [of, new Lane(most)]),
  );

  /** The others may wait for somebody's answer, and would hold up what comes after them. */
  function laneOf(op) {
    const [family, name] = `${op}`.split('.');
    return family !== 'voice' || /Client|Listener|Spatial/.test(name) ? lanes.get(family) : undefined;
  }

  const subjectOf = (op, args) =>
    /^voice.set(Client|ListenerPose)/.test(op) ? `${op} ${args.clientId} ${args.connectionId}` : undefined;

  /** For an ArrayBuffer: no text has to be written, passed on and read for it. */
  async function rpcForBytes(op, args) {
    const call = written(op, { ...args, asBytes: true });
    return laneOf(op).call({ send: () => sent('rpc', call, true) });
  }

  async function rpc(op, args, bytes) {
    const call = written(op, args, bytes);
    const lane = laneOf(op);
    if (!lane) return valueIn(await sentInPieces(call, bytes));
    const isLong = goAhead(bytes) || call.length > LONGEST_PIECE;
    return lane.call(isLong ? { send: () => sentInPieces(call, bytes) } : { text: call, subject: subjectOf(op, args) });
  }

  // Bytes

  const bytesToBase64 = (bytes) => new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength).toBase64();

  /** Of the standard alphabet or the one for addresses; what is in neither doesn't count. */
  function base64ToBytes(text) {
    try {
      return Uint8Array.fromBase64(text);
    } catch {
      // It has more in it than digits of the standard alphabet, or isn't a text.
    }
    const digits = String(text ?? '')
      .replace(/[^A-Za-z0-9+/_-]/g, '')
      .replace(/-/g, '+')
      .replace(/_/g, '/');
    return Uint8Array.fromBase64(digits);
  }

  const encoder = new TextEncoder();
  const decoder = new TextDecoder();
  const ENCODINGS = ['utf8', 'utf-8', 'base64', 'base64url', 'hex', 'latin1', 'binary', 'ascii'];

  function encode(text, encoding) {
    switch (String(encoding ?? 'utf8').toLowerCase()) {
      case 'base64':
      case 'base64url':
        return base64ToBytes(text);
      case 'hex':
        return Uint8Array.from({ length: text.length >> 1 }, (_, at) => parseInt(text.substr(at * 2, 2), 16));
      case 'latin1':
      case 'binary':
      case 'ascii':
        return Uint8Array.from(text, (character) => character.charCodeAt(0) & 0xff);
      default:
        return encoder.encode(text);
    }
  }

  function decode(bytes, encoding) {
    switch (String(encoding ?? 'utf8').toLowerCase()) {
      case 'base64':
        return bytesToBase64(bytes);
      case 'base64url':
        return bytesToBase64(bytes).replace(/\+/g, '-').replace(/\//g, '_').replace(/=+$/, '');
      case 'hex':
        return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
      case 'latin1':
      case 'binary':
      case 'ascii':
        return Array.from(bytes, (byte) => String.fromCharCode(byte)).join('');
      default:
        return decoder.decode(bytes);
    }
  }

  class Buffer extends Uint8Array {
    static from(value, encodingOrOffset, length) {
      if (typeof value === 'string') {
        const { buffer, byteOffset, length: size } = encode(value, encodingOrOffset);
        return new Buffer(buffer, byteOffset, size);
      }
      if (value instanceof ArrayBuffer) return Buffer.#copy(new Uint8Array(value, encodingOrOffset ?? 0, length));
      if (ArrayBuffer.isView(value)) {
        return Buffer.#copy(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
      }
      if (Array.isArray(value)) return Buffer.#copy(value);
      if (value?.type === 'Buffer' && Array.isArray(value.data)) return Buffer.#copy(value.data);
      throw new TypeError('Buffer.from: unsupported value');
    }
    static #copy(bytes) {
      const copy = new Buffer(bytes.length);
      copy.set(bytes);
      return copy;
    }
    static alloc(size, fill) {
      return new Buffer(size).fill(typeof fill === 'string' ? fill.charCodeAt(0) || 0 : (fill ?? 0));
    }
    static allocUnsafe(size) {
      return new Buffer(size);
    }
    static isBuffer(value) {
      return value instanceof Buffer;
    }
    static isEncoding(name) {
      return ENCODINGS.includes(String(name).toLowerCase());
    }
    static byteLength(value, encoding) {
      return typeof value === 'string' ? encode(value, encoding).length : value.byteLength;
    }
    static concat(list, total = list.reduce((sum, { length }) => sum + length, 0)) {
      const whole = new Buffer(total);
      let at = 0;
      for (const item of list) {
        if (at >= total) break;
        whole.set(item.subarray(0, total - at), at);
        at += item.length;
      }
      return whole;
    }
    toString(encoding, start = 0, end = this.length) {
      return decode(new Uint8Array(this.buffer, this.byteOffset, this.length).subarray(start, end), encoding);
    }
    toJSON() {
      return { type: 'Buffer', data: Array.from(this) };
    }
    equals(other) {
      return this.length === other.length && this.every((byte, at) => byte === other[at]);
    }
    write(text, offset = 0) {
      const bytes = encoder.encode(text).subarray(0, Math.max(0, this.length - offset));
      this.set(bytes, offset);
      return bytes.length;
    }
    slice(start, end) {
      return Buffer.#copy(this.subarray(start, end));
    }
    #view() {
      return new DataView(this.buffer, this.byteOffset, this.length);
    }
    readUInt8(at = 0) {
      return this.#view().getUint8(at);
    }
    readUInt16LE(at = 0) {
      return this.#view().getUint16(at, true);
    }
    readUInt32LE(at = 0) {
      return this.#view().getUint32(at, true);
    }
    readInt16LE(at = 0) {
      return this.#view().getInt16(at, true);
    }
    readUInt16BE(at = 0) {
      return this.#view().getUint16(at);
    }
    readUInt32BE(at = 0) {
      return this.#view().getUint32(at);
    }
  }

  // Events

  class EventEmitter {
    #lists = new Map();

    #list(name) {
      if (!this.#lists.has(name)) this.#lists.set(name, []);
      return this.#lists.get(name);
    }
    on(name, listener) {
      this.#list(name).push({ listener, once: false });
      return this;
    }
    addListener(name, listener) {
      return this.on(name, listener);
    }
    prependListener(name, listener) {
      this.#list(name).unshift({ listener, once: false });
      return this;
    }
    once(name, listener) {
      this.#list(name).push({ listener, once: true });
      return this;
    }
    off(name, listener) {
      const list = this.#list(name);
      const at = list.findIndex((entry) => entry.listener === listener);
      if (at >= 0) list.splice(at, 1);
      return this;
    }
    removeListener(name, listener) {
      return this.off(name, listener);
    }
    removeAllListeners(name) {
      if (name === undefined) this.#lists.clear();
      else this.#list(name).length = 0;
      return this;
    }
    emit(name, ...args) {
      const entries = [...this.#list(name)];
      if (name === 'error' && entries.length === 0) {
        throw args[0] instanceof Error ? args[0] : new Error(String(args[0]));
      }
      for (const entry of entries) {
        if (entry.once) {
          const list = this.#list(name);
          if (list.includes(entry)) list.splice(list.indexOf(entry), 1);
        }
        try {
          entry.listener.apply(this, args);
        } catch (error) {
          console.error(error);
        }
      }
      return entries.length > 0;
    }
    listenerCount(name) {
      return this.#list(name).length;
    }
    listeners(name) {
      return this.#list(name).map(({ listener }) => listener);
    }
    eventNames() {
      return [...this.#lists.keys()];
    }
    setMaxListeners() {
      return this;
    }
    getMaxListeners() {
      return 0;
    }
  }
  EventEmitter.EventEmitter = EventEmitter;
  EventEmitter.defaultMaxListeners = 10;

  // Globals

  const info = rpcSync('host.info', {});

  const hrtime = (earlier) => {
    const now = performance.now();
    const time = [Math.floor(now / 1000), Math.floor((now % 1000) * 1e6)];
    return earlier ? [time[0] - earlier[0], time[1] - earlier[1]] : time;
  };
  hrtime.bigint = () => BigInt(Math.floor(performance.now() * 1e6));

  const process = Object.assign(new EventEmitter(), {
    platform: info.platform,
    arch: info.arch,
    env: {},
    argv: ['orvane-yorn', info.id],
    version: 'v18.0.0',
    versions: { node: '18.0.0', orvane: info.appVersion },
    pid: 0,
    resourcesPath: '',
    cwd: () => info.pluginPath,
    nextTick: (job, ...args) => queueMicrotask(() => job(...args)),
    hrtime,
    uptime: () => performance.now() / 1000,
    memoryUsage: () => ({ rss: 0, heapTotal: 0, heapUsed: 0, external: 0 }),
    exit: () => console.warn(`[plugin:${info.id}] process.exit() ignoriert`),
  });

  Object.assign(window, { global: window, Buffer, process });
  window.setImmediate ??= (job, ...args) => setTimeout(job, 0, ...args);
  window.clearImmediate ??= (timer) => clearTimeout(timer);
  window.__oyn = {
    info,
    rpc,
    rpcForBytes,
    rpcSync,
    Buffer,
    EventEmitter,
    bytesToBase64,
    base64ToBytes,
    servers: new Map(),
    httpDispatch: null,
    windowEvent: null,
    shortcutFire: null,
  };
})();
