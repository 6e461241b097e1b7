// The maker's web services, answered by this machine: the server list, a problem report and an update.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, deskFor, sleep, stepsOf, until } from './driver.mjs';
import { openDialog } from './looks.mjs';
import { noWindowTitled, serve, windowTitled } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

/** A promise that somebody else keeps. */
function promised() {
  let keep;
  return Object.assign(new Promise((resolve) => (keep = resolve)), { keep: () => keep() });
}

test('somebody joins a listed server, reports a problem and updates', async (context) => {
  const desk = await deskFor(context);
  const server = await standInFor(context);
  const step = stepsOf(context, desk);
  const image = join(desk.home, 'Yorn.AppImage');
  writeFileSync(image, 'the old one');
  // Any program that stays will do for the new one.
  const update = readFileSync(join(build, 'yorn-panel'));
  const [reportRead, updateRead] = [promised(), promised()];
  let report = '';

  const listed = {
    name: 'Evening round',
    ip: '127.0.0.1',
    port: server.port,
    clients_online: 3,
    max_clients: 32,
    has_password: false,
    can_create_channels: true,
  };
  const pages = {
    '/api/servers': (response) => response.end(JSON.stringify({ servers: [listed] })),
    '/bug-report': (response) =>
      response.setHeader('Set-Cookie', 'session=1').end('<input name="csrf_token" value="t">'),
    '/done': (response) => response.end('<div class="fr-success">Danke!</div>'),
    '/api.php?type=update-info': (response) =>
      response.end('{"beta": [{"platform": "linux", "version": {"major": 99}}]}'),
    '/api.php?type=update-download&platform=linux&arch=x64&version=99.0.0&channel=beta': (response) =>
      response.writeHead(302, { Location: '/files/newest' }).end(),
    '/files/newest': (response) => response.end(),
    async '/files/OrvaneYorn-99.0.0-x86_64.AppImage'(response) {
      response.setHeader('Content-Length', update.length).write(update.subarray(0, update.length / 2));
      await updateRead;
      response.end(update.subarray(update.length / 2));
    },
  };
  const web = await serve(context, async (request, response) => {
    if (request.method === 'GET') return pages[request.url]?.(response) ?? response.writeHead(404).end();
    for await (const piece of request) report += piece;
    await reportRead;
    response.writeHead(303, { Location: '/done' }).end();
  });
  const user = await User.start(desk, 'Tester', {
    env: {
      APPIMAGE: image,
      ORVANE_YORN_SERVICES: JSON.stringify({ serverList: web, forms: web, updates: web }),
    },
  });
  const { program } = user;

  /** As Alt+F4 does. The window has had the time to go. */
  async function staysWhenClosed(title) {
    const { id } = await windowTitled(desk, title);
    desk.run('wmctrl', '-ic', id);
    await sleep(1000);
    assert.equal((await windowTitled(desk, title)).id, id);
  }

  await step('a server of the list is joined', async () => {
    await program.invoke('app:open-server-list-window');
    await program.window('server-list');
    await program.click('[role=row]', 'Evening round');
    await program.screenshot('server-list');
    await program.find('.yorn-btn-primary:enabled', 'Connect');
    await user.closeWindowBy('.yorn-btn-primary');
    await noWindowTitled(desk, 'Server list');
    await user.isConnected();
  });

  await step('a report goes out with its logs, and its window waits for that', async () => {
    await openDialog(program, 'problem-report');
    await program.type('textarea', 'The sound breaks up');
    await program.type('[name=email]', 'ann@site.example');
    await program.click('label', 'Attach the logs');
    await program.click('button', 'Send');
    await until(() => report.includes('The sound breaks up'));
    await staysWhenClosed('Report a problem');
    await program.screenshot('report-sending');
    reportRead.keep();
    await program.sees('Thanks, your report was sent.');
    await program.screenshot('report-sent');
    assert.match(report, /filename="client-[^"]+\.log"[^]+Orvane Yorn client log/);
    assert.doesNotMatch(report, /127\.0\.0\.1/);
    desk.run('wmctrl', '-c', 'Report a problem');
    await noWindowTitled(desk, 'Report a problem');
  });

  await step('the update that the status bar tells of is installed, and takes over', async () => {
    await program.window('');
    await program.click('.status-news button', 'Orvane Yorn 99.0.0');
    await program.window('updater');
    await program.click('button', 'Update now');
    await program.waitFor(() => /4\d%/.test(document.body.innerText));
    await staysWhenClosed('Check for updates');
    await program.screenshot('updater-running');
    updateRead.keep();
    assert.equal(await program.ended(), 0);
    assert.deepEqual(readFileSync(image), update);
    await until(() => desk.run('pgrep', '-f', image), 'the new program');
    assert.deepEqual(await server.clients(), []);
  });
});
