// Servers on this machine. The program listens, and hands each request to this page.
const { Buffer, EventEmitter, rpc, servers } = window.__oyn;
const LONGEST_ANSWER_MS = 55_000;

export const STATUS_CODES = {
  200: 'OK',
  201: 'Created',
  204: 'No Content',
  301: 'Moved Permanently',
  302: 'Found',
  304: 'Not Modified',
  400: 'Bad Request',
  401: 'Unauthorized',
  403: 'Forbidden',
  404: 'Not Found',
  405: 'Method Not Allowed',
  409: 'Conflict',
  413: 'Payload Too Large',
  500: 'Internal Server Error',
  502: 'Bad Gateway',
  503: 'Service Unavailable',
};
export const METHODS = ['DELETE', 'GET', 'HEAD', 'OPTIONS', 'PATCH', 'POST', 'PUT'];

export class IncomingMessage extends EventEmitter {
  httpVersion = '1.1';
  httpVersionMajor = 1;
  httpVersionMinor = 1;
  complete = true;
  socket = { remoteAddress: '127.0.0.1', remotePort: 0, encrypted: false };
  connection = this.socket;
  #body;
  #encoding;
  #flowing = false;

  constructor({ method, url, headers, body }) {
    super();
    Object.assign(this, { method, url, headers, rawHeaders: Object.entries(headers).flat() });
    this.#body = body;
  }

  #text() {
    return this.#encoding ? this.#body.toString(this.#encoding) : this.#body;
  }

  on(name, listener) {
    super.on(name, listener);
    if (name === 'data' || name === 'end') this.resume();
    return this;
  }

  once(name, listener) {
    super.once(name, listener);
    if (name === 'data' || name === 'end') this.resume();
    return this;
  }

  resume() {
    if (this.#flowing) return this;
    this.#flowing = true;
    setTimeout(() => {
      if (this.#body.length > 0) this.emit('data', this.#text());
      this.emit('end');
      this.emit('close');
    });
    return this;
  }

  pause() {
    return this;
  }

  setEncoding(encoding) {
    this.#encoding = encoding;
    return this;
  }

  pipe(destination) {
    this.#flowing = true;
    destination.end(this.#body);
    return destination;
  }

  async *[Symbol.asyncIterator]() {
    this.#flowing = true;
    if (this.#body.length > 0) yield this.#text();
  }
}

export class ServerResponse extends EventEmitter {
  statusCode = 200;
  statusMessage = '';
  headersSent = false;
  finished = false;
  writableEnded = false;
  #headers = {};
  #chunks = [];
  #deliver;

  constructor(deliver) {
    super();
    this.#deliver = deliver;
  }

  setHeader(name, value) {
    this.#headers[String(name).toLowerCase()] = value;
    return this;
  }
  getHeader(name) {
    return this.#headers[String(name).toLowerCase()];
  }
  getHeaders() {
    return { ...this.#headers };
  }
  hasHeader(name) {
    return String(name).toLowerCase() in this.#headers;
  }
  removeHeader(name) {
    delete this.#headers[String(name).toLowerCase()];
  }

  writeHead(status, ...rest) {
    this.statusCode = status;
    if (typeof rest[0] === 'string') this.statusMessage = rest.shift();
    const headers = rest[0] ?? {};
    const pairs = Array.isArray(headers) ? headers : Object.entries(headers);
    for (const [name, value] of pairs) this.setHeader(name, value);
    this.headersSent = true;
    return this;
  }

  #add(chunk, encoding) {
    if (chunk === undefined || chunk === null || typeof chunk === 'function') return;
    const isBytes = chunk instanceof ArrayBuffer || ArrayBuffer.isView(chunk);
    this.#chunks.push(isBytes ? Buffer.from(chunk) : Buffer.from(String(chunk), encoding));
  }

  write(chunk, ...rest) {
    this.headersSent = true;
    this.#add(chunk, typeof rest[0] === 'string' ? rest[0] : undefined);
    const callback = rest.find((value) => typeof value === 'function');
    if (callback) queueMicrotask(() => callback());
    return true;
  }

  end(chunk, ...rest) {
    if (this.finished) return this;
    this.#add(chunk, typeof rest[0] === 'string' ? rest[0] : undefined);
    this.finished = this.writableEnded = this.headersSent = true;
    const body = this.#chunks.length === 1 ? this.#chunks[0] : Buffer.concat(this.#chunks);
    this.#deliver({ status: this.statusCode, headers: this.getHeaders(), body });
    const callback = [chunk, ...rest].find((value) => typeof value === 'function');
    setTimeout(() => {
      this.emit('finish');
      callback?.();
      this.emit('close');
    });
    return this;
  }

  destroy(error) {
    if (error && !this.headersSent) this.statusCode = 500;
    return this.end();
  }
  flushHeaders() {
    this.headersSent = true;
  }
  setTimeout() {
    return this;
  }
}

export class Server extends EventEmitter {
  listening = false;
  #port = 0;

  constructor(options, handler = options) {
    super();
    if (typeof handler === 'function') this.on('request', handler);
  }

  listen(...args) {
    let wanted;
    for (const value of args) {
      if (typeof value === 'function') this.once('listening', value);
      else if (typeof value === 'object' && value !== null && 'port' in value) wanted = value.port;
      else if (/^\d+$/.test(String(value))) wanted ??= value; // a second number is the backlog
    }
    const port = Number(wanted) || 0;
    rpc('http.listen', { port }).then(
      (answer) => {
        this.#port = answer.port;
        this.listening = true;
        servers.set(this.#port, this);
        this.emit('listening');
      },
      (error) => {
        if (this.listenerCount('error') > 0) this.emit('error', error);
        else console.error(`[plugin-host] http listen ${port} failed`, error);
      },
    );
    return this;
  }

  address() {
    return this.listening ? { address: '127.0.0.1', family: 'IPv4', port: this.#port } : null;
  }

  close(callback) {
    const port = this.#port;
    if (servers.get(port) === this) servers.delete(port);
    this.listening = false;
    const closed = () => {
      this.emit('close');
      callback?.();
    };
    rpc('http.close', { port }).then(closed, closed);
    return this;
  }

  closeAllConnections() {}
  closeIdleConnections() {}
  setTimeout() {
    return this;
  }
  ref() {
    return this;
  }
  unref() {
    return this;
  }
}

export const createServer = (options, handler) => new Server(options, handler);

const absent = () => {
  throw new Error('http.request ist in Orvane Yorn-Plugins nicht verfügbar — bitte fetch() verwenden');
};
export { absent as request, absent as get };

async function bodyOf({ body, bodyNumber }) {
  if (typeof bodyNumber !== 'number') return Buffer.from(body, 'base64');
  const response = await fetch(`./body/${bodyNumber}`);
  if (!response.ok) throw new Error('The client has stopped waiting'); // what came instead isn't its body
  return Buffer.from(await response.arrayBuffer());
}

window.__oyn.httpDispatch = async (request) => {
  const server = servers.get(request.port);
  if (!server) return { status: 503 };
  const message = new IncomingMessage({ ...request, body: await bodyOf(request) });
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve({ status: 504 }), LONGEST_ANSWER_MS);
    const response = new ServerResponse((reply) => {
      clearTimeout(timer);
      resolve(reply);
    });
    // The emitter would keep a handler's exception to itself.
    for (const handler of server.listeners('request')) {
      try {
        handler.call(server, message, response);
      } catch (error) {
        console.error(error);
        response.statusCode = 500;
        response.end(String(error?.message ?? error));
      }
    }
  });
};

export default {
  STATUS_CODES,
  METHODS,
  IncomingMessage,
  ServerResponse,
  Server,
  createServer,
  request: absent,
  get: absent,
};
