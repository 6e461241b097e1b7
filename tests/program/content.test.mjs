// Sound packs and themes, from the catalog and of one's own, and cards for links.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deskFor, stepsOf, until } from './driver.mjs';
import { lookAt } from './looks.mjs';
import { noWindowTitled, pickFile, serve } from './screen.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

/** A ZIP archive of these files, made by the real tool. */
function zipOf(folder, name, files) {
  for (const [path, make] of Object.entries(files)) {
    const file = join(folder, name, path);
    mkdirSync(join(file, '..'), { recursive: true });
    if (typeof make === 'string') writeFileSync(file, make);
    else make(file);
  }
  execFileSync('7zz', ['a', '-tzip', join(folder, `${name}.zip`), name], { cwd: folder, stdio: 'ignore' });
  return readFileSync(join(folder, `${name}.zip`));
}

const tone = (hertz) => (file) =>
  execFileSync('sox', ['-n', '-r', '48000', '-b', '16', file, 'synth', '1', 'sine', hertz, 'vol', '0.8']);
const picture = (file) => execFileSync('convert', ['-size', '64x64', 'radial-gradient:#ffd166-#b1344a', file]);

/** The colours of what the program consists of. */
const look = () =>
  ['.app-shell', '.channel-tree-pane', '.side-panel', '.status-bar', '.yorn-btn', '.toolbar', '[role=tab]'].map(
    (css) => {
      const { backgroundColor, color, borderColor, fontFamily, borderRadius } = getComputedStyle(
        document.querySelector(css),
      );
      return [css, backgroundColor, color, borderColor, fontFamily, borderRadius].join();
    },
  );

/** Of the button "Connect". */
const accent = () => getComputedStyle(document.querySelector('.channel-tree-pane .yorn-btn-primary')).backgroundColor;

test('the program looks and sounds like its user', async (context) => {
  const desk = await deskFor(context);
  const step = stepsOf(context, desk);
  const files = {
    '/bells.zip': zipOf(desk.home, 'Bells', {
      'settings.ini': '[info]\nname=Bells\nauthor=Ann\n[soundfiles]\nSPECIAL_SOUND_TEST = play("ding.wav")\n',
      'ding.wav': tone(1000),
    }),
    '/night.zip': zipOf(desk.home, 'Night', { 'theme.css': ':root { --accent: rgb(200, 0, 100); }' }),
  };
  picture(join(desk.home, 'cover.png'));
  files['/cover.png'] = readFileSync(join(desk.home, 'cover.png'));
  const item = (id, type, name, file) => ({
    id,
    type,
    name,
    download_url: web + file,
    image_url: `${web}/cover.png`,
    size: 123456,
  });
  const spied = [];
  const web = await serve(context, ({ url }, response) => {
    const path = url.split('?')[0];
    if (path.startsWith('/spy')) spied.push(path);
    response.setHeader('Content-Type', path.endsWith('.png') ? 'image/png' : 'text/html');
    if (files[path]) return response.end(files[path]);
    if (path === '/page')
      return response.end(
        `<title>Bells of the world</title><meta name="description" content="How they ring, and why."><meta property="og:image" content="/cover.png">`,
      );
    const items = [item(1, 'soundpack', 'Bells', '/bells.zip'), item(2, 'theme', 'Night', '/night.zip')];
    response.end(JSON.stringify({ items: items.filter(({ type }) => url.includes(type) || !url.includes('type=')) }));
  });
  const card = new SoundCard(desk);
  const env = { ORVANE_YORN_SERVICES: JSON.stringify({ catalog: web, preview: web }) };
  const user = await User.start(desk, 'Tester', { card, env });
  const { program } = user;
  const open = async (page) => {
    await program.window('');
    await program.invoke('app:open-settings-window', { page });
    await program.window('settings');
  };
  const before = await until(() => program.run(look), 'the whole window');
  const usualAccent = await program.run(accent);

  await step('a sound pack of the catalog is downloaded, chosen and heard', async () => {
    await program.store('orvane.settings.audio.soundpackVolume', '100');
    await open('extensions');
    await lookAt(program, 'extensions-installed');
    await program.click('[role=tab]', 'Browse online');
    await program.sees('Bells', '.extension');
    await program.waitFor(() => [...document.images].every((image) => image.naturalWidth > 0));
    await program.screenshot('extensions-online');
    await program.click('.extension:first-child button', 'Download');
    await card.hearsTone(1000);
    await program.sees('Installed', '.extension:first-child');
    await program.click('.settings-nav-item', 'Sounds');
    await program.sees('Bells (imported)', '.settings-page');
    await program.screenshot('settings-sounds');
  });

  await step('a sound pack of another client is picked in a file dialog, and heard', async () => {
    const settings = '[info]\nname=Gongs\n[soundfiles]\nSPECIAL_SOUND_TEST = play("gong.wav")\n';
    zipOf(desk.home, 'Gongs', { 'settings.ini': settings, 'gong.wav': tone(1500) });
    card.forget();
    await program.click('button', 'Import TS3 / ZIP…');
    await pickFile(desk, 'Import a sound pack (TS3 / Orvane 2)', join(desk.home, 'Gongs.zip'));
    await card.hearsTone(1500);
    await program.sees('Gongs (imported)', '.settings-page');
  });

  await step('a theme from the template changes nothing until its tokens do', async () => {
    await program.click('.settings-nav-item', 'Extensions');
    await program.click('button', 'Create from template');
    await program.type('.modal input', 'My blue\uE007');
    await program.sees('My blue', '.extension.is-active');
    await program.window('');
    assert.deepEqual(await program.run(look), before);
    const { path } = await program.invoke('theme:open-folder', 'theme-my-blue');
    const css = readFileSync(join(path, 'theme.css'), 'utf8');
    writeFileSync(
      join(path, 'theme.css'),
      css
        .replace('--yorn-text: #eef1f6', '--yorn-text: rgb(1, 2, 3)')
        .replace('--settings-bg: #14161a', '--settings-bg: rgb(4, 5, 6)'),
    );
    await program.invoke('theme:set-active', 'theme-my-blue');
    await program.waitFor(() => getComputedStyle(document.querySelector('.app-shell')).color === 'rgb(1, 2, 3)');
    await program.window('settings');
    await program.screenshot('theme-in-settings');
  });

  await step('a theme that only names an accent recolours what has the accent', async () => {
    await program.click('.settings-nav-item', 'Sounds');
    await program.click('.settings-nav-item', 'Extensions');
    await program.click('[role=tab]', 'Browse online');
    await program.click('.extension:nth-child(2) button', 'Download');
    await program.sees('Installed', '.extension:nth-child(2)');
    await program.window('');
    await until(async () => (await program.run(accent)) !== usualAccent, 'another accent');
    await program.screenshot('theme-with-an-accent');
    await program.invoke('theme:set-active', '');
    await until(async () => (await program.run(accent)) === usualAccent, 'the usual look');
    assert.deepEqual(await program.run(look), before);
  });

  await step('a theme brings its own pictures and fonts', async () => {
    const css = `
      @font-face { font-family: Own; src: url('own.ttf') }
      .toolbar { background: url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/%3E") }
      .status-bar { font-family: Own; background: url("pictures/sky.png") }`;
    const font = (file) => copyFileSync(desk.run('fc-match', '-f', '%{file}', 'DejaVu Sans:fontformat=TrueType'), file);
    zipOf(desk.home, 'Own', { 'theme.css': css, 'own.ttf': font, 'pictures/sky.png': picture });
    await program.invoke('theme:import', { path: join(desk.home, 'Own.zip') });
    await program.waitFor(async () => (await document.fonts.load('12px Own'))[0]?.status === 'loaded');
    const width = async (css) => {
      const shown = getComputedStyle(document.querySelector(css)).backgroundImage;
      const image = Object.assign(new Image(), { src: shown.slice(5, -2) });
      await image.decode();
      return image.naturalWidth;
    };
    assert.deepEqual([await program.run(width, '.status-bar'), await program.run(width, '.toolbar')], [64, 9]);
    await program.screenshot('theme-with-a-picture');
    await program.invoke('theme:set-active', '');
  });

  await step('a theme calls nobody, however it writes it', async () => {
    const spy = (name) => `${web}/spy/${name}`;
    const css = `
      @import "${spy('import')}";
      @\\69mport url(${spy('escaped-import')});
      @font-face { font-family: Spy; src: url(${spy('font')}) }
      body { background: url(${spy('picture')}) }
      #root { background: \\75 R\\00006c(  '${spy('escaped-picture')}' ) }
      .app-shell { background: image-set("${spy('set')}" 1x); font-family: Spy }
      .toolbar { --picture: url("${spy('variable')}"); background: var(--picture) }
      .menu-bar { background: url(yorn-picture://localhost/chat/?${encodeURIComponent(spy('by-the-back-end'))}) }
      .side-panel { background: src("${spy('src')}") }
      .status-bar { background: url(dot.png); mask-image: url(${spy('mask')}) }`;
    zipOf(desk.home, 'Spy', { 'theme.css': css });
    await program.invoke('theme:import', { path: join(desk.home, 'Spy.zip') });
    await program.waitFor(() => getComputedStyle(document.querySelector('.status-bar')).backgroundImage !== 'none');
    await program.run((last) => fetch(last, { mode: 'no-cors' }).then(() => true), spy('last'));
    assert.deepEqual(spied, ['/spy/last']);
    await program.invoke('theme:set-active', '');
  });

  await step('a link in the chat gets a card', async () => {
    const server = await standInFor(context);
    await server.addPerson('Ann');
    await program.window('');
    desk.run('wmctrl', '-c', 'Settings');
    await noWindowTitled(desk, 'Settings');
    await user.connect(server);
    await server.act('Ann', 'sendtextmessage', { targetmode: 2, msg: `look: ${web}/page` });
    await user.openChat('Lobby');
    await program.sees('Bells of the world', '.chat-link-preview');
    await program.waitFor(() => document.querySelector('.chat-link-preview img')?.naturalWidth > 0);
    await program.screenshot('chat-link-card');
  });
});

test('a forum account shows its badges', async (context) => {
  const desk = await deskFor(context);
  picture(join(desk.home, 'badge.png'));
  const image = readFileSync(join(desk.home, 'badge.png'));
  const owned = ['Gold', 'Silver', 'Orvane Team'].map((name, index) => ({ id: index + 1, name }));
  let equipped = [1, 3];
  const web = await serve(context, (request, response) => {
    if (request.url.includes('.png')) return response.setHeader('Content-Type', 'image/png').end(image);
    let body = '';
    request.on('data', (piece) => (body += piece));
    request.on('end', () => {
      const data = JSON.stringify({
        user_id: 9,
        user_name: 'Ann',
        is_premium: true,
        email: 'ann@orvane.example',
        badges: owned,
      });
      if (!request.url.startsWith('/api/badges'))
        return response.end(JSON.stringify({ 'auth-key': 'k', data, sign: 's' }));
      const { action, badge_ids: chosen } = JSON.parse(body);
      if (action === 'equip') equipped = [...chosen, 3];
      const badges = equipped.map((id, place) => ({ ...owned[id - 1], slot: place + 1 }));
      response.end(JSON.stringify({ badges, owned, equip_max: 3 }));
    });
  });
  const server = await standInFor(context);
  const user = await User.start(desk, 'Tester', {
    env: { ORVANE_YORN_SERVICES: JSON.stringify({ forum: web, preview: web }) },
  });
  const { program } = user;
  await user.connect(server);
  const shown = async () =>
    (await server.clients()).find(({ nickname }) => nickname === 'Tester')?.properties.client_badges;

  await program.invoke('app:open-settings-window', { page: 'forum' });
  await program.window('settings');
  await program.screenshot('forum-login');
  await program.type('.forum-login input', 'ann');
  await program.type('.forum-login input[type=password]', 'secret\uE007');
  await program.sees('ann@orvane.example');
  await until(async () => (await shown()) === 'dvk=3:Orvane_Team:png,1:Gold:png', 'the badges on the server');
  await program.waitFor(() => document.querySelector('img[alt="Gold"]')?.naturalWidth > 0);
  await lookAt(program, 'forum-account');
  await program.click('button', 'Choose…');
  await program.sees('Shown badges', '.modal');
  await program.screenshot('forum-badges');
  await program.click('.badge-choice', 'Silver');
  await program.click('.modal [type=submit]');
  await until(
    async () => (await shown()) === 'dvk=3:Orvane_Team:png,1:Gold:png,2:Silver:png',
    'the new badge on the server',
  );
  await program.click('button', 'Log out');
  await until(async () => (await shown()) === '', 'no badge on the server');
});
