// What the window manager and the notification area see of the program.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { build, sleep, until } from './driver.mjs';

/** The windows that show, with their place on the screen. */
export function windowsOn(desk) {
  return [...desk.run('wmctrl', '-lG').matchAll(/^(\S+) +\S+ +\S+ +\S+ +(\d+) +(\d+) +\S+ ?(.*)$/gm)].map(
    ([, id, width, height, title]) => ({ id, width: Number(width), height: Number(height), title }),
  );
}

export const windowTitled = (desk, title) =>
  until(() => windowsOn(desk).find((it) => it.title === title), `a window "${title}"`);

export const noWindowTitled = (desk, title) =>
  until(() => windowsOn(desk).every((it) => it.title !== title), `the window "${title}" to go`);

/** Of the window to which the keys go. */
const activeTitle = (desk) => desk.run('xdotool', 'getactivewindow', 'getwindowname').trim();

/** Waits until the keys go there. That is a moment after it shows. */
export const hasKeyboard = (desk, title) => until(() => activeTitle(desk) === title, `"${title}" to have the keyboard`);

/** In the desktop's own dialog. */
export async function pickFile(desk, title, path) {
  const isGone = () => windowsOn(desk).every((it) => it.title !== title);
  await hasKeyboard(desk, title);
  desk.run('xdotool', 'key', 'ctrl+l');
  await until(async () => {
    // The field takes the keys a moment later than it shows.
    desk.run('xdotool', 'key', 'ctrl+a', 'type', '--delay', '20', path);
    await sleep(200); // a Return right behind the last letter only takes what the field suggests
    desk.run('xdotool', 'key', 'Return');
    return until(isGone, 'its end', 2000).catch(() => false);
  }, `"${title}" to take the file`);
}

/**
 * Presses "Save" in the desktop's own dialog until it takes the name that it shows, or asks whether to replace that file.
 * At first it may not know its folder yet. Return would also answer what it asks.
 */
export async function saveFile(desk, title) {
  await hasKeyboard(desk, title);
  await until(() => {
    desk.run('xdotool', 'key', 'alt+s');
    return activeTitle(desk) !== title;
  }, `"${title}" to take the name`);
}

/** Waits until the window's properties match. */
export const hasProperty = (desk, { id }, pattern) =>
  until(() => pattern.test(desk.run('xprop', '-id', id)), `a window with ${pattern}`);

/** A notification area. `icon` waits for the program's icon, and gives the means to read and click it. */
export async function startPanel(desk) {
  const panel = desk.spawn(join(build, 'yorn-panel'));
  await desk.firstLine(panel);
  panel.icon = async () => {
    const [name] = await until(() => panel.output.match(/^:[\d.]+$/m), 'the tray icon');
    const call = (path, ...words) => desk.run('gdbus', 'call', '--session', '-d', name, '-o', path, '-m', ...words);
    const item = '/StatusNotifierItem';
    const read = (key) => call(item, 'org.freedesktop.DBus.Properties.Get', 'org.kde.StatusNotifierItem', key);
    const menu = (method, ...args) =>
      call(read('Menu').split("'")[1], `com.canonical.dbusmenu.${method}`, '--', ...args);
    const layout = () => menu('GetLayout', '0', '-1', '[]');
    const enabled = (label) => layout().match(new RegExp(`\\((\\d+), \\{'label': <'${label}'>, 'enabled': <true>`));
    return {
      read,
      layout,
      activate: () => call(item, 'org.kde.StatusNotifierItem.Activate', '0', '0'),
      choose: async (label) => menu('Event', (await until(() => enabled(label), label))[1], 'clicked', '<0>', '0'),
    };
  };
  return panel;
}

/** A web server for as long as the test lasts; gives its address. */
export async function serve(test, handler) {
  const server = createServer(handler).listen(0, '127.0.0.1');
  await once(server, 'listening');
  test.after(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${server.address().port}`;
}
