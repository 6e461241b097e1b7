// Opening windows and looking at them, in both colour schemes and two languages.
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root, until } from './driver.mjs';

const LOOKS = [
  ['de', 'light', 'least'],
  ['en', 'dark', 'usual'],
];
// YORN_LANGUAGES='pl nl' looks at each window in these, at its least size.
const wanted = process.env.YORN_LANGUAGES?.split(' ').map((language) => [language, 'light', 'least']);
const AREAS = readdirSync(join(root, 'page/i18n/catalogs/en')).map((file) => file.replace('.json', ''));

/**
 * What a user would stumble over: nothing to see, a control without a name, a catalog key in place of its text, a view
 * too wide.
 */
function flaws(areas) {
  const scope = document.querySelector('.modal') ?? document.body;
  // Not by `labels`: the web view aborts now and then when it frees such a list.
  const labelOf = (it) => it.closest('label') ?? (it.id && document.querySelector(`label[for="${CSS.escape(it.id)}"]`));
  const nameOf = (it) => it.ariaLabel || labelOf(it)?.textContent || (it.matches('button') && it.textContent);
  const scrollsSideways = (it) => getComputedStyle(it).overflowX === 'auto' && it.scrollWidth > it.clientWidth + 1;
  const isSound = (word) => word === 'whisper.received';
  const isKey = (word) => /^\w+(\.[\w-]+)+$/.test(word) && areas.includes(word.split('.')[0]) && !isSound(word);
  return [
    ...(/\p{L}{3}/u.test(scope.innerText) ? [] : ['nothing to see']),
    ...[...scope.querySelectorAll('button, input:not([hidden]), select')]
      .filter((it) => !nameOf(it))
      .map((it) => it.outerHTML),
    ...scope.innerText.split(/\s+/).filter(isKey),
    ...[...scope.querySelectorAll('div:not([role=log], [role=tablist])')]
      .filter(scrollsSideways)
      .map((it) => `too wide: ${it.className}`),
  ];
}

/** In the page: texts that stand out too little from what is behind them. Gradients and pictures are left out. */
function faintTexts() {
  // "rgb(1, 2, 3)", "rgba(1, 2, 3, 0.5)" or "color(srgb 0.1 0.2 0.3 / 0.5)"
  const colour = (written) => {
    const [r, g, b, alpha = 1] = written.match(/[\d.e-]+/g).map(Number);
    return written.startsWith('color') ? [r * 255, g * 255, b * 255, alpha] : [r, g, b, alpha];
  };
  const over = ([r, g, b, alpha], below) => [r, g, b].map((part, at) => part * alpha + below[at] * (1 - alpha));
  const ancestors = (it) => (it ? [...ancestors(it.parentElement), it] : []);
  // A name may stand beside the dot that it belongs to.
  const standsBeside = (it) => {
    const [own, dot] = [it, it.parentElement].map((one) => one.getBoundingClientRect());
    const isApart =
      Math.max(own.top - dot.bottom, dot.top - own.bottom, own.left - dot.right, dot.left - own.right) > -1;
    return getComputedStyle(it).position === 'absolute' && isApart;
  };
  const behind = (it) =>
    ancestors(it)
      .filter((one) => one !== it.parentElement || !standsBeside(it))
      .reduce((below, one) => over(colour(getComputedStyle(one).backgroundColor), below), [255, 255, 255]);
  const light = (parts) => {
    const [r, g, b] = parts.map((part) => (part <= 10 ? part / 3294 : ((part / 255 + 0.055) / 1.055) ** 2.4));
    return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05;
  };
  const isMuted = (it) => it.closest(':disabled, [aria-disabled=true], [aria-hidden=true], .is-disabled');
  const isClear = (it) => ancestors(it).every((one) => getComputedStyle(one).opacity === '1');
  const texts = document.createTreeWalker(document.querySelector('.modal') ?? document.body, NodeFilter.SHOW_TEXT);
  const found = new Set();
  while (texts.nextNode()) {
    const { parentElement: it, data } = texts.currentNode;
    if (!/[\p{L}\p{N}]/u.test(data) || it.getClientRects().length === 0 || isMuted(it) || !isClear(it)) continue;
    const below = behind(it);
    const [one, other] = [light(over(colour(getComputedStyle(it).color), below)), light(below)].sort((a, b) => b - a);
    if (one / other < 4.5) found.add(`${(one / other).toFixed(2)} ${it.className || it.tagName}: ${data.slice(0, 20)}`);
  }
  return [...found];
}

export const isBlue = ([red, green, blue]) => blue > 180 && red < 90 && green < 90;

/** In the page: what somebody's video tile shows in its middle; nothing until there is a picture. */
export function colourOf(name) {
  const tile = [...document.querySelectorAll('.video-tile')].find((it) => it.innerText.includes(name));
  const picture = tile?.querySelector('video, canvas'); // the own screen's is a canvas
  if (!(picture?.videoWidth ?? picture?.width)) return null;
  const context = Object.assign(document.createElement('canvas'), { width: 10, height: 10 }).getContext('2d');
  context.drawImage(picture, 0, 0, 10, 10);
  return [...context.getImageData(5, 5, 1, 1).data.slice(0, 3)];
}

/** All windows are drawn anew by it, so only where it changes something. */
async function showIn(program, scheme) {
  const isShown = (wanted) => document.documentElement.dataset.theme === wanted;
  if (await program.run(isShown, scheme)) return;
  await program.store('orvane.settings.appearance.theme', scheme);
  await program.waitFor(isShown, scheme);
}

/**
 * With the window's sizes, { least, usual }, the first look is at its least size. There most flaws show, so the second
 * one is only for those who want the pictures.
 */
export async function lookAt(program, name, sizes) {
  await program.waitFor(() => !document.querySelector('.yorn-spinner'));
  for (const [language, scheme, size] of wanted ?? (sizes && !process.env.YORN_WINDOWS ? LOOKS.slice(0, 1) : LOOKS)) {
    if (sizes) await resize(program, sizes[size].width, sizes[size].height);
    await program.invoke('app:sync-application-language', { language });
    await showIn(program, scheme);
    await program.waitFor((code) => document.documentElement.lang === code, language);
    await program.screenshot(`${name}-${language}-${scheme}`);
    assert.deepEqual(await program.run(flaws, AREAS), [], `${name} in "${language}"`);
  }
  for (const scheme of ['light', 'dark']) {
    await showIn(program, scheme);
    assert.deepEqual(await program.run(faintTexts), [], `${name}, ${scheme}`);
  }
}

export async function resize(program, width, height) {
  // A window that has only just opened may get its first size after this one.
  await until(async () => {
    await program.invoke('app:resize-current-window', { width, height });
    return program.run((wanted) => new Promise((done) => setTimeout(() => done(innerWidth === wanted), 100)), width);
  }, `the width ${width}`);
}

export async function open(program, route, command, payload = {}) {
  await program.window('');
  await program.invoke(command, payload);
  await program.window(route);
}

export const openDialog = (program, view, params = {}) =>
  open(program, `dialog/${view}`, 'app:open-dialog-window', { view, params });
