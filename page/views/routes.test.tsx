import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { backEnd } from '../testing/backEnd';
import { answerAsServer, lateAnswer, settled } from '../testing/server';
import { fillIn, press, showInEnglish } from '../testing/views';
import { followDrafts } from '../window/drafts';
import { queryOf, routeOf } from '../window/route';
import { viewOf } from './routes';

const describe = () => ({ mode: 'server', channelId: queryOf().get('channelId')!, initialDescription: '' }) as const;

test.each([
  ['permission-group-rename?groupId=', 'permissions:rename-group', 'New name', 'Rename'],
  ['dialog/admin-tool?mode=complaintForm&db=', 'connection:add-complaint', 'Reason', 'Submit complaint'],
  ['dialog/bot-add-song?botId=', 'bot:add-song', 'Please enter the target song URL', 'OK'],
  ['channel-description?channelId=', 'connection:edit-channel', 'Channel Description', 'Apply'],
] as const)(
  '%s…, opened on something else while a slow server answers, stays open',
  async (hash, command, field, button) => {
    const answer = lateAnswer();
    answerAsServer();
    backEnd.answer('app:get-channel-description-window-state', describe);
    backEnd.answer(command, answer.ask);
    location.hash = `${hash}7&connectionId=a`;
    await settled();
    onTestFinished(() => void (location.hash = ''));
    const View = await viewOf(routeOf());
    showInEnglish(<View />);
    await screen.findByLabelText(field);
    await act(settled);
    await fillIn(field, 'one');
    await press(button);
    await act(settled);
    expect(backEnd.sent(command)).toHaveLength(1);
    await act(async () => {
      location.hash = `${hash}8&connectionId=a`;
      await settled();
    });
    await fillIn(field, 'other');
    await act(async () => answer.give(null));
    expect(backEnd.windowOperations).not.toContain('close');
    expect(screen.getByLabelText(field)).toHaveProperty('value', 'other');
  },
);

test.each([
  ['permission-group-rename?groupId=', 'New name'],
  ['dialog/admin-tool?mode=complaintForm&db=', 'Reason', 'other'],
  ['dialog/admin-tool?mode=offlineMessageForm&uid=', 'Message', 'other'],
  ['dialog/bot-add-song?botId=', 'Please enter the target song URL'],
  ['channel-description?channelId=', 'Channel Description', 'other'],
  ['channel-edit?mode=edit&channelId=', 'Topic'],
  ['channel-edit?mode=create&parentChannelId=', 'Topic'],
])(
  '%s…: what is written waits while the window is closed or shows something else, and what is no letter until cancelled',
  async (hash, field, afterCancel = '') => {
    followDrafts();
    answerAsServer();
    backEnd.answer('app:get-channel-description-window-state', describe);
    backEnd.answer('connection:get-channel-edit-details', { name: 'Hall', topic: '', siblings: [] });
    onTestFinished(() => void (location.hash = ''));
    const open = async (id: number) => {
      await act(async () => {
        location.hash = `${hash}${id}&connectionId=a`;
        await settled();
      });
      cleanup();
      const View = await viewOf(routeOf());
      showInEnglish(<View />);
      await screen.findByLabelText(field);
      await act(settled);
      return screen.getByLabelText<HTMLInputElement>(field).value;
    };
    expect(await open(7)).toBe('');
    await fillIn(field, 'one');
    expect(await open(8)).toBe('');
    await fillIn(field, 'other');
    expect([await open(7), await open(8)]).toEqual(['one', 'other']);
    await press('Cancel');
    expect([await open(7), await open(8)]).toEqual(['one', afterCancel]);
  },
);

test.each([
  ['channel-edit?mode=edit&channelId=7&connectionId=a', 'Name'],
  ['channel-edit?mode=create&parentChannelId=7&connectionId=a', 'Name'],
])('%s: whoever opens it types on at once', async (hash, field) => {
  answerAsServer();
  backEnd.answer('connection:get-channel-edit-details', { name: 'Hall', topic: '', siblings: [] });
  location.hash = hash;
  await settled();
  onTestFinished(() => void (location.hash = ''));
  const View = await viewOf(routeOf());
  showInEnglish(<View />);
  await act(settled);
  expect(screen.getAllByLabelText(field)).toContain(document.activeElement);
});

test("another server's files begin at the top, also for a channel with the same id", async () => {
  answerAsServer();
  backEnd.answer('connection:list-channel-files', [{ name: 'docs', type: 'directory', size: 0, path: '/' }]);
  location.hash = 'channel-files?channelId=ch-1&connectionId=a';
  await settled();
  onTestFinished(() => void (location.hash = ''));
  const View = await viewOf(routeOf());
  showInEnglish(<View />);
  fireEvent.doubleClick(await screen.findByRole('option', { name: /docs/ }));
  await act(settled);
  await act(async () => {
    location.hash = 'channel-files?channelId=ch-1&connectionId=b';
    await settled();
  });
  const asked = backEnd.sent('connection:list-channel-files') as { connectionId: string; path: string }[];
  expect(asked.map(({ connectionId, path }) => connectionId + path)).toEqual(['a/', 'a/docs', 'b/']);
});
