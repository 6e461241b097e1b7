// Counts how often each person has spoken, and shows that in a window of its own.
import { BrowserWindow } from 'electron';
import { createServer } from 'node:http';

let counts = {};
let server;
let board;

const escaped = (text) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

function page() {
  const rows = Object.entries(counts)
    .sort(([, a], [, b]) => b - a)
    .map(([name, count]) => `<li>${escaped(name)}: ${count}</li>`);
  return `<!doctype html>
    <meta charset="utf-8" /><meta http-equiv="refresh" content="2" /><title>Talk board</title>
    <style>body { font: 16px sans-serif; background: #1f2329; color: #eee }</style>
    <h1>Talk board</h1><ol>${rows.join('') || '<li>Nobody has spoken yet</li>'}</ol>`;
}

export async function activate({ events, storage, log }) {
  counts = (await storage.get('counts')) ?? {};
  events.onTalkState(({ name, talking }) => {
    if (!talking) return;
    counts[name] = (counts[name] ?? 0) + 1;
    storage.set('counts', counts);
  });

  server = createServer((request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
    response.end(page());
  });
  await new Promise((listening) => server.listen(0, listening));
  log.info('the board is at port', server.address().port);
}

// What choosing the plugin in the menu does.
export async function openUi() {
  if (board && !board.isDestroyed()) return board.focus();
  board = new BrowserWindow({ width: 360, height: 420, backgroundColor: '#1f2329', show: false });
  board.once('ready-to-show', () => board.show());
  await board.loadURL(`http://127.0.0.1:${server.address().port}/`);
}

// Windows and servers go by themselves.
export function deactivate() {
  counts = {};
}
