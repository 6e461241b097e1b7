import buffer from './buffer.js';
import crypto from './crypto.js';
import electron from './electron.js';
import events from './events.js';
import promises from './fs-promises.js';
import fs from './fs.js';
import http from './http.js';
import os from './os.js';
import path from './path.js';
import process from './process.js';
import url from './url.js';
import util from './util.js';

const modules = {
  fs,
  'fs/promises': promises,
  path,
  http,
  crypto,
  url,
  os,
  util,
  buffer,
  events,
  process,
  electron,
};

export const builtinModules = Object.keys(modules);

export function createRequire() {
  const require = (name) => {
    const bare = String(name).replace(/^node:/, '');
    if (Object.hasOwn(modules, bare)) return modules[bare];
    throw Object.assign(new Error(`Modul "${name}" ist in Orvane Yorn-Plugins nicht verfügbar`), {
      code: 'MODULE_NOT_FOUND',
      missingModule: String(name),
    });
  };
  require.resolve = (name) => name;
  require.cache = {};
  return require;
}

export default { createRequire, builtinModules };
