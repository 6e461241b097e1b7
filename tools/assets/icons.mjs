// Writes the two icon sheets from icons.txt. The page's build reads there where each icon lies.
import { readFileSync, writeFileSync } from 'node:fs';

const COLUMNS = 15;

// [dark, light]
const COLOURS = {
  plain: ['#c3cad6', '#454e5e'],
  muted: ['#7d8696', '#8a93a3'],
  blue: ['#5b9bff', '#2667d6'],
  teal: ['#39d9c0', '#0b8f7d'],
  green: ['#4fd27a', '#188a45'],
  yellow: ['#f0c04e', '#b07a00'],
  orange: ['#ff9a4d', '#d05f0a'],
  red: ['#ff6474', '#d12c42'],
  violet: ['#b592ff', '#7746dc'],
};

const room = 'M4.5 2h7A3 3 0 0 1 14.5 5v4a3 3 0 0 1-3 3H7.5l-3 2.5V12a3 3 0 0 1-3-3V5a3 3 0 0 1 3-3z';
const bars = (lit) =>
  [0, 1, 2, 3]
    .map((i) => {
      const opacity = i < lit ? 1 : 0.3;
      return `<rect x="${1 + i * 4}" y="${11 - i * 3}" width="2.5" height="${3 + i * 3}" rx="1" opacity="${opacity}"/>`;
    })
    .join('');

// A lit lamp differs from a dark one in shape too, for those who can't tell the colours apart.
const DRAWINGS = {
  room: `<path d="${room}" fill="none" stroke="currentColor" stroke-width="1.3" stroke-linejoin="round"/>`,
  'room-lit': `<path d="${room}" fill-opacity=".35" stroke="currentColor" stroke-width="1.3" stroke-linejoin="round"/>`,
  lamp: '<circle cx="8" cy="8" r="4.6" fill-opacity=".22" stroke="currentColor" stroke-width="1.3"/>',
  'lamp-lit': '<circle cx="8" cy="8" r="8" opacity=".3"/><circle cx="8" cy="8" r="5.25"/>',
  ...Object.fromEntries([0, 1, 2, 3, 4].map((lit) => [`bars-${lit}`, bars(lit)])),
};

// Native menus cut an icon's content out of the sheet as text, so the colour stands inside it.
function layer(word, scheme) {
  const [name, colour = 'plain'] = word.split(':');
  const shapes =
    DRAWINGS[name] ??
    readFileSync(`node_modules/bootstrap-icons/icons/${name}.svg`, 'utf8').replace(/<\/?svg[^>]*>|\n */g, '');
  const paint = COLOURS[colour][scheme];
  return `<g fill="${paint}">${shapes.replaceAll('currentColor', paint)}</g>`;
}

function icon([name, drawing, badge], index, scheme) {
  const content = badge
    ? `<clipPath id="cut-${index}"><path d="M0 0H16V8.5A5.3 5.3 0 1 0 8.5 16H0z"/></clipPath>` +
      `<g clip-path="url(#cut-${index})">${layer(drawing, scheme)}</g>` +
      `<g transform="translate(8 8) scale(.5)">${layer(badge, scheme)}</g>`
    : layer(drawing, scheme);
  const place = `x="${16 * (index % COLUMNS)}" y="${16 * Math.floor(index / COLUMNS)}"`;
  return `<svg id="client-${name}" ${place} width="16" height="16" viewBox="0 0 16 16">${content}</svg>\n`;
}

const icons = readFileSync('tools/assets/icons.txt', 'utf8')
  .split('\n')
  .filter((line) => /^\w/.test(line))
  .map((line) => line.split(' '));

const rows = Math.ceil(icons.length / COLUMNS);
const [width, height] = [16 * COLUMNS, 16 * rows];

['sprite', 'icons-light'].forEach((file, scheme) =>
  writeFileSync(
    `resources/icons/${file}.svg`,
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">\n` +
      icons.map((words, index) => icon(words, index, scheme)).join('') +
      '</svg>\n',
  ),
);
