// One thread serves all windows. Whatever reads a text of others takes time in proportion to its length.
import { URL as NativeUrl } from 'node:url';
import { expect, test, vi } from 'vitest';
import { readDescription } from './media/peer/description';
import { isHighlighted } from './services/chat/highlight';
import { takeChannelImages } from './services/chat-text/channel-images';
import { highlightCode } from './services/chat-text/code';
import { addressesIn, parseClientLink, tagBareLinks } from './services/chat-text/links';
import { markdownToBbcode } from './services/chat-text/markdown';
import { parseBbcode } from './services/chat-text/parse';
import { withFallbacks } from './services/icons/server-icons';
import { initials } from './ui/texts';
import { BEFORE_KEY, parseLogLine } from './views/admin-tools/log-lines';
import { songSubtitle, songTitle, stationName } from './views/bot/songs';
import { parseLog } from './views/client-log/lines';
import { wrapping } from './lib/wrapping';

vi.stubGlobal('URL', NativeUrl); // the stand-in of this document takes its time

const READERS: Record<string, (text: string) => unknown> = {
  addressesIn,
  initials: (text) => initials(text, { nickname: true }),
  isHighlighted: (text) => isHighlighted(text, ['word'], 'Kim'),
  highlightCode: (text) => highlightCode(text, 'javascript'),
  markdownToBbcode,
  parseBbcode,
  parseClientLink: (text) => parseClientLink(`client://${text}`),
  parseLog,
  parseLogLine: (text) => parseLogLine(`[2024-05-01 12:00:00.123][INFO] ${text}`),
  readDescription: (text) => {
    try {
      return readDescription(`v=0\r\nm=video 9 UDP 120\r\na=fmtp:120 ${text}\r\na=${text}\r\n`);
    } catch {
      return undefined;
    }
  },
  songs: (text) => [
    stationName(text),
    songTitle({ title: text, url: text }, ''),
    songSubtitle({ description: text, url: text }, { ffmpeg: '', live: '', stream: '' }),
  ],
  splitAtKeys: (text) => text.split(BEFORE_KEY),
  tagBareLinks,
  takeChannelImages,
  withFallbacks,
  wrapping,
};

const PIECES = [
  ...[' ', '\t', '\n', 'a', '.', '-', '(', '[', '=', '`', '*', '_', '\\[', 'א', '🙂', '_a', ' a', 'a=', ' .'],
  ...['**a', '~~a', '__a ', '`a', '```', '> ', '[b]', '[/b]', '[url=client:', '[url=client://1/a~b]', '[url]', '[x]('],
  ...[
    'https://',
    'https://a ',
    'https://a)',
    'ts3image://a?',
    'client://',
    'server ',
    'verbinde ',
    'a/',
    '?a',
    '&amp;',
  ],
];

/** The processor's time for it, in microseconds. */
function effort(name: string, text: string): number {
  const began = process.cpuUsage();
  READERS[name](text);
  const { user, system } = process.cpuUsage(began); // only their sum is exact
  return user + system;
}

test.each(Object.keys(READERS))(
  '%s reads ten times as much of any repeated piece in some ten times the time',
  (name) => {
    const slow = PIECES.find((piece) => {
      const [short, long] = [10_000, 100_000].map((length) => piece.repeat(length / piece.length));
      // A slow or busy machine needs longer for both; where the time grows with the square, it is a hundred times as long.
      return [1, 2, 3, 4, 5].every(() => {
        const time = effort(name, long);
        return time > 100_000 && time > 40 * Math.min(effort(name, short), effort(name, short));
      });
    });
    expect(slow).toBeUndefined();
  },
);
