import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { BotInfo } from '../../contract';
import { mainStore, useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { lateAnswer, settled, startConnected } from '../../testing/server';
import { press, showInEnglish } from '../../testing/views';
import { InfoPanel } from '../info/InfoPanel';
import { clock, songSubtitle, songTitle, sourceText, stationName } from './songs';

const bot: BotInfo = {
  id: 'u-5',
  name: 'DJ',
  state: 'Pausiert',
  volume: 100,
  clientId: 5,
  botDatabaseId: 9,
  playerState: 3,
  playlistId: 1,
  replayIndex: 65_000,
  bufferedIndex: 0,
  maxIndex: 180_000,
  seekable: true,
  currentTrackId: 7,
  playlist: [
    { id: 7, title: 'Bell', description: 'Evening', url: 'https://radio.example/bell', duration: 180_000 },
    { id: 8, title: '', description: '', url: 'https://stream.night-wave.example/live', duration: 0 },
  ],
};

async function show(more: Partial<BotInfo> = {}) {
  await startConnected();
  for (const command of ['bot:refresh', 'bot:seek', 'bot:set-volume', 'bot:player-action'] as const)
    backEnd.answer(command, { ...bot, ...more });
  act(() => useMainStore.setState({ selectedNodeId: bot.id, botInfo: { ...bot, ...more } }));
  showInEnglish(<InfoPanel />);
}

test('streams without a title are called by their stations', () => {
  expect([0, 65_000, 3_665_000].map(clock)).toEqual(['0:00', '1:05', '1:01:05']);
  const stations = {
    'https://stream.bigfm.de/live': 'bigFM',
    'http://breakz.rautemusik.fm': 'RauteMusik BreakZ',
    'https://stream.laut.fm/jazz': 'stream.laut.fm',
    'https://cdn.night-wave.example/x': 'Night Wave',
    'radio_one.example': 'Radio One',
  };
  for (const [address, name] of Object.entries(stations)) expect(stationName(address)).toBe(name);
  expect(songTitle({ title: 'radio.de/x', url: 'https://www.ffh.example' }, '')).toBe('Hit Radio FFH');
  expect(songTitle({ title: 'A song', url: '' }, '')).toBe('A song');
  expect(songTitle({ title: '  ', url: '' }, 'Stream')).toBe('Stream');
  const words = { ffmpeg: 'F', live: 'L', stream: 'S' };
  const file = String.raw`cid=5 path=\/ name=Evening\sbell.wav`;
  const subtitles = [
    ['via FFmpeg', 'https://www.a.example/b', 0, 'F · a.example'],
    ['', '', 0, 'L'],
    ['', 'https://a.example/b', 38_000, 'a.example'],
    [file, file, 38_000, 'Evening bell.wav'],
  ] as const;
  for (const [description, url, duration, subtitle] of subtitles)
    expect(songSubtitle({ description, url, duration }, words)).toBe(subtitle);
  expect(songTitle({ title: '', url: file }, '')).toBe('Evening bell.wav');
  expect(['https://www.a.example/b', 'FFMPEG x', '', file].map((text) => sourceText(text, 'S'))).toEqual([
    'a.example',
    'FFmpeg',
    '',
    'Evening bell.wav',
  ]);
});

test('the player seeks by the chosen step, on the server that shows', async () => {
  await show();
  expect(screen.getByText('1:05 / 3:00')).toBeTruthy();
  fireEvent.change(screen.getByLabelText('Step in seconds'), { target: { value: '' } });
  await press('10 seconds forward');
  fireEvent.change(screen.getByLabelText('Step in seconds'), { target: { value: '90' } });
  await press('90 seconds back');
  expect(backEnd.sent('bot:seek')).toEqual([
    { botId: 'u-5', botDatabaseId: 9, connectionId: 'a', position: 75_000 },
    { botId: 'u-5', botDatabaseId: 9, connectionId: 'a', position: 0 },
  ]);
});

test('quick jumps add up, and a late answer to the first does not undo the second', async () => {
  await show();
  const answers = [lateAnswer(), lateAnswer()];
  const asked = [...answers];
  backEnd.answer('bot:seek', () => asked.shift()!.ask());
  await press('10 seconds forward');
  await press('10 seconds forward');
  expect(backEnd.sent('bot:seek')).toMatchObject([{ position: 75_000 }, { position: 85_000 }]);
  answers[1].give({ ...bot, replayIndex: 85_000 });
  answers[0].give({ ...bot, replayIndex: 75_000 });
  await act(settled);
  expect(screen.getByText('1:25 / 3:00')).toBeTruthy();
});

test('the time goes on between two answers, up to the end', async () => {
  await show({ playerState: 2, replayIndex: 178_900 });
  expect(screen.getByText('2:58 / 3:00')).toBeTruthy();
  expect(await screen.findByText('3:00 / 3:00', {}, { timeout: 5000 })).toBeTruthy();
});

test('the arrow keys lead through the playlist, and the Tab key out of it', async () => {
  await show();
  backEnd.answer('bot:select-track', bot);
  const songs = screen.getAllByRole('listitem');
  expect(songs.map((song) => song.tabIndex)).toEqual([0, -1]);
  songs[0].focus();
  fireEvent.keyDown(songs[0], { key: 'ArrowDown' });
  fireEvent.keyDown(document.activeElement!, { key: 'Enter' });
  await waitFor(() => expect(backEnd.sent('bot:select-track')).toMatchObject([{ trackId: 8 }]));
  expect(fireEvent.contextMenu(songs[0])).toBe(false); // or the menu key would open the web view's own menu too
});

test('of a long playlist only the songs in sight are drawn, and the keys lead to all', async () => {
  const playlist = Array.from({ length: 3000 }, (_, id) => ({
    ...bot.playlist[0],
    id: id + 1,
    title: `Song ${id + 1}`,
  }));
  await show({ playlist, currentTrackId: 2500 });
  const songs = () => screen.getAllByRole('listitem');
  expect(songs().length).toBeLessThan(100);
  const current = songs().find((song) => song.tabIndex === 0)!;
  expect(current.textContent).toContain('Song 2500');
  act(() => current.focus());
  for (const key of ['End', 'ArrowUp']) fireEvent.keyDown(document.activeElement!, { key });
  expect(document.activeElement!.textContent).toContain('Song 2999');
});

test('the volume for everybody is sent once, when the slider is let go', async () => {
  await show();
  const slider = screen.getByLabelText<HTMLInputElement>('Volume for everybody');
  for (const value of ['120', '150']) fireEvent.input(slider, { target: { value } });
  expect(screen.getByText('150%')).toBeTruthy();
  expect(backEnd.sent('bot:set-volume')).toEqual([]);
  slider.dispatchEvent(new Event('change', { bubbles: true }));
  await waitFor(() => expect(backEnd.sent('bot:set-volume')).toMatchObject([{ volume: 150 }]));
});

test('the volume here stays at each place of its slider, so that the arrow keys lead on', async () => {
  await show();
  const slider = screen.getByLabelText<HTMLInputElement>('Volume for me');
  for (const value of ['50', '49', '48']) {
    fireEvent.change(slider, { target: { value } });
    expect(slider.value).toBe(value);
  }
});

test('a live stream has a time and no slider, and another selection ends the questions', async () => {
  await show({ seekable: false, maxIndex: 0 });
  expect(screen.getByText('Live · 1:05')).toBeTruthy();
  expect(screen.queryByLabelText('Position')).toBeNull();
  expect(screen.getByText('Night Wave')).toBeTruthy();
  act(() => useMainStore.setState({ botInfo: null }));
  expect(mainStore().botInfo).toBeNull();
});
