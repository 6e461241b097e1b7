// Filling the store, and the events that keep it up to date.
import { orvaneInvoke, orvaneOn, orvaneSend } from '../bridge';
import type { EventArgument, EventChannel } from '../contract';
import { onLanguageChanged, t } from '../i18n';
import { CLIENT_AUDIO_PREFIX } from '../services/audio/client-audio';
import { storeSightings } from '../services/contacts/contacts';
import { onTold } from '../window/tell';
import { isMainWindow } from '../window/windows';
import { get, isOfActiveConnection, sameConnection, set, subscribe } from './access';
import { applyConnectUrl, BOOKMARKS_CHANGED_KEY, connectStartupBookmarks } from './bookmarks';
import { applyInBackground, recomputeClientAudio } from './client-audio';
import {
  loadActiveConnection,
  refreshTabs,
  reloadActiveConnectionUi,
  statusTextOf,
  takeDisconnectNotice,
  takeServerInfo,
  takeSnapshot,
  takeState,
} from './connection';
import { takeDescriptionPreview, takePrivilegeKeyRequest } from './dialogs';
import { pushError, pushLocalEvent, showToast, takeEventLogEntry } from './event-log';
import { loadForumIdentity, takeForumIdentity } from './forum';
import { goTo } from './go-to';
import { hear, hearMissed, takePrivateChatStatus } from './incoming';
import { followChats, followLog } from './kept';
import { useMediaPanel } from './media-panel';
import { takeUnreadOfflineMessages } from './offline-messages';
import { loadRecordingState, tellOfRescuedRecordings } from './recording';
import { takeChannelInfo, takeUserInfo } from './selection';
import {
  CHAT_BEGUN,
  CONTACT_MUTED,
  CONTACTS_LOOKED_AT,
  DIALOG_ASKED,
  LED_TO,
  LOGGED,
  NODE_CHOSEN,
  OFFLINE_MESSAGES_COUNTED,
  RECORDING_TOGGLED,
} from './told';
import { brokenOff, takeTransfer } from './transfers';
import { takeTalking, takeTree } from './tree';
import { followUnread, shareUnread } from './unread';
import { endPastNotice, refreshVoiceState, takeWhisperError } from './voice';

const PREWARM_MS = 1500;
/** Whoever writes looks at the words. */
const NOTICE_MS = 10_000;
let following = false;
let listening = false;
let logging = false;

export const startSlice = {
  /** A large server's tree comes ten times a second, and all windows share one thread: most do without. */
  followsTree: true,

  /** Every window that shows something of the store calls it when it starts. */
  async bootstrap({ followsTree = true } = {}): Promise<void> {
    set({ followsTree });
    if (!listening) listen();
    listening = true;
    set({ statusText: statusTextOf(get().connectionState) });
    await Promise.allSettled([reloadActiveConnectionUi(), loadForumIdentity(), get().reloadBookmarks()]);
    if (!isMainWindow()) return;
    void hearMissed(); // also when the user has turned to another server meanwhile
    void tellOfRescuedRecordings();
    await Promise.allSettled([warnOfMissingParts(), loadRecordingState()]);
    await applyConnectUrl(await takePendingLink());
    await connectStartupBookmarks();
  },
};

/** The back end doesn't keep these lines, so the main window listens for them before it starts anything else. */
export function followEventLog(): void {
  if (logging) return;
  logging = true;
  orvaneOn('connection:on-event-log', takeEventLogEntry);
  followLog();
}

const takePendingLink = () => orvaneInvoke('app:get-pending-connect-url').catch(() => null);

async function warnOfMissingParts(): Promise<void> {
  const status = await orvaneInvoke('native:get-status').catch(() => null);
  if (status?.connectionUsable === false) pushLocalEvent(t('event.connectionUnavailable'), 'warn');
  else if (status?.audioUsable === false) pushLocalEvent(t('event.audioFallback'), 'warn');
}

function onActive<C extends EventChannel>(channel: C, take: (argument: EventArgument<C>) => void): void {
  orvaneOn(channel, (argument) => isOfActiveConnection(argument) && take(argument));
}

/** What every window needs: its talk keys work, and say where they lead. */
function followConnections(): void {
  if (following) return;
  following = true;
  orvaneOn('connection:on-connections-changed', (snapshot) => {
    const stillHere = sameConnection();
    takeSnapshot(snapshot);
    if (!stillHere() && listening) void loadActiveConnection();
  });
  // These come with the name of their connection around them, or bare.
  onActive('connection:on-state-changed', (event) => takeState(typeof event === 'string' ? event : event.state));
  onActive('voice:on-state-changed', (voiceState) => set({ voiceState }));
  orvaneOn('voice:on-notice', ({ message, level }) => {
    if (isMainWindow()) pushLocalEvent(message, level);
    showToast(message, NOTICE_MS);
  });
  subscribe((now, before) => {
    if (now.connections !== before.connections || now.away !== before.away) endPastNotice(now);
  });
}

/** For a window that shows nothing of the store. */
export async function loadConnections(): Promise<void> {
  followConnections();
  await Promise.all([refreshTabs(['connection:list']), refreshVoiceState()]);
}

function listen(): void {
  followConnections();
  if (get().followsTree)
    onActive('connection:on-tree-changed', (event) => takeTree('tree' in event ? event.tree : event));
  onActive('connection:on-server-info-changed', (event) =>
    takeServerInfo('serverInfo' in event ? event.serverInfo : event),
  );
  onActive('connection:on-talking-changed', takeTalking);
  orvaneOn('connection:on-file-transfer-progress', takeTransfer);
  orvaneOn('forum:on-identity-changed', takeForumIdentity);
  onLanguageChanged(() => set({ statusText: statusTextOf(get().connectionState) }));
  window.addEventListener(
    'storage',
    ({ key }) => key?.startsWith(CLIENT_AUDIO_PREFIX) && recomputeClientAudio({ anew: true }),
  );
  window.addEventListener('storage', ({ key }) => {
    if (key === BOOKMARKS_CHANGED_KEY)
      get()
        .reloadBookmarks()
        .catch(() => {});
  });
  if (isMainWindow()) listenInMainWindow();
  else if (get().followsTree) followUnread();
}

function listenInMainWindow(): void {
  onActive('connection:on-channel-info-changed', (event) =>
    takeChannelInfo('channelInfo' in event ? event.channelInfo : event),
  );
  onActive('connection:on-user-info-changed', (event) => takeUserInfo('userInfo' in event ? event.userInfo : event));
  orvaneOn('connection:on-own-stream-viewers-changed', ({ connectionId, viewers }) =>
    useMediaPanel.getState().setViewers(connectionId ?? get().activeConnectionId ?? '', viewers ?? []),
  );
  const inBackground = (event: { connectionId?: string }) =>
    isOfActiveConnection(event) ? undefined : event.connectionId;
  orvaneOn('connection:on-tree-changed', (event) => {
    const id = 'tree' in event && inBackground(event);
    if (id) applyInBackground(id, { tree: event.tree });
  });
  orvaneOn('connection:on-server-info-changed', (event) => {
    const id = 'serverInfo' in event && inBackground(event);
    if (id) applyInBackground(id, { serverUid: event.serverInfo?.uniqueId });
  });
  subscribe(shareUnread);
  followChats();
  onActive('connection:on-private-chat-status', takePrivateChatStatus);
  followEventLog();
  orvaneOn('chat:on-message', hear);
  orvaneOn('connection:on-poke', hear);
  orvaneOn('connection:on-privilege-key-requested', takePrivilegeKeyRequest);
  orvaneOn('connection:on-disconnect-notice', takeDisconnectNotice);
  orvaneOn('voice:on-whisper-error', takeWhisperError);
  orvaneOn('app:on-channel-description-preview', takeDescriptionPreview);
  orvaneOn('app:on-channel-description-preview-cleared', () => get().setChannelDescriptionPreview(null, null));
  // From the tray, while the window may be hidden.
  orvaneOn('app:on-disconnect-wanted', ({ connectionId }) => {
    if (brokenOff(connectionId)) orvaneSend('app:focus-main-window');
    get().disconnect(connectionId).catch(pushError);
  });
  // The back end also keeps the link, for a page that was not yet listening.
  orvaneOn('app:on-connect-url', (link) => link?.address && takePendingLink().then(() => applyConnectUrl(link)));
  onTold(OFFLINE_MESSAGES_COUNTED, takeUnreadOfflineMessages);
  onTold(LOGGED, ({ text, level }) => pushLocalEvent(text, level));
  onTold(LED_TO, ({ connectionId, aim }) => void goTo(connectionId, aim));
  onTold(RECORDING_TOGGLED, () => void get().toggleRecording());
  onTold(CONTACTS_LOOKED_AT, storeSightings);
  onTold(CONTACT_MUTED, ({ uniqueId, muted }) => get().applyContactLocalMute(uniqueId, muted));
  onTold(DIALOG_ASKED, set);
  onTold(
    NODE_CHOSEN,
    (node) => isOfActiveConnection(node) && void get().selectNode(node.id, node.type, node.turnsChat),
  );
  onTold(CHAT_BEGUN, (chat) => isOfActiveConnection(chat) && void get().beginChat(chat.id, chat.label));

  // A new window holds all others up for some frames. That is felt least now, while no server is busy in them.
  const prewarmSoon = () => setTimeout(() => orvaneSend('app:prewarm-poke-window'), PREWARM_MS);
  prewarmSoon();
  const stop = subscribe(({ connectionState }) => {
    if (connectionState !== 'connected') return;
    stop();
    prewarmSoon();
  });
}
