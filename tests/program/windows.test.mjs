import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deskFor, ownAddress, Program, sleep, until } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';
import { hasKeyboard, hasProperty, noWindowTitled, serve, windowsOn, windowTitled } from './screen.mjs';

// Runs as a foreign site, and reports what it got hold of.
async function intruder() {
  const found = [];
  addEventListener('yorn:to-page', () => found.push('event'));
  const call = 'ipc\tx\tapp:sync-application-language\t{"language":"ru"}';
  dispatchEvent(new CustomEvent('yorn:to-shell', { detail: call }));
  const attempts = {
    shell: () => window.yornShell.invoke,
    handler: () => webkit.messageHandlers.yorn.postMessage(call),
    page: () => fetch('app://localhost/index.html'),
    scheme: () => fetch('yorn-echo://localhost/'),
    storage: () => localStorage.getItem('secret').length,
  };
  for (const [name, attempt] of Object.entries(attempts)) {
    try {
      await attempt();
      found.push(name);
    } catch {}
  }
  const mail = 'mailto:ann@site.example';
  for (const address of ['app://localhost/index.html', 'http://127.0.0.1/', mail, mail, mail]) {
    document.body.appendChild(document.createElement('iframe')).src = address;
  }
  await fetch('/ready'); // answered after an event has gone out
  document.title = `found [${found}]`;
}

/** For mail and for the web. Gives the addresses that it was started with. */
function installOpener(desk) {
  const folder = join(desk.home, '.local/share/applications');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(desk.home, 'opener'), '#!/bin/sh\necho "$1" >> "$0.opened"\n', { mode: 0o755 });
  const schemes = 'x-scheme-handler/mailto;x-scheme-handler/http;';
  const entry = `[Desktop Entry]\nType=Application\nName=Opener\nExec=${desk.home}/opener %u\nMimeType=${schemes}\n`;
  writeFileSync(join(folder, 'opener.desktop'), entry);
  desk.run('update-desktop-database', folder);
  return () => readFileSync(join(desk.home, 'opener.opened'), 'utf8').trim().split('\n');
}

test('windows under a window manager', async (t) => {
  const desk = await deskFor(t);
  const opened = installOpener(desk);
  // The preview refuses loopback addresses, so this server is also the proxy for all other names.
  const web = await serve(t, async (request, response) => {
    if (request.url.endsWith('/ready')) await program.invoke('app:sync-application-language', { language: 'en' });
    if (request.url.endsWith('.zip')) return response.setHeader('Content-Type', 'application/zip').end('PK');
    const scripts = {
      player: 'parent.postMessage("playing", "*")',
      loud: 'document.title = "loud"; setInterval(print, 100); onclick = () => document.body.requestFullscreen()',
    };
    const script = scripts[request.url.split('/').pop()] ?? `(${intruder})()`;
    response.setHeader('Content-Type', 'text/html').end(`<body>A site<script>${script}</script>`);
  });
  const env = {
    http_proxy: web,
    no_proxy: `127.0.0.1,${ownAddress}`,
    ORVANE_YORN_MOCK_CAPTURE: '1',
    ORVANE_YORN_SERVICES: JSON.stringify({ videoPlayer: web }),
  };
  const program = await Program.start(desk, { env });
  const main = await windowTitled(desk, 'Orvane Yorn');
  const isMenu = (id) => desk.run('xprop', '-id', id, '_NET_WM_WINDOW_TYPE').includes('_MENU');
  const openMenu = () =>
    desk.run('xdotool', 'search', '--onlyvisible', '--class', 'orvane-yorn').trim().split('\n').find(isMenu);
  const logged = (text) => {
    const folder = join(program.data, 'logs');
    return until(() => readFileSync(join(folder, readdirSync(folder)[0]), 'utf8').includes(text), text);
  };

  await t.test('a window opens once, follows its route and closes', async () => {
    const open = (page) => window.orvane.invoke('app:open-settings-window', { page });
    // The second wish comes before the page has loaded.
    await program.run(`() => Promise.all(['general', 'audio'].map(${open}))`);
    const settings = await windowTitled(desk, 'Settings');
    await until(() => desk.run('xwininfo', '-id', settings.id).includes('-geometry 1100x720+150+90'));
    await hasProperty(desk, settings, /minimum size: 900 by 520/);
    await program.window('settings');
    await program.waitFor(() => location.hash === '#settings?page=microphone');
    await program.window('');
    assert.equal(windowsOn(desk).length, 2);
    desk.run('wmctrl', '-ic', settings.id);
    await noWindowTitled(desk, 'Settings');
  });

  await t.test('a poke stays above, and its window only hides', async () => {
    for (const round of [1, 2]) {
      await program.invoke('app:open-poke-received-window', { invokerName: 'Ann', message: `Poke ${round}` });
      const poke = await until(() => windowsOn(desk).find(({ id }) => id !== main.id));
      await hasProperty(desk, poke, /_NET_WM_STATE_ABOVE/);
      await hasProperty(desk, poke, /_MOTIF_WM_HINTS.* = 0x3, 0x26,/); // it may be moved, resized and closed
      desk.run('wmctrl', '-ic', poke.id);
      await until(() => windowsOn(desk).length === 1);
    }
  });

  await t.test('a foreign page in the preview gets neither bridge nor events', async () => {
    await program.run(() => {
      localStorage.setItem('secret', 'x');
      for (const href of ['ftp://site.example/', 'http://site.example/']) {
        Object.assign(document.createElement('a'), { href, target: '_blank' }).click();
      }
    });
    const preview = await until(() => windowsOn(desk).find(({ title }) => title.startsWith('found')));
    assert.equal(preview.title, 'found [] – site.example');
    assert.equal(await program.run(() => document.documentElement.lang), 'en');
    await logged('[links] blocked ftp: link');
    await logged('[url-preview] blocked navigation to http: link');
    desk.screenshot('url-preview');
    desk.run('wmctrl', '-ic', preview.id);
    await noWindowTitled(desk, preview.title);
    assert.deepEqual(await until(opened), ['mailto:ann@site.example']); // once, as nobody has clicked
  });

  await t.test('a foreign page that prints and fills the screen leaves the program as it was', async () => {
    await program.invoke('app:open-url-preview', 'http://site.example/loud');
    const preview = await windowTitled(desk, 'loud – site.example');
    desk.run('xdotool', 'mousemove', '--window', preview.id, '300', '200', 'click', '1');
    await hasProperty(desk, preview, /_NET_WM_STATE_FULLSCREEN/);
    assert.equal(windowsOn(desk).length, 2);
    desk.run('wmctrl', '-ic', preview.id);
    await noWindowTitled(desk, preview.title);
    await sleep(500); // for what its process still says
    assert.equal(await program.run(() => document.hidden), false);
  });

  await t.test('a file behind a link goes to the browser, and leaves no empty window', async () => {
    await program.invoke('app:open-url-preview', 'http://site.example/plans.zip');
    await until(() => opened().includes('http://site.example/plans.zip'));
    await until(() => windowsOn(desk).length === 1);
  });

  await t.test('the page draws into a pop-out and steers it', async () => {
    await program.run(() => {
      window.orvane.on('app:on-channel-video-window-state-changed', (state) => (window.videoState = state));
      window.popout = window.open('', 'video');
      window.popout.document.body.textContent = 'Video';
    });
    const popout = await windowTitled(desk, 'Channel video');
    assert.equal(await program.run(() => typeof window.popout.yornShell), 'undefined');
    await program.invoke('app:set-channel-video-window-mode', { action: 'maximize' });
    await hasProperty(desk, popout, /_NET_WM_STATE_MAXIMIZED/);
    await program.waitFor(() => window.videoState?.maximized);
    await program.run(() => window.popout.close());
    await noWindowTitled(desk, 'Channel video');
  });

  await t.test('the video player loads in a frame, but never in place of a page', async () => {
    await program.run(() => void (window.popout = window.open('/popout.html', 'player')));
    await program.waitFor(() => window.popout.document.title);
    const heard = await program.run(async (player) => {
      const { document } = window.popout;
      document.body.appendChild(document.createElement('iframe')).src = player;
      return new Promise((done) => window.popout.addEventListener('message', ({ data }) => done(data)));
    }, `${web}/player`);
    assert.equal(heard, 'playing');
    await program.run((player) => void (window.popout.close(), (location.href = player)), `${web}/player`);
    await logged('[url-preview] blocked http: link');
    assert.equal(await program.invoke('app:get-system-locale'), 'en_US.UTF-8');
  });

  await t.test('the page may capture and notify, and reaches the schemes of features', async () => {
    const outcome = await program.run(async () => {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: true });
      for (const track of stream.getTracks()) track.stop();
      const answer = await fetch('yorn-echo://localhost/a?b', {
        method: 'POST',
        body: new Blob(['a'], { type: 'text/x' }),
      });
      const { headers, ...seen } = await answer.json();
      return {
        tracks: stream.getTracks().length,
        notifications: Notification.permission,
        echo: [answer.status, seen, headers.some(([name]) => name === 'Content-Type')],
        failing: await fetch('yorn-echo://localhost/throw').then(
          ({ ok }) => ok,
          () => false,
        ),
      };
    });
    assert.deepEqual(outcome, {
      tracks: 2,
      notifications: 'granted',
      echo: [201, { method: 'POST', address: 'yorn-echo://localhost/a?b', body: '' }, true],
      failing: false,
    });
  });

  await t.test('the side buttons of the mouse arrive as such', async () => {
    await until(() => windowsOn(desk).length === 1);
    await program.run(() => {
      window.presses = [];
      for (const type of ['mousedown', 'mouseup']) {
        addEventListener(type, ({ button }) => window.presses.push(`${type} ${button}`), true);
      }
    });
    desk.run('xdotool', 'mousemove', '--window', main.id, '600', '400', 'click', '8', 'click', '9');
    await program.waitFor(() => window.presses.length >= 4);
    assert.deepEqual(await program.run(() => window.presses), ['mousedown 3', 'mouseup 3', 'mousedown 4', 'mouseup 4']);
  });

  await t.test('a native menu answers the choice, or null', async () => {
    // The page's own bridge would draw the menu itself.
    const items = [
      { label: 'Off', id: 'off', enabled: false },
      { label: 'Add', id: 'add', icon: 'client-add' },
      { type: 'separator' },
      { label: 'Checked', id: 'checked', type: 'checkbox', checked: true },
      { label: 'More', iconId: 300, submenu: [{ label: 'Inner', id: 'inner' }] },
    ];
    for (const [keys, expected] of [
      [['Down', 'Return'], 'add'],
      [['Escape'], null],
    ]) {
      const choice = program.run((menu) => window.yornShell.invoke('context-menu:show', menu), {
        items,
        x: 200,
        y: 100,
      });
      await until(openMenu, 'the menu');
      desk.screenshot('native-menu');
      desk.run('xdotool', 'key', ...keys);
      assert.equal(await choice, expected);
      await until(() => !openMenu(), 'the menu to close');
    }
  });

  await t.test(
    'a press, a small move and a release on a field only open its list, which knows whole words',
    async () => {
      await program.invoke('app:open-settings-window', { page: 'application' });
      await program.window('settings');
      await program.sees('Update channel');
      const chosen = () => program.run(() => [...document.querySelectorAll('select')].at(-1).value);
      const [x, y] = await program.run(() => {
        const field = [...document.querySelectorAll('select')].at(-1);
        for (let room = 0; room < 200; room++) field.add(new Option(`Room ${room}`, `room-${room}`));
        // Half of it is out of sight.
        const view = document.querySelector('.settings-content');
        view.scrollTop += field.getBoundingClientRect().top + 12 - view.getBoundingClientRect().bottom;
        const place = field.getBoundingClientRect();
        return [screenX + place.x + 20, screenY + place.y + 5].map(Math.round);
      });
      const before = await chosen();
      desk.run(
        'xdotool',
        'mousemove',
        `${x}`,
        `${y}`,
        'mousedown',
        '1',
        'mousemove_relative',
        '1',
        '1',
        'mouseup',
        '1',
      );
      await program.find('.yorn-drop-down');
      await program.screenshot('drop-down');
      assert.equal(await chosen(), before);
      desk.run('xdotool', 'type', 'release');
      desk.run('xdotool', 'key', 'Return');
      await until(async () => (await chosen()) === 'release');
      desk.run('wmctrl', '-c', 'Settings');
      await program.window('');
    },
  );

  await t.test('a window has the keyboard in its first field, and no letter before that does anything', async () => {
    desk.run('wmctrl', '-a', 'Orvane Yorn');
    await hasKeyboard(desk, 'Orvane Yorn');
    desk.run('xdotool', 'key', 'ctrl+s', 'm');
    await hasKeyboard(desk, 'Connect');
    desk.run('xdotool', 'type', 'voice.example.org');
    await program.window('connect');
    await program.waitFor(() => document.querySelector('[name=address]')?.value === 'voice.example.org');
    assert.equal((await program.invoke('voice:get-state')).muted, false);
    desk.run('xdotool', 'key', 'Escape');
    await program.window('');
  });

  await t.test('the desktop hands connect links to the running program', async () => {
    await until(() => /Default.*orvane-yorn/.test(desk.run('gio', 'mime', 'x-scheme-handler/zizodezir')));
    await program.run(() => window.orvane.on('app:on-connect-url', (link) => (window.link = link)) && null);
    await program.invoke('app:hide-main-window');
    await noWindowTitled(desk, 'Orvane Yorn');
    desk.spawn('gio', ['open', 'oynserver://127.0.0.1:1?nickname=Ann'], { ORVANE_YORN_DATA: program.data });
    assert.equal(await program.waitFor(() => window.link?.nickname), 'Ann');
    await windowTitled(desk, 'Orvane Yorn');
  });
});

test("windows grow with the desktop's texts, and all that they show too", async (t) => {
  const desk = await deskFor(t);
  desk.run('xprop', '-root', '-f', 'RESOURCE_MANAGER', '8s', '-set', 'RESOURCE_MANAGER', 'Xft.dpi:\t120\n');
  const program = await Program.start(desk);
  await program.invoke('app:open-settings-window');
  const settings = await windowTitled(desk, 'Settings');
  await until(() => desk.run('xwininfo', '-id', settings.id).includes('-geometry 1375x900'));
  await hasProperty(desk, settings, /minimum size: 1125 by 650/);
  await program.window('settings');
  await program.waitFor(() => innerWidth === 1100 && innerHeight === 720);
});

test('windows that are closed while they load leave the others alone', async (t) => {
  const desk = await deskFor(t);
  const program = await Program.start(desk);
  const main = await windowTitled(desk, 'Orvane Yorn');
  for (let round = 0; round < 24; round++) {
    await program.invoke('app:open-dialog-window', { view: 'about', params: {} });
    const { id } = await until(() => windowsOn(desk).find((it) => it.id !== main.id), 'the dialog');
    await sleep((round % 12) * 60);
    desk.run('wmctrl', '-ic', id);
    await until(() => windowsOn(desk).length === 1, 'the dialog to close');
  }
  await program.run(() => new Promise((painted) => requestAnimationFrame(painted)));
});

test('a window that another program destroys is gone, and the main window takes the program with it', async (t) => {
  const desk = await deskFor(t);
  const program = await Program.start(desk);
  for (let round = 0; round < 2; round++) {
    await program.invoke('app:open-settings-window');
    desk.run('xdotool', 'windowclose', (await windowTitled(desk, 'Settings')).id);
    await noWindowTitled(desk, 'Settings');
    await program.invoke('app:sync-application-language', { language: 'en' }); // all windows hear of it
  }
  desk.run('xdotool', 'windowclose', (await windowTitled(desk, 'Orvane Yorn')).id);
  assert.equal(await program.ended(), 0);
});

test('a page that hangs is ended and replaced, and its server notices nothing', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const ann = await User.start(desk, 'Ann', { args: [`oynserver://${server.address}?nickname=Ann`] });
  await ann.isConnected();
  const [before] = await server.clients('Ann');
  const first = ann.program.pageProcess();
  await ann.program.run(
    () =>
      void setTimeout(() => {
        for (;;);
      }, 500), // the answer to this call goes out before
  );
  await until(() => ann.program.pageProcess() !== first, 'another page process');
  await until(() => /has not answered/.test(ann.program.process.output), 'what it says of that');
  const [after] = await server.clients('Ann');
  assert.equal(after.id, before.id);
  // One of the pictures may have been the reason, so they wait for her.
  desk.end(ann.program.driver);
  await ann.program.attach(ann.program.inspector);
  await ann.isConnected();
  await ann.program.sees('Pictures from others stay hidden');
  await ann.program.screenshot('windows-after-a-hang');
  await ann.program.invoke('app:open-profiles-window');
  await ann.program.window('profiles');
});
