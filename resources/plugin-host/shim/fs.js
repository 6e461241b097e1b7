import { relative } from './path.js';
import { fileURLToPath } from './url.js';

const { Buffer, EventEmitter, rpc, rpcForBytes, rpcSync, info } = window.__oyn;
const LARGEST = 2 ** 28; // bytes that are written at once; for more, the web view would end the whole page
const SHORT = 2 ** 16; // what is longer comes alone
const separator = info.platform === 'win32' ? '\\' : '/';

export const constants = { F_OK: 0, R_OK: 4, W_OK: 2, X_OK: 1, COPYFILE_EXCL: 1 };

export class Stats {
  constructor({ size, mtimeMs, ctimeMs, birthtimeMs, isFile, isDirectory }) {
    Object.assign(this, { size, mtimeMs, ctimeMs, birthtimeMs, atimeMs: mtimeMs });
    this.mode = isDirectory ? 0o40755 : 0o100644;
    this.mtime = this.atime = new Date(mtimeMs);
    this.ctime = new Date(ctimeMs);
    this.birthtime = new Date(birthtimeMs);
    this.isFile = () => isFile;
    this.isDirectory = () => isDirectory;
  }
}

export class Dirent {
  constructor({ name, isFile, isDirectory }, parentPath) {
    Object.assign(this, { name, parentPath, path: parentPath });
    this.isFile = () => isFile;
    this.isDirectory = () => isDirectory;
  }
}

for (const name of ['isSymbolicLink', 'isFIFO', 'isSocket', 'isBlockDevice', 'isCharacterDevice']) {
  Stats.prototype[name] = Dirent.prototype[name] = () => false;
}

// Arguments

const pathOf = (path) => {
  const text = String(path?.href ?? path);
  return path?.href !== undefined || text.startsWith('file:') ? fileURLToPath(text) : text;
};
const encodingOf = (options) => (typeof options === 'string' ? options : options?.encoding);
const flagOf = (options) => String(options?.flag ?? options?.flags ?? '');
const isRecursive = (options) => options === true || Boolean(options?.recursive);

function bytesOf(data, encoding) {
  const isBytes = data instanceof ArrayBuffer || ArrayBuffer.isView(data);
  return isBytes ? Buffer.from(data) : Buffer.from(String(data), encoding);
}

const nothing = () => undefined;
const at = (path) => ({ path: pathOf(path) });
const between = (from, to) => ({ from: pathOf(from), to: pathOf(to) });
const noEntry = (path) =>
  Object.assign(new Error(`ENOENT: no such file or directory, access '${path}'`), { code: 'ENOENT' });

// What each function asks of the program, and what it makes of the answer. The function comes in three kinds: one
// waits, one gives a promise, one calls back.
const writing = (op) => (path, data, options) => {
  const flag = flagOf(options);
  if ((data?.byteLength ?? data?.length) > LARGEST) {
    throw Object.assign(new Error(`EFBIG: file too large, write '${pathOf(path)}'`), { code: 'EFBIG' });
  }
  const request = at(path);
  if (flag.includes('x')) request.exclusive = true;
  if (flag.startsWith('r')) request.position = options.position ?? 0; // the rest of the file stays
  return [flag.startsWith('a') ? 'fs.appendFile' : op, request, nothing, bytesOf(data, encodingOf(options))];
};
const requests = {
  stat: (path) => ['fs.stat', at(path), (entry) => new Stats(entry)],
  readFile: (path, options) => {
    const encoding = encodingOf(options);
    const decoded = (content) => {
      const bytes = typeof content === 'string' ? Buffer.from(content, 'base64') : new Buffer(content);
      return encoding ? bytes.toString(encoding) : bytes;
    };
    return ['fs.readFile', at(path), decoded];
  },
  writeFile: writing('fs.writeFile'),
  appendFile: writing('fs.appendFile'),
  mkdir: (path, options) => {
    const recursive = isRecursive(options);
    return ['fs.mkdir', { ...at(path), recursive }, () => (recursive ? pathOf(path) : undefined)];
  },
  readdir: (path, options) => {
    const read = (entries) =>
      entries.map((entry) => (options?.withFileTypes ? new Dirent(entry, pathOf(path)) : entry.name));
    return ['fs.readdir', at(path), read];
  },
  copyFile: (from, to, mode) => [
    'fs.copyFile',
    { ...between(from, to), exclusive: (mode & constants.COPYFILE_EXCL) !== 0 },
  ],
  rename: (from, to) => ['fs.rename', between(from, to)],
  unlink: (path) => ['fs.unlink', at(path)],
  rm: (path, options) => [
    'fs.rm',
    { ...at(path), recursive: Boolean(options?.recursive), force: Boolean(options?.force) },
  ],
};

const waiting = (name) =>
  function (...args) {
    const [op, request, read = nothing, bytes] = requests[name](...args);
    return read(rpcSync(op, request, bytes));
  };
const promising = (name) =>
  async function (...args) {
    const [op, request, read = nothing, bytes] = requests[name](...args);
    return read(await rpc(op, request, bytes));
  };
const callingBack =
  (call) =>
  (...args) => {
    const callback = typeof args.at(-1) === 'function' ? args.pop() : nothing;
    call(...args).then(
      (value) => callback(null, value),
      (error) => callback(error),
    );
  };

// Those that wait

export function existsSync(path) {
  try {
    return rpcSync('fs.exists', at(path)) === true;
  } catch {
    return false;
  }
}

const statOrThrow = waiting('stat');
export function statSync(path, options) {
  try {
    return statOrThrow(path);
  } catch (error) {
    if (options?.throwIfNoEntry === false && error.code === 'ENOENT') return undefined;
    throw error;
  }
}
export const lstatSync = statSync;

export function accessSync(path) {
  if (!existsSync(path)) throw noEntry(pathOf(path));
}

export const readFileSync = waiting('readFile');
export const writeFileSync = waiting('writeFile');
export const appendFileSync = waiting('appendFile');
export const mkdirSync = waiting('mkdir');
export const readdirSync = waiting('readdir');
export const copyFileSync = waiting('copyFile');
export const renameSync = waiting('rename');
export const unlinkSync = waiting('unlink');
export const rmSync = waiting('rm');
export const rmdirSync = (path, options) => rmSync(path, { recursive: options?.recursive });
export const realpathSync = Object.assign((path) => pathOf(path), { native: (path) => pathOf(path) });

export function cpSync(from, to, options) {
  if (!statSync(from).isDirectory()) return copyFileSync(from, to);
  if (!options?.recursive) {
    throw Object.assign(new Error('cpSync: directory needs { recursive: true }'), { code: 'ERR_FS_EISDIR' });
  }
  const [first] = relative(pathOf(from), pathOf(to)).split(separator);
  if (first !== '..') {
    const text = `cannot copy ${pathOf(from)} to a subdirectory of self ${pathOf(to)}`;
    throw Object.assign(new Error(text), { code: 'ERR_FS_CP_EINVAL' });
  }
  mkdirSync(to, { recursive: true });
  for (const name of readdirSync(from)) {
    cpSync(pathOf(from) + separator + name, pathOf(to) + separator + name, options);
  }
}

// Those that give a promise

const later =
  (call) =>
  async (...args) =>
    call(...args);

const stat = promising('stat');
export const promises = {
  async readFile(...args) {
    const [op, request, decoded] = requests.readFile(...args);
    return decoded((await rpc(op, { ...request, most: SHORT })) ?? (await rpcForBytes(op, request)));
  },
  writeFile: promising('writeFile'),
  appendFile: promising('appendFile'),
  mkdir: later(mkdirSync),
  readdir: later(readdirSync),
  stat,
  lstat: stat,
  async access(path) {
    if (!(await rpc('fs.exists', at(path)))) throw noEntry(pathOf(path));
  },
  copyFile: promising('copyFile'),
  cp: later(cpSync),
  rename: promising('rename'),
  unlink: promising('unlink'),
  rm: later(rmSync),
  rmdir: later(rmdirSync),
  realpath: later(realpathSync),
};

// Those that call back

export const readFile = callingBack(promises.readFile);
export const writeFile = callingBack(promises.writeFile);
export const appendFile = callingBack(promises.appendFile);
export const mkdir = callingBack(promises.mkdir);
export const readdir = callingBack(promises.readdir);
const statBack = callingBack(promises.stat);
export { statBack as stat, statBack as lstat };
export const access = callingBack(promises.access);
export const copyFile = callingBack(promises.copyFile);
export const rename = callingBack(promises.rename);
export const unlink = callingBack(promises.unlink);
export const rm = callingBack(promises.rm);
export function exists(path, callback) {
  promises.access(path).then(
    () => callback(true),
    () => callback(false),
  );
}

// Streams. As in Node their events come later, so that whoever has just made one can still listen.

class Stream extends EventEmitter {
  destroyed = false;

  constructor(path) {
    super();
    this.path = pathOf(path);
  }

  tell(name, ...args) {
    setTimeout(() => this.emit(name, ...args));
  }

  destroy(error) {
    if (this.destroyed) return this;
    this.destroyed = true;
    if (error) this.tell('error', error);
    this.tell('close');
    return this;
  }

  close(callback) {
    if (callback) this.once('close', callback);
    return this.destroy();
  }
}

class ReadStream extends Stream {
  bytesRead = 0;
  #options;
  #encoding;
  #opening;
  #left; // the events that are still to come, once somebody wants the file's content
  #flowing; // false: paused by its user
  #isIterated = false;
  #target;

  constructor(path, options) {
    super(path);
    this.#options = typeof options === 'string' ? { encoding: options } : (options ?? {});
    this.#encoding = this.#options.encoding;
    this.#opening = rpc('fs.stat', at(path));
    this.#opening.then(
      () => {
        this.emit('open');
        this.emit('ready');
      },
      (error) => this.destroy(error),
    );
  }

  destroy(error) {
    const isUnheard = error && this.listenerCount('error') === 0;
    if (isUnheard) this.#target?.destroy?.(error); // else it would wait for the rest
    return super.destroy(isUnheard && this.#isIterated ? undefined : error); // the loop throws it
  }

  async #read() {
    await this.#opening;
    const { start = 0, end = Infinity } = this.#options;
    const bytes = (await promises.readFile(this.path)).subarray(start, end + 1);
    this.bytesRead = bytes.length;
    return bytes;
  }

  #decoded(bytes) {
    return this.#encoding ? bytes.toString(this.#encoding) : bytes;
  }

  on(name, listener) {
    super.on(name, listener);
    return name === 'data' && !this.isPaused() ? this.resume() : this;
  }

  once(name, listener) {
    super.once(name, listener);
    return name === 'data' && !this.isPaused() ? this.resume() : this;
  }

  resume() {
    this.#flowing = true;
    this.#left ??= this.#read().then((bytes) => [
      ...(bytes.length > 0 ? [() => this.emit('data', this.#decoded(bytes))] : []),
      () => this.emit('end'),
      () => this.destroy(),
    ]);
    this.#left.then(
      (events) => {
        while (this.#flowing && !this.destroyed && events.length > 0) events.shift()();
      },
      (error) => this.destroy(error),
    );
    return this;
  }

  pause() {
    this.#flowing = false;
    return this;
  }

  isPaused() {
    return this.#flowing === false;
  }

  setEncoding(encoding) {
    this.#encoding = encoding;
    return this;
  }

  pipe(destination, options) {
    this.#target = destination;
    if (options?.end !== false) this.on('end', () => destination.end());
    this.on('data', (chunk) => destination.write(chunk));
    return destination;
  }

  async *[Symbol.asyncIterator]() {
    this.#isIterated = true;
    try {
      const bytes = await this.#read();
      if (bytes.length > 0) yield this.#decoded(bytes);
    } finally {
      this.destroy();
    }
  }
}

class WriteStream extends Stream {
  bytesWritten = 0;
  writableEnded = false;
  #flag;
  #encoding;
  #position; // undefined: at the end
  #isOpen = false;

  constructor(path, options) {
    super(path);
    const { flags = 'w', encoding, start } = typeof options === 'string' ? { encoding: options } : (options ?? {});
    this.#flag = flags;
    this.#encoding = encoding;
    if (!flags.startsWith('a')) this.#position = start ?? (flags.startsWith('r') ? 0 : undefined);
    setTimeout(() => this.#attempt(() => this.#open()));
  }

  #open(bytes = Buffer.alloc(0)) {
    if (this.#isOpen) return;
    writeFileSync(this.path, bytes, { flag: this.#flag });
    this.#isOpen = true;
    this.tell('open');
    this.tell('ready');
  }

  #put(chunk, encoding = this.#encoding) {
    const bytes = bytesOf(chunk, encoding);
    if (this.#position !== undefined) {
      this.#open();
      writeFileSync(this.path, bytes, { flag: 'r+', position: this.#position });
      this.#position += bytes.length;
    } else if (this.#isOpen) {
      appendFileSync(this.path, bytes);
    } else {
      this.#open(bytes);
    }
    this.bytesWritten += bytes.length;
  }

  #attempt(work, callback) {
    if (this.destroyed) return;
    try {
      work();
      if (callback) setTimeout(callback);
    } catch (error) {
      if (callback) setTimeout(callback, 0, error);
      this.destroy(error);
    }
  }

  write(chunk, ...rest) {
    const callback = rest.find((value) => typeof value === 'function');
    if (this.writableEnded) {
      const error = Object.assign(new Error('write after end'), { code: 'ERR_STREAM_WRITE_AFTER_END' });
      if (callback) setTimeout(callback, 0, error);
      this.tell('error', error);
      return false;
    }
    this.#attempt(() => this.#put(chunk, typeof rest[0] === 'string' ? rest[0] : undefined), callback);
    return !this.destroyed;
  }

  end(...args) {
    if (this.writableEnded) return this;
    const callback = args.find((value) => typeof value === 'function');
    const [chunk, encoding] = args;
    this.#attempt(() => {
      if (chunk === undefined || chunk === null || chunk === callback) this.#open();
      else this.#put(chunk, typeof encoding === 'string' ? encoding : undefined);
      this.tell('finish');
    }, callback);
    this.writableEnded = true;
    return this.destroy();
  }

  close(callback) {
    if (callback) this.once('close', callback);
    return this.end();
  }
}

export const createReadStream = (path, options) => new ReadStream(path, options);
export const createWriteStream = (path, options) => new WriteStream(path, options);

export function watch() {
  console.warn('[plugin-host] fs.watch wird nicht unterstützt');
  return Object.assign(new EventEmitter(), { close() {} });
}

export default {
  constants,
  Stats,
  Dirent,
  existsSync,
  statSync,
  lstatSync,
  accessSync,
  readFileSync,
  writeFileSync,
  appendFileSync,
  mkdirSync,
  readdirSync,
  copyFileSync,
  renameSync,
  cpSync,
  unlinkSync,
  rmSync,
  rmdirSync,
  realpathSync,
  createReadStream,
  createWriteStream,
  watch,
  promises,
  readFile,
  writeFile,
  appendFile,
  mkdir,
  readdir,
  stat: statBack,
  lstat: statBack,
  access,
  copyFile,
  rename,
  unlink,
  rm,
  exists,
};
