const { Buffer, rpcSync } = window.__oyn;
const { crypto } = window;

export const webcrypto = crypto;
export const { subtle } = crypto;
export const getRandomValues = (bytes) => crypto.getRandomValues(bytes);
export const randomUUID = () => crypto.randomUUID();

export function randomBytes(size, callback) {
  const bytes = Buffer.alloc(size);
  const most = 65536;
  for (let at = 0; at < size; at += most) crypto.getRandomValues(bytes.subarray(at, at + most));
  if (!callback) return bytes;
  queueMicrotask(() => callback(null, bytes));
}

export function randomInt(min, max) {
  const [least, end] = max === undefined ? [0, min] : [min, max];
  return least + (crypto.getRandomValues(new Uint32Array(1))[0] % (end - least));
}

export function createHash(alg) {
  const pieces = [];
  return {
    update(data, encoding) {
      pieces.push(Buffer.from(data, encoding));
      return this;
    },
    digest(encoding) {
      const digest = Buffer.from(rpcSync('host.hash', { alg }, Buffer.concat(pieces)), 'base64');
      return encoding ? digest.toString(encoding) : digest;
    },
  };
}

const absent = (name) => () => {
  throw new Error(`crypto.${name} ist in Orvane Yorn-Plugins nicht verfügbar`);
};
export const createHmac = absent('createHmac');
export const createCipheriv = absent('createCipheriv');
export const createDecipheriv = absent('createDecipheriv');
export const createVerify = absent('createVerify');
export const createSign = absent('createSign');

export default {
  webcrypto,
  subtle,
  getRandomValues,
  randomUUID,
  randomBytes,
  randomInt,
  createHash,
  createHmac,
  createCipheriv,
  createDecipheriv,
  createVerify,
  createSign,
};
