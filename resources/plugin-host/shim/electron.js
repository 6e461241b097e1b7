const { EventEmitter, info, rpc, rpcSync } = window.__oyn;

// Windows

const windows = new Map();
let lastNumber = 0;

class WebContents extends EventEmitter {
  #window;
  #run;

  constructor(window, run) {
    super();
    this.#window = window;
    this.#run = run;
  }

  async executeJavaScript(code) {
    await this.#run(String(code));
  }
  isDestroyed() {
    return this.#window.isDestroyed();
  }
  isLoading() {
    return false;
  }
  getURL() {
    return this.#window.url;
  }
  send() {
    console.warn('[plugin-host] webContents.send wird nicht unterstützt');
  }
  reload() {
    return this.#window.url ? this.#window.loadURL(this.#window.url) : undefined;
  }
  setWindowOpenHandler() {}
  openDevTools() {}
  closeDevTools() {}
}

export class BrowserWindow extends EventEmitter {
  id = ++lastNumber;
  url = '';
  #options;
  #title;
  #visible;
  #loading; // settles when no page is being opened; undefined before the first one
  #page; // settles when the page that was asked for has come; undefined when none is on its way
  #opened = false;
  #destroyed = false;

  constructor(options = {}) {
    super();
    this.#options = options;
    this.#title = options.title ?? info.name;
    this.#visible = options.show !== false;
    this.webContents = new WebContents(this, async (code) => {
      await this.#page?.promise.catch(() => {}); // in the document before it, the script would do nothing
      await this.#ask('eval', { code });
    });
    windows.set(this.id, this);
  }

  static getAllWindows() {
    return [...windows.values()];
  }
  static getFocusedWindow() {
    return null;
  }
  static fromId(id) {
    return windows.get(id) ?? null;
  }

  async loadURL(url) {
    const isAlone = !this.#page;
    this.#page ??= Promise.withResolvers();
    const { promise } = this.#page;
    promise.catch(() => {});
    const opening = this.#open(url);
    this.#loading = Promise.allSettled([this.#loading, opening]).then(() => {});
    try {
      await opening;
    } catch (error) {
      if (isAlone) this.#settle();
      throw error;
    }
    await promise;
  }

  #settle(error) {
    const page = this.#page;
    this.#page = undefined;
    if (error) page?.reject(error);
    else page?.resolve();
  }

  async #open(url) {
    if (this.#destroyed) throw new Error('Object has been destroyed');
    const { width, height, minWidth, minHeight, resizable, alwaysOnTop, backgroundColor } = this.#options;
    const options = { width, height, minWidth, minHeight, resizable, alwaysOnTop, backgroundColor };
    await rpc('window.open', {
      winId: this.id,
      url: String(url),
      options: { ...options, title: this.#title, show: this.#visible },
    });
    this.#opened = true;
    this.url = String(url);
  }

  async loadFile() {
    throw new Error(
      'BrowserWindow.loadFile wird in Orvane Yorn nicht unterstützt — bitte eine lokale http-Seite laden',
    );
  }

  /** What is asked while the window opens, happens when it is there. */
  async #ask(action, more = {}) {
    await this.#loading;
    if (this.#opened && !this.#destroyed) await rpc('window.action', { winId: this.id, action, ...more });
  }
  #act(action, more) {
    this.#ask(action, more).catch(() => {});
  }

  show() {
    this.#visible = true;
    this.#act('show');
  }
  showInactive() {
    this.show();
  }
  hide() {
    this.#visible = false;
    this.#act('hide');
  }
  focus() {
    this.#visible = true;
    this.#act('focus');
  }
  close() {
    if (!this.#loading) this.#closed();
    else this.#loading.then(() => (this.#opened ? this.#act('close') : this.#closed()));
  }
  destroy() {
    this.close();
  }
  minimize() {
    this.#act('minimize');
  }
  maximize() {
    this.#act('maximize');
  }
  restore() {
    this.#act('restore');
  }
  center() {
    this.#act('center');
  }
  setTitle(title) {
    this.#title = String(title);
    this.#act('setTitle', { title: this.#title });
  }
  getTitle() {
    return this.#title;
  }
  setSize(width, height) {
    this.#act('setSize', { width, height });
  }
  setAlwaysOnTop(value) {
    this.#act('setAlwaysOnTop', { value: Boolean(value) });
  }
  setBackgroundColor(color) {
    this.#act('setBackgroundColor', { color: String(color) });
  }
  isDestroyed() {
    return this.#destroyed;
  }
  isVisible() {
    return this.#visible && !this.#destroyed;
  }
  isFocused() {
    return false;
  }
  isMinimized() {
    return false;
  }

  blur() {}
  setMenu() {}
  setMenuBarVisibility() {}
  removeMenu() {}
  setAutoHideMenuBar() {}
  setIcon() {}
  setResizable() {}
  setSkipTaskbar() {}

  #closed() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    windows.delete(this.id);
    this.#settle(Object.assign(new Error(`ERR_FAILED (-2) loading '${this.url}'`), { code: 'ERR_FAILED' }));
    this.emit('close', { preventDefault() {} });
    this.emit('closed');
  }

  static hear({ winId, event }) {
    const window = windows.get(winId);
    if (!window) return;
    if (event === 'closed') {
      window.#closed();
    } else if (event === 'did-finish-load') {
      window.webContents.emit('dom-ready');
      window.webContents.emit('did-finish-load');
      window.emit('ready-to-show');
      window.#settle();
    } else {
      window.emit(event);
    }
  }
}

const { hear } = BrowserWindow;
delete BrowserWindow.hear;
window.__oyn.windowEvent = hear;

// Dialogs

const optionsOf = (first, second) => second ?? (first instanceof BrowserWindow ? {} : (first ?? {}));
const openRequest = (...args) => {
  const { title, defaultPath, properties = ['openFile'], filters = [] } = optionsOf(...args);
  return { title, defaultPath, properties, filters };
};
const saveRequest = (...args) => {
  const { title, defaultPath, filters } = optionsOf(...args);
  return { title, defaultPath, filters };
};
const messageRequest = (...args) => {
  const { title, message, detail, buttons = [], cancelId } = optionsOf(...args);
  const refusing = buttons.findIndex((label) => /^(cancel|no)$/i.test(label));
  return {
    title,
    message: [message, detail].filter(Boolean).join('\n\n'),
    buttons,
    cancelId: cancelId ?? Math.max(refusing, 0),
  };
};

export const dialog = {
  showOpenDialog: async (...args) => rpc('dialog.open', openRequest(...args)),
  showOpenDialogSync(...args) {
    const { canceled, filePaths } = rpcSync('dialog.open', openRequest(...args));
    return canceled ? undefined : filePaths;
  },
  showSaveDialog: async (...args) => rpc('dialog.save', saveRequest(...args)),
  showSaveDialogSync(...args) {
    const { canceled, filePath } = rpcSync('dialog.save', saveRequest(...args));
    return canceled ? undefined : filePath;
  },
  showMessageBox: async (...args) => rpc('dialog.message', messageRequest(...args)),
  showMessageBoxSync: (...args) => rpcSync('dialog.message', messageRequest(...args)).response,
  showErrorBox(title, content) {
    rpc('dialog.message', { title: String(title), message: String(content) }).catch(() => {});
  },
};

// Shortcuts

const callbacks = new Map();

export const globalShortcut = {
  register(accelerator, callback) {
    const accel = String(accelerator);
    if (callbacks.has(accel)) return false;
    const registered = Boolean(rpcSync('shortcut.register', { accel }));
    if (registered) callbacks.set(accel, callback);
    return registered;
  },
  registerAll(accelerators, callback) {
    for (const accelerator of accelerators) globalShortcut.register(accelerator, callback);
  },
  unregister(accelerator) {
    callbacks.delete(String(accelerator));
    rpcSync('shortcut.unregister', { accel: String(accelerator) });
  },
  unregisterAll() {
    callbacks.clear();
    rpcSync('shortcut.unregisterAll', {});
  },
  isRegistered: (accelerator) => callbacks.has(String(accelerator)),
};

window.__oyn.shortcutFire = (accel) => {
  try {
    callbacks.get(accel)?.();
  } catch (error) {
    console.error(error);
  }
};

// The rest of what plugins look at

const darkScheme = window.matchMedia?.('(prefers-color-scheme: dark)');

export const nativeTheme = Object.assign(new EventEmitter(), {
  themeSource: 'system',
  shouldUseHighContrastColors: false,
  shouldUseInvertedColorScheme: false,
});
Object.defineProperty(nativeTheme, 'shouldUseDarkColors', {
  get() {
    if (nativeTheme.themeSource === 'dark' || nativeTheme.themeSource === 'light') {
      return nativeTheme.themeSource === 'dark';
    }
    return darkScheme?.matches ?? true;
  },
});
darkScheme?.addEventListener('change', () => nativeTheme.emit('updated'));

export const shell = {
  openExternal: async (url) => rpc('shell.open', { url }),
  openPath: async (path) => `shell.openPath wird nicht unterstützt: ${path}`,
  showItemInFolder() {},
  beep() {},
};

const ignored = () => console.warn('[plugin-host] app.quit() ignoriert');
export const app = Object.assign(new EventEmitter(), {
  isPackaged: true,
  getVersion: () => info.appVersion ?? '',
  getName: () => 'Orvane Yorn',
  getPath: () => info.pluginPath,
  getAppPath: () => info.pluginPath,
  getLocale: () => navigator.language || 'de',
  isReady: () => true,
  whenReady: async () => {},
  quit: ignored,
  exit: ignored,
});

const noMessages = () => console.warn('[plugin-host] ipcMain wird nicht unterstützt');
export const ipcMain = { on: noMessages, handle: noMessages, removeHandler() {}, removeListener() {} };

const display = () => ({
  workAreaSize: { width: window.screen?.availWidth || 1920, height: window.screen?.availHeight || 1080 },
  scaleFactor: window.devicePixelRatio || 1,
});
export const screen = { getPrimaryDisplay: display, getAllDisplays: () => [display()] };

export const Menu = { setApplicationMenu() {}, buildFromTemplate: () => ({ popup() {} }) };

export default { BrowserWindow, dialog, globalShortcut, nativeTheme, shell, app, ipcMain, screen, Menu };
