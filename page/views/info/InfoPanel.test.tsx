import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ServerInfo, UserInfo } from '../../contract';
import { I18nProvider, t } from '../../i18n';
import { type MainStore, useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer } from '../../testing/server';
import { HostBanner } from './HostBanner';
import { InfoPanel } from './InfoPanel';

const show = (state: Partial<MainStore>) => act(() => useMainStore.setState(state));
const valueOf = (key: string) => screen.getByText(t(key), { selector: 'dt' }).nextElementSibling!.textContent;

beforeEach(() => {
  answerAsServer();
  show({ ...useMainStore.getInitialState(), connectionState: 'connected', activeConnectionId: 'a' });
  render([<InfoPanel key={0} />, <HostBanner key={1} />], { wrapper: I18nProvider });
});

test("a channel shows the description being edited only on that description's own server", () => {
  const channel = { id: 'ch-1', name: 'Lobby', codec: 'Opus', properties: [], moderated: false, topic: '' };
  show({
    channelInfo: { ...channel, currentClients: 3, maxClients: 'unlimited', description: 'see https://a.example' },
  });
  expect(valueOf('infoPanel.clients')).toBe(`3 / ${t('infoPanel.unlimited')}`);

  show({ channelDescriptionPreview: { channelId: 'ch-1', text: 'draft', connectionId: 'b' } });
  fireEvent.click(screen.getByRole('link'));
  expect(backEnd.sent('app:open-url-preview')).toEqual(['https://a.example']);
  show({ channelDescriptionPreview: { channelId: 'ch-1', text: 'draft', connectionId: 'a' } });
  expect(valueOf('infoPanel.description')).toBe('draft');
});

test('a topic that has to break anywhere comes in a new card: the web view would wrap it the slow way in an old one', () => {
  const channel = { id: 'ch-1', name: 'Lobby', codec: 'Opus', properties: [], moderated: false, description: '' };
  const channelInfo = { ...channel, currentClients: 3, maxClients: 'unlimited' as const };
  show({ channelInfo: { ...channelInfo, topic: 'News' } });
  const before = screen.getByRole('article');
  show({ channelInfo: { ...channelInfo, topic: 'a\u05d0'.repeat(200) } });
  expect([before.isConnected, screen.getByRole('article').matches('.yorn-breaks-anywhere')]).toEqual([false, true]);
});

test('of a long description that is slow to lay out, only as much is drawn as is in sight', () => {
  let see = () => {};
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(tell: (changes: object[]) => void) {
        see = () => act(() => tell([{ isIntersecting: true }]));
      }
      observe() {}
      disconnect() {}
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const channel = { id: 'ch-1', name: 'Lobby', codec: 'Opus', properties: [], moderated: false, topic: '' };
  const description = '\u0633'.repeat(5000);
  show({ channelInfo: { ...channel, currentClients: 3, maxClients: 'unlimited', description } });
  expect(valueOf('infoPanel.description')).toBe(`${description.slice(0, 2000)}…`);
  see();
  see();
  expect(valueOf('infoPanel.description')).toBe(description);
});

test('a client with odd values is shown, with its ping while it is in the tree', async () => {
  backEnd.answer('connection:get-client-connection-info', { pingMs: 11.6 });
  const client = { id: 'u-2', nickname: 'Ada', country: 'T1', version: 'Unbekannt', platform: 'Linux' };
  const userInfo = { ...client, badges: [], serverGroups: [] } as unknown as UserInfo;
  show({ userInfo, tree: [{ id: 'u-2', type: 'user', name: 'Ada', parentId: null }] });
  expect(valueOf('infoPanel.version')).toBe('Linux');
  await screen.findByText('12 ms');
  show({ tree: [] });
  expect(screen.queryByText('12 ms')).toBeNull();
});

test('a banner links only to the web, and goes when its picture fails', () => {
  const serverInfo = { bannerUrl: 'https://a.example/b.png', bannerLinkUrl: 'file:///etc/passwd' } as ServerInfo;
  show({ serverInfo });
  fireEvent.click(screen.getByRole('img'));
  expect(backEnd.sent('app:open-url-preview')).toEqual([]);
  fireEvent.error(screen.getByRole('img'));
  expect(screen.queryByRole('img')).toBeNull();
});
