import { act, fireEvent, screen, waitFor, within } from '@testing-library/react';
import { expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled } from '../../testing/server';
import { press, showInEnglish } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import IconViewer from './IconViewer';

const isOff = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;
const chosen = () => screen.queryAllByRole('option', { selected: true }).map((it) => it.title);

async function open(query: string, ids = [5000]) {
  answerAsServer();
  backEnd.answer('icons:list', () => ({ serverUniqueId: 'home', icons: ids.map((id) => ({ id })) }));
  location.hash = `icon-viewer?${query}`;
  await settled();
  showInEnglish(
    <>
      <IconViewer />
      <ConfirmHost />
    </>,
  );
  await screen.findByTitle('Icon 5000');
}

test('picking tells the asking control, also of a built-in icon, and can be done once', async () => {
  await open('select=1&iconId=200&source=channel-7&connectionId=b');
  expect(chosen()).toEqual(['Local 200']);
  fireEvent.doubleClick(screen.getByTitle('Icon 5000'));
  await waitFor(() => expect(backEnd.sent('icons:pick')).toEqual([{ iconId: 5000, source: 'channel-7' }]));
  expect(isOff('Select')).toBe(true);
  expect(backEnd.sent('icons:list')).toEqual([{ connectionId: 'b' }]);
});

test('an uploaded icon can be picked where the server lists none', async () => {
  backEnd.answer('app:show-open-dialog', '/a.png');
  backEnd.answer('icons:upload', { iconId: 12345 });
  await open('select=1&source=channel-7');
  await press('Upload');
  await waitFor(() => expect(chosen()).toEqual(['Icon 12345']));
  await press('Select');
  expect(backEnd.sent('icons:pick')).toEqual([{ iconId: 12345, source: 'channel-7' }]);
});

test('an uploaded icon is selected and can be deleted, a built-in one never', async () => {
  const ids = [5000];
  backEnd.answer('app:show-open-dialog', '/a.png');
  backEnd.answer('icons:upload', () => ({ iconId: ids[ids.push(12345) - 1] }));
  backEnd.answer('icons:delete', () => void ids.pop());
  await open('', ids);
  fireEvent.click(screen.getByTitle('Local 200'));
  expect([chosen(), isOff('Delete')]).toEqual([[], true]);
  await press('Upload');
  await waitFor(() => expect(chosen()).toEqual(['Icon 12345']));
  await press('Delete');
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByText('Delete', { selector: 'button' }));
  await waitFor(() => expect(screen.queryByTitle('Icon 12345')).toBeNull());
  expect(backEnd.sent('icons:delete')).toEqual([{ connectionId: 'a', iconId: 12345 }]);
  await act(async () => backEnd.emit('icons:on-changed', { iconId: 1, action: 'uploaded' }));
  expect(backEnd.sent('icons:list').length).toBeGreaterThan(3);
});
