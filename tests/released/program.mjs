// The program that people run, which no driver can reach: it enters a server by itself, and its buttons are pressed by way
// of the accessibility bus. YORN_PROGRAM names another one, such as an installed one.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build, giveIdentity, root, until } from '../program/driver.mjs';

export const program = process.env.YORN_PROGRAM ?? join(root, 'build/orvane-yorn');

/** A folder as somebody leaves it who uses the program, and goes to that server with each start. */
export function usedData(desk, server, documents = {}) {
  const data = mkdtempSync(join(desk.home, 'data-'));
  giveIdentity(data);
  const home = { id: 'b', label: 'Here', address: server.address, nickname: 'Visitor', connectOnStartup: true };
  for (const [name, content] of Object.entries({ 'bookmarks.json': [home], ...documents }))
    writeFileSync(join(data, name), JSON.stringify(content));
  return data;
}

export const start = (desk, data, env = {}) =>
  desk.spawn(program, [], { ...env, ORVANE_YORN_DATA: data, ORVANE_YORN_TRIAL: '1' });

/** What lets `press` reach the programs that are started afterwards. */
export async function openAccessibility(desk) {
  desk.spawn('/usr/libexec/at-spi-bus-launcher', ['--launch-immediately']);
  await until(() => desk.run('gdbus', 'introspect', '--session', '-d', 'org.a11y.Bus', '-o', '/org/a11y/bus'));
  desk.env.NO_AT_BRIDGE = '0';
}

/** The first thing of that role whose name begins so. */
export const press = (desk, role, name) =>
  until(() => desk.run(join(build, 'yorn-reader'), 'press', role, name) === '', `the ${role} "${name}"`);
