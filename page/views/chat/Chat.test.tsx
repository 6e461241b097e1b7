import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatMessage, TreeNode } from '../../contract';
import { I18nProvider, t } from '../../i18n';
import { type MainStore, mainStore, useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { lateAnswer } from '../../testing/server';
import { ConfirmHost } from '../../ui/confirm';
import { Chat } from './Chat';

const me: TreeNode = { id: 'u-1', type: 'user', name: 'Me', parentId: 'ch-4', flags: ['self'] };
const tree: TreeNode[] = [{ id: 'ch-4', type: 'channel', name: 'Lobby', parentId: null, children: [me] }];

const said = (minute: number, text: string, more?: Partial<ChatMessage>): ChatMessage => ({
  id: text,
  channelId: 'ch-4',
  timestamp: minute * 60_000,
  author: 'Ann',
  text,
  ...more,
});

function show(chatId: string, more?: Partial<MainStore>) {
  const connection = { connectionState: 'connected', activeConnectionId: 'c1', tree } as const;
  useMainStore.setState({
    ...useMainStore.getInitialState(),
    ...connection,
    chatTabs: [chatId],
    activeChatChannelId: chatId,
    ...more,
  });
  render(
    <I18nProvider>
      <Chat />
      <ConfirmHost />
    </I18nProvider>,
  );
  return screen.getByRole<HTMLTextAreaElement>('textbox');
}

afterEach(() => void vi.useRealTimers());

test('messages of one author are grouped for five minutes, until a system line comes between', () => {
  const chatMessages = [
    said(0, 'a'),
    said(4, 'b'),
    said(10, 'c'),
    said(10, 'left', { system: true }),
    said(10, 'd'),
    said(10, 'e', { author: 'Bob' }),
    said(10, 'other', { connectionId: 'c2' }),
  ];
  show('ch-4', { chatMessages });
  const shown = [...document.querySelectorAll<HTMLElement>('.chat-msg')];
  expect(shown.map((it) => it.dataset.chatMessageId + (it.matches('.is-grouped') ? '+' : '')).join()).toBe(
    'a,b+,c,d,e',
  );
});

test('a long chat draws its end, earlier messages as the reader scrolls up, and all to select them', async () => {
  show('ch-4', { chatMessages: Array.from({ length: 250 }, (_, at) => said(0, `m${at}`)) });
  const firstDrawn = () => document.querySelector('.chat-msg-body')!.textContent;
  expect(firstDrawn()).toBe('m150');
  fireEvent.scroll(screen.getByRole('log'), { target: { scrollTop: 0 } });
  expect(firstDrawn()).toBe('m50');
  backEnd.answer('context-menu:show', 'chat.selectAll');
  fireEvent.contextMenu(screen.getByRole('log'));
  await waitFor(() => expect(String(getSelection())).toMatch(/m0m1.*m249/));
});

test('whoever reads further up stays there, is told of new messages, and goes on to their own', async () => {
  const chatMessages = Array.from({ length: 250 }, (_, at) => said(0, `m${at}`));
  show('ch-4', { chatMessages });
  const list = screen.getByRole('log');
  Object.defineProperties(list, { scrollHeight: { value: 9000 }, clientHeight: { value: 500 } });
  const scrollTo = (scrollTop: number) => fireEvent.scroll(list, { target: { scrollTop } });
  const come = (message: ChatMessage) => {
    chatMessages.push(message);
    act(() => useMainStore.setState({ chatMessages: [...chatMessages] }));
    return [list.scrollTop, document.querySelector('.chat-msg-body')!.textContent];
  };
  scrollTo(8500);
  scrollTo(4000);
  expect(come(said(1, 'new'))).toEqual([4000, 'm150']);
  await userEvent.click(screen.getByText('Neue Nachrichten ↓'));
  expect(list.scrollTop).toBe(9000);
  expect(screen.queryByText('Neue Nachrichten ↓')).toBeNull();
  scrollTo(4000);
  expect(come(said(2, 'mine', { own: true }))[0]).toBe(9000);
});

test('of long messages fewer are drawn at once', () => {
  const letters = 'x'.repeat(8000);
  show('ch-4', { chatMessages: Array.from({ length: 50 }, (_, at) => said(0, `${at}${letters}`)) });
  expect(document.querySelectorAll('.chat-msg-body')).toHaveLength(6);
});

test('Enter sends, but not with Shift or while composing, and a refused message is offered beside the field', async () => {
  const field = show('ch-4');
  await userEvent.type(field, '*a*{Shift>}{Enter}{/Shift}b');
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  expect(backEnd.sent('chat:send-message')).toEqual([]);
  await userEvent.keyboard('{Enter}');
  expect(backEnd.calls.filter(({ channel }) => channel.includes('send')).map(({ payload }) => payload)).toEqual([
    { channelId: 'ch-4', text: '[i]a[/i]\nb', connectionId: 'c1' },
  ]);
  expect(field.value).toBe('');

  backEnd.answer('chat:send-message', () => Promise.reject(new Error('flood')));
  await userEvent.keyboard('again{Enter}');
  await screen.findByText(t('common.notSent', { text: 'again' }));
  expect(field.value).toBe('');
});

test('messages that did not go out wait beside the one that is being written, in their order', async () => {
  const answers = [lateAnswer(), lateAnswer(), lateAnswer()];
  const field = show('ch-4');
  for (const [at, text] of ['one', 'two', 'three'].entries()) {
    backEnd.answer('chat:send-message', answers[at].ask);
    await userEvent.type(field, `${text}{Enter}`);
  }
  await userEvent.type(field, 'four');
  for (const answer of answers) await act(async () => answer.give(Promise.reject(new Error('gone'))));
  expect(field.value).toBe('four');
  await userEvent.click(screen.getByText(t('common.takeUp')));
  expect([field.value, document.activeElement]).toEqual(['one\ntwo\nthree\nfour', field]);
  expect(screen.queryByText(t('common.takeUp'))).toBeNull();
});

test('what was begun on an earlier visit is no beginning of the next words', async () => {
  const tab = { id: 'c1', label: 'Home', address: 'home.test', state: 'connected' } as const;
  await userEvent.type(show('pm-uid-Kim', { connections: [{ ...tab, visit: 1 }] }), 'leave me al');
  act(() => useMainStore.setState({ connections: [{ ...tab, visit: 2 }] }));
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  await userEvent.type(field, 'thank you');
  expect(field.value).toBe('thank you');
  screen.getByText(t('common.notSent', { text: 'leave me al' }));
});

test('each chat has a draft of its own', async () => {
  const written = () => screen.getByRole<HTMLTextAreaElement>('textbox').value;
  await userEvent.type(show('pm-7', { chatTabs: ['ch-4', 'pm-7'] }), 'for you alone');
  act(() => useMainStore.setState({ activeChatChannelId: 'ch-4' }));
  expect(written()).toBe('');
  act(() => useMainStore.setState({ activeConnectionId: 'c2', activeChatChannelId: 'pm-7' }));
  await userEvent.keyboard(', and nobody on a server that comes to the front by itself');
  expect(written()).toBe('');
  act(() => useMainStore.setState({ activeConnectionId: 'c1' }));
  act(() => mainStore().callToWrite());
  await userEvent.keyboard('!');
  expect(written()).toBe('for you alone!');
});

test('a private partner hears of typing every two and a half seconds at most', () => {
  vi.useFakeTimers();
  const field = show('pm-7');
  for (const value of [' ', 'a', 'ab', 'abc', 'abcd']) {
    fireEvent.change(field, { target: { value } });
    vi.advanceTimersByTime(1000);
  }
  expect(backEnd.sent('connection:send-private-chat-status')).toMatchObject(
    Array(2).fill({ channelId: 'pm-7', status: 'composing' }),
  );
});

test('formatting wraps the selection and keeps it selected', async () => {
  const field = show('ch-4');
  await userEvent.type(field, 'one two');
  field.setSelectionRange(4, 7);
  await userEvent.click(screen.getByLabelText(t('chat.format.title')));
  await userEvent.click(screen.getByLabelText(t('chat.format.style.b')));
  expect([field.value, field.selectionStart, field.selectionEnd]).toEqual(['one [b]two[/b]', 7, 10]);
  expect(document.activeElement).toBe(field);
});

test('a pasted picture goes into the own channel, and its link to the chat it was pasted in, whatever is shown by then', async () => {
  backEnd.answer('chat:upload-image', () => {
    act(() => useMainStore.setState({ activeChatChannelId: 'ch-4', activeConnectionId: 'c2' }));
    return { cid: 4, path: '/', name: 'a.gif', size: 2 };
  });
  const picture = { type: 'image/gif', arrayBuffer: async () => Uint8Array.of(1, 2) };
  fireEvent.paste(show('pm-7'), { clipboardData: { files: [picture] } });
  const text = '[url=ts3file://server?channel=4&path=%2F&filename=a.gif&isDir=0&size=2]📷 a.gif[/url]';
  await waitFor(() =>
    expect(backEnd.sent('chat:send-message')).toEqual([{ channelId: 'pm-7', text, connectionId: 'c1' }]),
  );
  expect(backEnd.sent('chat:upload-image')).toEqual([
    { channelId: 'ch-4', connectionId: 'c1', data: { __bytes: [1, 2] } },
  ]);
});

test('a picture for a channel that the user is not in is not even uploaded', async () => {
  const field = show('ch-9');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: t('chat.attachImage') }).disabled).toBe(true);
  const picture = { type: 'image/gif', arrayBuffer: async () => Uint8Array.of(1) };
  fireEvent.paste(field, { clipboardData: { files: [picture] } });
  await waitFor(() => expect(mainStore().eventLog[0]?.text).toContain(t('chat.notInChannel')));
  expect(backEnd.sent('chat:upload-image')).toEqual([]);
});

test('a copied picture is sent, for which the web view has no file; addresses of files are not', async () => {
  backEnd.answer('chat:upload-image', { cid: 4, path: '/', name: 'a.png', size: 2 });
  const item = (type: string, byte: number) => ({
    types: [type],
    getType: async () => ({ type, arrayBuffer: async () => Uint8Array.of(byte) }),
  });
  const read = vi
    .fn()
    .mockResolvedValueOnce([item('text/uri-list', 1)])
    .mockResolvedValue([item('image/png', 2)]);
  vi.stubGlobal('navigator', { ...navigator, clipboard: { read } });
  const field = show('ch-4');
  for (const text of ['', '', 'words']) fireEvent.paste(field, { clipboardData: { files: [], getData: () => text } });
  await waitFor(() => expect(backEnd.sent('chat:send-message')).toHaveLength(1));
  expect(backEnd.sent('chat:upload-image')).toMatchObject([{ data: { __bytes: [2] } }]);
  expect(read).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});

test('of several photos that are dropped on the chat each is sent, in their order', async () => {
  let count = 0;
  backEnd.answer('chat:upload-image', () => ({ cid: 4, path: '/', name: `${++count}.gif`, size: 1 }));
  const photo = (byte: number) => ({ type: 'image/gif', size: 1, arrayBuffer: async () => Uint8Array.of(byte) });
  const files = [photo(1), { type: 'text/plain', size: 1 }, photo(2), photo(3)];
  fireEvent.drop(show('ch-4'), { dataTransfer: { files, types: ['Files'] } });
  await waitFor(() => expect(backEnd.sent('chat:send-message')).toHaveLength(3));
  const sent = backEnd.sent('chat:upload-image') as { data: { __bytes: number[] } }[];
  expect(sent.map(({ data }) => data.__bytes)).toEqual([[1], [2], [3]]);
});

test('six pictures that are dropped at once go out only after a question', async () => {
  backEnd.answer('chat:upload-image', { cid: 4, path: '/', name: 'a.gif', size: 1 });
  const photo = { type: 'image/gif', size: 1, arrayBuffer: async () => Uint8Array.of(1) };
  const field = show('ch-4');
  for (const [answer, sent] of [
    [t('common.cancel'), 0],
    [t('common.ok'), 6],
  ] as const) {
    fireEvent.drop(field, { dataTransfer: { files: Array(6).fill(photo), types: ['Files'] } });
    await userEvent.click(await screen.findByRole('button', { name: answer }));
    await waitFor(() => expect(backEnd.sent('chat:send-message')).toHaveLength(sent));
    expect(screen.queryByRole('alertdialog')).toBeNull();
  }
});

test('a picture that is pasted while another one is on its way follows it', async () => {
  const first = lateAnswer();
  backEnd.answer('chat:upload-image', first.ask);
  const field = show('ch-4');
  for (const byte of [1, 2])
    fireEvent.paste(field, {
      clipboardData: { files: [{ type: 'image/gif', arrayBuffer: async () => Uint8Array.of(byte) }] },
    });
  await waitFor(() => expect(backEnd.sent('chat:upload-image')).toHaveLength(1));
  backEnd.answer('chat:upload-image', { cid: 4, path: '/', name: 'b.gif', size: 1 });
  await act(async () => first.give(null));
  await waitFor(() => expect(backEnd.sent('chat:send-message')).toHaveLength(1));
});

test('a link opens the preview window, and a channel message is deleted after a question', async () => {
  show('ch-4', { chatMessages: [said(3, '[url=http://a/]here[/url]')] });
  expect(fireEvent.click(screen.getByText('here'))).toBe(false);
  expect(backEnd.sent('app:open-url-preview')).toEqual(['http://a/']);
  backEnd.answer('context-menu:show', ({ items }) => items.find((item: any) => item.id === 'chat.openLink').id);
  fireEvent.contextMenu(screen.getByText('here'));
  await waitFor(() => expect(backEnd.sent('app:open-external')).toEqual(['http://a/']));

  backEnd.answer('context-menu:show', 'chat.deleteMessage');
  // As the menu key does, on the message that the arrow keys have led to.
  screen.getByRole('log').focus();
  await userEvent.keyboard('{ArrowRight}');
  fireEvent.contextMenu(document.activeElement!);
  await userEvent.click(await screen.findByRole('button', { name: t('common.delete') }));
  expect(backEnd.sent('chat:delete-channel-message')).toEqual([
    { channelId: 'ch-4', timestamp: 180_000, password: '', connectionId: 'c1' },
  ]);
});

test('a double click on the cross of a chat leaves the next one, which nobody has read', async () => {
  show('pm-7', { chatTabs: ['server-root', 'pm-7', 'pm-8'], unreadChatTabs: ['pm-8'] });
  for (const detail of [1, 2]) fireEvent.click(document.querySelector('.chat-tab .yorn-icon-btn')!, { detail });
  expect(mainStore().chatTabs).toEqual(['server-root', 'pm-8']);
});
