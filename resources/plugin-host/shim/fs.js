import { fileURLToPath } from './url.js';

const { Buffer, EventEmitter, rpc, rpcSync, bytesToBase64, info } = window.__oyn;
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

const at = (path) => ({ path: pathOf(path) });
const between = (from, to) => ({ from: pathOf(from), to: pathOf(to) });
const noEntry = (path) =>
  Object.assign(new Error(`ENOENT: no such file or directory, access '${path}'`), { code: 'ENOENT' });

// What each function asks of the program, and what it makes of the answer. The function comes in three kinds: one
// waits, one gives a promise, one calls back.
const writing = (op) => (path, data, options) => {
  const flag = flagOf(options);
  const request = { ...at(path), data: bytesToBase64(bytesOf(data, encodingOf(options))) };
  if (flag.includes('x')) request.exclusive = true;
  return [flag.startsWith('a') ? 'fs.appendFile' : op, request];
};
const requests = {
  stat: (path) => ['fs.stat', at(path), (entry) => new Stats(entry)],
  readFile: (path, options) => {
    const encoding = encodingOf(options);
    const decoded = (text) => {
      const bytes = Buffer.from(text, 'base64');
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

const nothing = () => undefined;
const waiting = (name) =>
  function (...args) {
    const [op, request, read = nothing] = requests[name](...args);
    return read(rpcSync(op, request));
  };
const promising = (name) =>
  async function (...args) {
    const [op, request, read = nothing] = requests[name](...args);
    return read(await rpc(op, request));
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
  readFile: promising('readFile'),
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

// Streams

class ReadStream extends EventEmitter {
  #path;
  #options;
  #done = false;

  constructor(path, options) {
    super();
    this.#path = path;
    this.#options = options;
    this.#flowSoon();
  }

  on(name, listener) {
    super.on(name, listener);
    if (name === 'data') this.#flowSoon();
    return this;
  }

  #flowSoon() {
    setTimeout(() => {
      if (this.#done || this.listenerCount('data') === 0) return;
      const data = this.#take((error) => this.emit('error', error));
      if (data === undefined) return;
      this.emit('open');
      this.emit('data', data);
      this.#end();
    });
  }

  #take(failed) {
    this.#done = true;
    try {
      return readFileSync(this.#path, encodingOf(this.#options));
    } catch (error) {
      failed(error);
    }
  }

  #end() {
    this.emit('end');
    this.emit('close');
  }

  pipe(destination) {
    const data = this.#take((error) => destination.destroy?.(error));
    if (data !== undefined) {
      destination.end(data);
      this.#end();
    }
    return destination;
  }

  destroy() {
    this.#done = true;
    this.emit('close');
    return this;
  }

  async *[Symbol.asyncIterator]() {
    this.#done = true;
    yield readFileSync(this.#path, encodingOf(this.#options));
  }
}

class WriteStream extends EventEmitter {
  #path;
  #flag;
  #begun = false;
  #over = false;

  constructor(path, options) {
    super();
    this.#path = path;
    this.#flag = typeof options === 'string' ? '' : flagOf(options);
  }

  #put(chunk, encoding) {
    const isChunk = chunk !== undefined && chunk !== null && typeof chunk !== 'function';
    if (!isChunk && this.#begun) return;
    const bytes = isChunk ? bytesOf(chunk, typeof encoding === 'string' ? encoding : undefined) : Buffer.alloc(0);
    writeFileSync(this.#path, bytes, { flag: this.#begun ? 'a' : this.#flag });
    this.#begun = true;
  }

  #attempt(work, args) {
    if (this.#over) return;
    const callback = args.find((value) => typeof value === 'function');
    try {
      work();
      if (callback) queueMicrotask(() => callback());
    } catch (error) {
      this.#over = true;
      this.emit('error', error);
    }
  }

  write(chunk, ...rest) {
    this.#attempt(() => this.#put(chunk, rest[0]), rest);
    return true;
  }

  end(chunk, ...rest) {
    const finish = () => {
      this.#put(chunk, rest[0]);
      this.#over = true;
      this.emit('finish');
      this.emit('close');
    };
    this.#attempt(finish, [chunk, ...rest]);
    return this;
  }

  destroy() {
    this.#over = true;
    this.emit('close');
    return this;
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
