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

test.each(Object.keys(READERS))('%s reads 100 KB of any repeated piece at once', (name) => {
  const slow = PIECES.filter((piece) => {
    const text = piece.repeat(100_000 / piece.length);
    // The processor's time, and the best of some tries: the machine may be busy.
    return [1, 2, 3].every(() => {
      const began = process.cpuUsage();
      READERS[name](text);
      return process.cpuUsage(began).user > 100_000;
    });
  });
  expect(slow).toEqual([]);
});
