// Loads the plugin when the program asks for it, hands it its context, and passes calls and events on.
import './shim/electron.js';
import './shim/http.js';

const { info, rpc } = window.__oyn;
const permissions = new Set(info.permissions.filter((name) => typeof name === 'string' && name.trim()));
const handlers = { talk: new Set(), mute: new Set(), connection: new Set() };
let plugin;

function requirePermission(name) {
  if (!permissions.has(name)) throw new Error(`Plugin ${info.id} missing permission: ${name}`);
}

/** Asks the program, once the plugin may. */
async function ask(permission, op, args = {}) {
  requirePermission(permission);
  return rpc(op, args);
}

const guarded = async (...request) => (await ask(...request)) ?? undefined;

const base = new URL('.', location.href).href;

/** This engine's stack lists the calls alone, and is empty for what it can't parse. */
function described(error) {
  const place = error.stack || (error.sourceURL ? `${error.sourceURL}:${error.line}` : '');
  return `${error}\n${place}`.trimEnd().replaceAll(base, '');
}

function formatted(value) {
  if (value instanceof Error) return described(value);
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    return String(value);
  }
}

// Nobody sees the console of a hidden page, so it writes into the program's log too.
const logger =
  (level) =>
  (...args) => {
    rpc('log', { level, text: args.map(formatted).join(' ') }).catch(() => {});
  };
const log = { info: logger('info'), warn: logger('warn'), error: logger('error') };
Object.assign(console, log, { log: log.info, debug: log.info });

const subscription = (kind) => (handler) => {
  requirePermission(`events.${kind}`);
  const set = handlers[kind];
  set.add(handler);
  if (set.size === 1) rpc('events.subscribe', { kind }).catch((error) => console.warn(error));
  return () => {
    if (set.delete(handler) && set.size === 0) rpc('events.unsubscribe', { kind }).catch(() => {});
  };
};

const context = Object.freeze({
  id: info.id,
  name: info.name,
  version: info.version,
  pluginPath: info.pluginPath,
  log,
  storage: {
    async get(key) {
      const answer = await rpc('storage.get', { key: String(key) });
      return answer.found === true ? answer.value : undefined;
    },
    async set(key, value) {
      const plain = value === undefined ? null : JSON.parse(JSON.stringify(value));
      await rpc('storage.set', { key: String(key), value: plain });
    },
  },
  requirePermission,
  hasPermission: (name) => permissions.has(name),
  connection: {
    listConnections: () => guarded('connection.read', 'connection.list'),
    getState: (connectionId) => guarded('connection.read', 'connection.state', { connectionId }),
    getServerUid: (connectionId) => ask('connection.read', 'connection.serverUid', { connectionId }),
    moveSelfToChannel: (channelId, password, connectionId) =>
      guarded('connection.move', 'connection.move', {
        channelId: typeof channelId === 'number' ? channelId : String(channelId),
        password,
        connectionId,
      }),
    setOwnNickname: (nickname, connectionId) =>
      guarded('connection.nickname', 'connection.nickname', { nickname: String(nickname), connectionId }),
    findClientByName: (name, connectionId) =>
      ask('connection.read', 'connection.findClient', { name: String(name), connectionId }),
  },
  voice: {
    setClientVolume: (clientId, volume, connectionId) =>
      guarded('voice.volume', 'voice.setClientVolume', { clientId, volume: Number(volume), connectionId }),
    setClientMuted: (clientId, muted, connectionId) =>
      guarded('voice.volume', 'voice.setClientMuted', { clientId, muted: Boolean(muted), connectionId }),
    setSpatialEnabled: (enabled) => guarded('voice.spatial', 'voice.setSpatialEnabled', { enabled: Boolean(enabled) }),
    setListenerPose: (pose) => guarded('voice.spatial', 'voice.setListenerPose', { pose }),
    setClientPose: (clientId, pose, connectionId) =>
      guarded('voice.spatial', 'voice.setClientPose', { clientId, pose, connectionId }),
    clearClientPose: (clientId, connectionId) =>
      guarded('voice.spatial', 'voice.clearClientPose', { clientId, connectionId }),
    resetSpatial: () => guarded('voice.spatial', 'voice.resetSpatial'),
    setWhisperTargets: (clientIds) =>
      guarded('voice.whisper', 'voice.setWhisperTargets', { clientIds: Array.isArray(clientIds) ? clientIds : [] }),
    clearWhisper: () => guarded('voice.whisper', 'voice.clearWhisper'),
    playSound: (file, options) =>
      guarded('voice.sound', 'voice.playSound', { file: String(file), options: options || {} }),
    stopSound: (handle) => guarded('voice.sound', 'voice.stopSound', { handle: String(handle) }),
    playTransmitSound: (filePath, options) =>
      guarded('voice.sound', 'voice.playTransmitSound', { filePath: String(filePath), ...options }),
    stopTransmitSound: () => guarded('voice.sound', 'voice.stopTransmitSound'),
  },
  events: {
    onTalkState: subscription('talk'),
    onMuteState: subscription('mute'),
    onConnectionChange: subscription('connection'),
  },
});

/** The first import that leads nowhere, from this module on. */
async function missingImport(url, seen = new Set()) {
  if (seen.has(url)) return undefined;
  seen.add(url);
  const response = await fetch(url);
  if (!response.ok) return url.replace(`${base}plugin/`, '');
  const { imports } = JSON.parse(document.querySelector('[type=importmap]').textContent);
  for (const [, , name] of (await response.text()).matchAll(/\b(?:from|import)\s*(['"])([^'"\n]+)\1/g)) {
    const isFile = /^\.{0,2}\//.test(name);
    const missing = isFile ? await missingImport(new URL(name, url).href, seen) : !Object.hasOwn(imports, name) && name;
    if (missing) return missing;
  }
  return undefined;
}

async function load(url) {
  try {
    return await import(url);
  } catch (error) {
    // That is all that the engine says.
    const name = error.message === 'Importing a module script failed.' && (await missingImport(url));
    throw name
      ? Object.assign(new Error(`Modul "${name}" ist in Orvane Yorn-Plugins nicht verfügbar`), { missingModule: name })
      : error;
  }
}

const methods = {
  async activate() {
    const module = await load(new URL(info.entryUrl, location.href).href);
    const chosen = typeof module.default?.activate === 'function' ? module.default : module;
    if (typeof chosen.activate !== 'function') throw new Error(`Plugin ${info.id} has no activate()`);
    plugin = chosen;
    await plugin.activate(context);
    return { hasOpenUi: typeof plugin.openUi === 'function' };
  },
  async deactivate() {
    await plugin?.deactivate?.();
    return null;
  },
  async openUi() {
    if (typeof plugin?.openUi !== 'function') return { handled: false };
    await plugin.openUi();
    return { handled: true };
  },
  async http(request) {
    if (!window.__oyn.httpDispatch) throw new Error('http shim not loaded');
    return window.__oyn.httpDispatch(request);
  },
};

async function run(id, method, args) {
  let reply, body;
  try {
    if (!Object.hasOwn(methods, method)) throw new Error(`Unbekannter Host-Aufruf: ${method}`);
    let value = (await methods[method](args)) ?? null;
    if (method === 'http') ({ body, ...value } = value);
    reply = { id, ok: true, value };
  } catch (error) {
    if (method === 'activate') console.error(error);
    const { missingModule } = Object(error); // told in the user's language
    reply = { id, ok: false, error: (error instanceof Error && error.message) || String(error), missingModule };
  }
  await rpc('host.reply', reply, body).catch((error) => {
    console.error('[plugin-host] reply failed', error);
    return rpc('host.reply', { id, ok: false, error: error.message }); // else it would be waited for
  });
}

const events = {
  __window: (payload) => window.__oyn.windowEvent?.(payload),
  __shortcut: ({ accel }) => window.__oyn.shortcutFire?.(accel),
};

window.__oynHost = {
  call: (id, method, args) => queueMicrotask(() => run(id, method, args)),
  event(kind, payload) {
    if (Object.hasOwn(events, kind)) events[kind](payload);
    for (const handler of Object.hasOwn(handlers, kind) ? [...handlers[kind]] : []) {
      try {
        handler(payload);
      } catch (error) {
        console.error(error);
      }
    }
  },
};

addEventListener('unhandledrejection', ({ reason }) => log.warn('unhandled rejection', reason));
addEventListener('error', ({ message, error }) => log.error(error || message || 'error'));
rpc('host.ready', {}).catch((error) => console.error('[plugin-host] ready failed', error));
