// A server's files, icons and avatars, as somebody uses them with mouse, keyboard and the desktop's own dialogs.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, deskFor, sleep, stepsOf, until } from './driver.mjs';
import { pickFile, saveFile } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

test('files go up and down, and pictures show', async (context) => {
  const desk = await deskFor(context);
  const server = await standInFor(context, { demo: true });
  const step = stepsOf(context, desk);
  const user = await User.start(desk, 'Tester');
  const { program } = user;
  const isLoaded = (selector) => program.waitFor((css) => document.querySelector(css)?.naturalWidth > 0, selector);
  const press = (...keys) => desk.run('xdotool', 'key', '--delay', '50', ...keys);
  const local = join(desk.home, 'Evening bell.wav');

  await step('icons in the tree, avatars and pictures in the chat', async () => {
    await user.connect(server);
    await isLoaded('.tree-row .remote-icon');
    await user.openChat('Lobby');
    await isLoaded('.chat-avatar[src]');
    await program.screenshot('files-chat');
  });

  await step('the chat stays at its newest message when the place of a picture shrinks before it grows', async () => {
    const away = await program.run(async () => {
      const shown = async () => {
        for (let count = 0; count < 5; count++) await new Promise(requestAnimationFrame);
      };
      const list = document.querySelector('.chat-area [role=log]');
      const picture = list.firstElementChild.appendChild(document.createElement('div'));
      picture.style.height = '3000px';
      await shown();
      picture.style.height = '2000px';
      await new Promise((later) => setTimeout(later));
      picture.style.height = '4000px';
      await shown();
      const pixels = list.scrollHeight - list.scrollTop - list.clientHeight;
      picture.remove();
      return pixels;
    });
    assert.ok(away < 1, `${away} pixels`);
  });

  await step('a song comes down under the name that the dialog gave', async () => {
    await program.rightClick('.tree-row', 'Music');
    await program.click('[role=menuitem]', 'file browser');
    await program.window('channel-files');
    await program.doubleClick('.file-entry', 'songs');
    await program.doubleClick('.file-entry', 'Evening bell.wav');
    await saveFile(desk, 'Save file');
    await program.sees('“Evening bell.wav” downloaded');
    assert.equal(readFileSync(local).toString('latin1', 0, 4), 'RIFF');
  });

  await step('the same file goes up again, is renamed and deleted', async () => {
    const upload = join(desk.home, 'new.wav');
    writeFileSync(upload, readFileSync(local));
    await program.click('[aria-label=Upload]');
    await pickFile(desk, 'Upload files', upload);
    await program.click('.file-entry', 'new.wav');
    press('F2');
    await program.find('.file-entry input');
    desk.run('xdotool', 'type', 'newer');
    press('Return');
    await program.sees('newer.wav', '.file-entry');
    await program.screenshot('files-browser');
    press('Delete');
    await program.click('[role=alertdialog] button', 'Delete');
    await program.sees('“newer.wav” deleted');
  });

  const dragToWindow = async (fromX, fromY) => {
    const { x, y } = await program.run(() => ({ x: screenX + innerWidth / 2, y: screenY + innerHeight / 2 }));
    const mouse = (...words) => desk.run('xdotool', ...words.map(String));
    mouse('mousemove', fromX, fromY, 'mousedown', 1);
    for (const share of [0.1, 0.5, 0.9, 1, 1.01]) {
      mouse('mousemove', Math.round(fromX + (x - fromX) * share), Math.round(fromY + (y - fromY) * share));
      await sleep(200);
    }
    mouse('mouseup', 1);
  };

  await step('a file is dropped on the window, and goes up from where it lies', async () => {
    // Its name comes from a computer with another encoding.
    const film = Buffer.from(join(desk.home, 'caf\xe9.mkv'), 'latin1');
    writeFileSync(film, Buffer.alloc(50 * 1024 * 1024, 'film'));
    const source = `exec "${join(build, 'yorn-drag-source')}" "$(printf "$HOME/caf\\351.mkv")"`;
    await desk.firstLine(desk.spawn('sh', ['-c', source]));
    await dragToWindow(20, 20);
    await program.sees('“caf\uFFFD.mkv” uploaded');
  });

  await step('a site cannot pass off a file of the user as what is dragged', async () => {
    const key = join(desk.home, 'secret.key');
    writeFileSync(key, 'secret');
    const corner = await program.run((address) => {
      const bait = Object.assign(document.createElement('div'), {
        draggable: true,
        id: 'bait',
        textContent: 'Drag me',
      });
      bait.style = 'position: fixed; inset: 0 auto auto 0; z-index: 9999; width: 60px; height: 60px; background: red';
      bait.ondragstart = ({ dataTransfer }) => dataTransfer.setData('text/uri-list', address);
      document.body.append(bait);
      return { x: screenX + 30, y: screenY + 30 };
    }, `file://${key}`);
    await dragToWindow(corner.x, corner.y);
    await program.run(() => document.getElementById('bait').remove());
    await sleep(2000);
    assert.ok(!(await program.run(() => document.body.innerText)).includes('secret.key'));
  });
});
