const { URL, URLSearchParams } = window;
const { info } = window.__oyn;
const isWindows = info.platform === 'win32';
// The plugin's own modules stand for its files.
const base = new URL('./plugin/', location.href).href;

export function fileURLToPath(url) {
  const href = String(url?.href ?? url);
  if (href.startsWith(base)) {
    const name = decodeURIComponent(href.slice(base.length).split(/[?#]/)[0]);
    const folder = info.pluginPath.replace(/[\\/]+$/, '');
    return isWindows ? `${folder}\\${name.replaceAll('/', '\\')}` : `${folder}/${name}`;
  }
  if (!/^file:/i.test(href)) {
    throw Object.assign(new TypeError('The URL must be of scheme file'), { code: 'ERR_INVALID_URL_SCHEME' });
  }
  const path = decodeURIComponent(new URL(href).pathname);
  return isWindows ? path.replace(/^\/(?=[a-zA-Z]:)/, '').replaceAll('/', '\\') : path;
}

export function pathToFileURL(path) {
  const slashed = String(path).replaceAll('\\', '/');
  return new URL(
    `file://${slashed.startsWith('/') ? '' : '/'}${encodeURI(slashed).replace(/[?#]/g, encodeURIComponent)}`,
  );
}

export function parse(text) {
  const { protocol, host, hostname, port, pathname, search, hash } = new URL(text, 'http://localhost');
  return {
    protocol,
    host,
    hostname,
    port,
    pathname,
    search,
    query: search.slice(1),
    hash,
    href: text,
    path: pathname + search,
  };
}

export const format = (url) => (typeof url === 'string' ? url : String(url?.href ?? url));
export { URL, URLSearchParams };
export default { fileURLToPath, pathToFileURL, parse, format, URL, URLSearchParams };
