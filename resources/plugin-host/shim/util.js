export const promisify =
  (call) =>
  (...args) =>
    new Promise((resolve, reject) => {
      call(...args, (error, value) => (error ? reject(error) : resolve(value)));
    });

export function inherits(constructor, parent) {
  Object.setPrototypeOf(constructor.prototype, parent.prototype);
  Object.setPrototypeOf(constructor, parent);
}

export function inspect(value) {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const placeholders = {
  s: String,
  d: (value) => String(parseInt(value, 10)),
  i: (value) => String(parseInt(value, 10)),
  f: (value) => String(parseFloat(value)),
  j: inspect,
  o: inspect,
  O: inspect,
};

export function format(first, ...rest) {
  if (typeof first !== 'string') return [first, ...rest].map(inspect).join(' ');
  let used = 0;
  const text = first.replace(/%([sdifjoO%])/g, (placeholder, kind) => {
    if (kind === '%') return '%';
    return used < rest.length ? placeholders[kind](rest[used++]) : placeholder;
  });
  return [text, ...rest.slice(used).map(inspect)].join(' ');
}

export const deprecate = (call) => call;
export const types = {
  isPromise: (value) => value instanceof Promise,
  isDate: (value) => value instanceof Date,
  isRegExp: (value) => value instanceof RegExp,
  isUint8Array: (value) => value instanceof Uint8Array,
};
export const { TextEncoder, TextDecoder } = window;
export default { promisify, inherits, inspect, format, deprecate, types, TextEncoder, TextDecoder };
