import { act, fireEvent, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, channel, client, lateAnswer, serverTree, settled } from '../../testing/server';
import { press, showInEnglish } from '../../testing/views';
import { markersOf, placeAt } from './room';
import SpatialWindow from './SpatialWindow';

test('a pointer outside of the room is at its edge', () => {
  const room = { left: 100, top: 100, width: 200, height: 200 } as DOMRect;
  expect(placeAt({ clientX: 100, clientY: 50 }, room)).toEqual({ uiX: -10, uiZ: -10 });
});

test('markers that would cover each other are spread', () => {
  const rounded = (places: [number, number][]) =>
    markersOf(places.map(([uiX, uiZ], clientId) => ({ clientId, uiX, uiZ }))).map(({ left, top }) => [
      Math.round(left),
      Math.round(top),
    ]);
  expect(rounded([[5, 5]])).toEqual([[75, 75]]);
  expect(
    rounded([
      [0, 0],
      [0, 0],
      [0, 0],
    ]),
  ).toEqual([
    [50, 34],
    [64, 58],
    [36, 58],
  ]);
  expect(
    rounded([
      [5, 5],
      [5.2, 5.1],
    ]),
  ).toEqual([
    [75, 66],
    [76, 85],
  ]);
});

test('a dragged client stays with the pointer while older answers arrive; a plugin locks the room', async () => {
  answerAsServer();
  const kim = { clientId: 2, nickname: 'Kim', uiX: 0, uiZ: 0 };
  const state = { enabled: true, pluginLocked: false, clients: [kim] };
  backEnd.answer('voice:get-spatial-state', state);
  showInEnglish(<SpatialWindow />);
  await screen.findByText('0.0 / 0.0');
  const answers = [lateAnswer(), lateAnswer()];
  const waiting = [...answers];
  backEnd.answer('voice:set-spatial-state', () => waiting.shift()!.ask());
  const room = screen.getByRole('group', { name: 'Room' });
  room.setPointerCapture = () => {};
  room.getBoundingClientRect = () => ({ left: 0, top: 0, width: 200, height: 200 }) as DOMRect;
  fireEvent(screen.getByTitle('Kim'), new MouseEvent('pointerdown', { bubbles: true }));
  for (const clientX of [150, 180])
    fireEvent(room, new MouseEvent('pointermove', { bubbles: true, clientX, clientY: 100 }));
  await act(async () => answers[0].give({ ...state, clients: [{ ...kim, uiX: 5 }] }));
  await act(settled);
  expect(screen.queryByText('8.0 / 0.0')).not.toBeNull();
  fireEvent.pointerUp(room);
  await act(async () => answers[1].give({ ...state, clients: [{ ...kim, uiX: 8 }] }));
  await act(settled);
  // The listener looks along x, so what lies there is in front of him.
  const listener = { x: 1, z: 2, yawDeg: 90 };
  const clients = [{ clientId: 2, pose: { x: 5, z: 3 } }];
  act(() => backEnd.emit('voice:on-spatial-changed', { ...state, pluginLocked: true, clients, listener }));
  expect([screen.getAllByText('Kim').length, screen.queryByText('-1.0 / -4.0')]).not.toContain(null);
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Center all' }).disabled).toBe(true);
  await press(/Kim/, 'option');
});

test('somebody new is known by the nickname alone, and the arrow keys place who is chosen', async () => {
  answerAsServer();
  const odile = { ...client(5, 'Odile'), name: '[Crew] Odile (Walking the dog)' };
  backEnd.answer('connection:get-tree', serverTree(channel(1, 'Lobby', [odile])));
  const state = { enabled: false, pluginLocked: false };
  backEnd.answer('voice:get-spatial-state', { ...state, clients: [] });
  backEnd.answer('voice:set-spatial-state', ({ clients }) => ({ ...state, clients }));
  showInEnglish(<SpatialWindow />);
  fireEvent.click(await screen.findByRole('option', { name: /Odile/ }));
  fireEvent.keyDown(screen.getByRole('group', { name: 'Room' }), { key: 'ArrowLeft' });
  await act(settled);
  expect(backEnd.sent('voice:set-spatial-state')).toEqual([
    { seed: true, clients: [{ clientId: 5, nickname: 'Odile', uiX: 0, uiZ: 0 }] },
    { clients: [{ clientId: 5, uiX: -0.5, uiZ: 0 }] },
  ]);
});

test('when a plugin lets go of the room, those who are there are placed', async () => {
  answerAsServer();
  backEnd.answer('connection:get-tree', serverTree(channel(1, 'Lobby', [client(5, 'Odile')])));
  const state = { enabled: false, pluginLocked: false, clients: [] };
  backEnd.answer('voice:get-spatial-state', { ...state, pluginLocked: true });
  backEnd.answer('voice:set-spatial-state', ({ clients }) => ({ ...state, clients }));
  showInEnglish(<SpatialWindow />);
  await act(settled);
  expect(screen.queryByTitle('Odile')).toBeNull();
  backEnd.answer('voice:get-spatial-state', state);
  act(() => backEnd.emit('voice:on-spatial-changed', state));
  await screen.findByTitle('Odile');
});

test('on a large server few rows are drawn, and whoever only walks about changes nothing', async () => {
  answerAsServer();
  const people = Array.from({ length: 1000 }, (_, at) => client(at + 5, `Person ${at}`));
  const [walker, ...others] = people;
  backEnd.answer('connection:get-tree', serverTree(channel(1, 'Lobby', people), channel(2, 'Attic', [])));
  const clients = people.map((_, at) => ({ clientId: at + 5, uiX: 0, uiZ: 0 }));
  backEnd.answer('voice:get-spatial-state', { enabled: false, pluginLocked: false, clients });
  showInEnglish(<SpatialWindow />);
  await screen.findByTitle('Person 999');
  expect(screen.getAllByRole('option').length).toBeLessThan(100);
  await act(settled);
  const asked = backEnd.sent('voice:get-spatial-state').length;
  const tree = serverTree(channel(1, 'Lobby', others), channel(2, 'Attic', [walker]));
  await act(async () => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree }));
  await act(settled);
  expect(backEnd.sent('voice:get-spatial-state')).toHaveLength(asked);
});
