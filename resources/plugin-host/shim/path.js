const { info } = window.__oyn;

function flavour(isWindows) {
  const sep = isWindows ? '\\' : '/';
  const separators = isWindows ? /[\\/]+/ : /\/+/;
  const isSeparator = (character) => character === '/' || (isWindows && character === '\\');
  const same = (a, b) => (isWindows ? a.toLowerCase() === b.toLowerCase() : a === b);

  function split(path) {
    const text = String(path);
    const share = isWindows && /^[\\/]{2}([^\\/]+)[\\/]+([^\\/]+)[\\/]*/.exec(text);
    if (share) return { root: `\\\\${share[1]}\\${share[2]}\\`, rest: text.slice(share[0].length), absolute: true };
    const drive = isWindows && /^([a-zA-Z]):([\\/]*)/.exec(text);
    if (drive) {
      const absolute = drive[2] !== '';
      return { root: `${drive[1].toUpperCase()}:${absolute ? sep : ''}`, rest: text.slice(drive[0].length), absolute };
    }
    const rest = text.replace(isWindows ? /^[\\/]+/ : /^\/+/, '');
    return rest === text ? { root: '', rest, absolute: false } : { root: sep, rest, absolute: true };
  }

  function partsOf({ rest, absolute }) {
    const parts = [];
    for (const part of rest.split(separators)) {
      if (part === '' || part === '.') continue;
      if (part !== '..') parts.push(part);
      else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop();
      else if (!absolute) parts.push(part);
    }
    return parts;
  }

  function withoutEnd(text) {
    let end = text.length;
    while (end > 0 && isSeparator(text[end - 1])) end--;
    return text.slice(0, end);
  }

  function normalize(path) {
    const place = split(path);
    const parts = partsOf(place);
    const tail = parts.length > 0 && isSeparator(String(path).at(-1)) ? sep : '';
    return place.root + parts.join(sep) + tail || '.';
  }

  const isAbsolute = (path) => split(path).absolute;

  function join(...paths) {
    const joined = paths.filter((path) => path !== '').join(sep);
    return joined ? normalize(joined) : '.';
  }

  function resolve(...paths) {
    let whole = '';
    for (const path of [info.pluginPath, ...paths].reverse()) {
      if (path) whole = whole ? `${path}${sep}${whole}` : path;
      if (path && isAbsolute(path)) break;
    }
    const clean = normalize(whole);
    const isRoot = clean === sep || /^[A-Z]:\\$/.test(clean);
    return !isRoot && isSeparator(clean.at(-1)) ? clean.slice(0, -1) : clean;
  }

  function lastSeparator(text) {
    let at = text.length - 1;
    while (at >= 0 && !isSeparator(text[at])) at--;
    return at;
  }

  function dirname(path) {
    const { root, rest } = split(path);
    const text = withoutEnd(rest);
    const at = lastSeparator(text);
    return at < 0 ? root || '.' : root + withoutEnd(text.slice(0, at));
  }

  function basename(path, extension) {
    const text = withoutEnd(split(path).rest);
    const name = text.slice(lastSeparator(text) + 1);
    return extension && name !== extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
  }

  function extname(path) {
    const name = basename(path);
    const at = name.lastIndexOf('.');
    return at > 0 ? name.slice(at) : '';
  }

  function relative(from, to) {
    const [start, end] = [resolve(from), resolve(to)];
    if (same(start, end)) return '';
    const [here, there] = [split(start), split(end)];
    if (!same(here.root, there.root)) return end;
    const [up, down] = [partsOf(here), partsOf(there)];
    let common = 0;
    while (common < Math.min(up.length, down.length) && same(up[common], down[common])) common++;
    return [...up.slice(common).map(() => '..'), ...down.slice(common)].join(sep);
  }

  function parse(path) {
    const [base, ext] = [basename(path), extname(path)];
    return { root: split(path).root, dir: dirname(path), base, ext, name: ext ? base.slice(0, -ext.length) : base };
  }

  function format({ root = '', dir, base, name = '', ext = '' }) {
    const folder = dir || root;
    const file = base || name + ext;
    if (!folder) return file;
    return folder === root ? folder + file : folder + sep + file;
  }

  return {
    sep,
    delimiter: isWindows ? ';' : ':',
    normalize,
    isAbsolute,
    join,
    resolve,
    dirname,
    basename,
    extname,
    relative,
    parse,
    format,
    toNamespacedPath: (path) => path,
  };
}

export const win32 = flavour(true);
export const posix = flavour(false);
for (const each of [win32, posix]) Object.assign(each, { win32, posix });

const path = info.platform === 'win32' ? win32 : posix;
export default path;
export const {
  sep,
  delimiter,
  normalize,
  isAbsolute,
  join,
  resolve,
  dirname,
  basename,
  extname,
  relative,
  parse,
  format,
  toNamespacedPath,
} = path;
