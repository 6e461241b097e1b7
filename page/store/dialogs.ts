// Which dialogs are open. Most have a window of their own, and their flag is set only in that window.
import { orvaneSend } from '../bridge';
import {
  currentDialogRoute,
  type DialogParams,
  hasRoute,
  openDialogWindow,
  relayToMainWindow,
} from '../window/windows';
import { get, set } from './access';

export interface ClientTarget {
  clientId: number;
  nickname: string;
}

export interface AdminTool {
  mode: string;
  targetDatabaseId?: number;
  targetChannelId?: number;
  targetUid?: string;
  targetName?: string;
}

const closed = {
  connectDialogOpen: false,
  bookmarkDialogOpen: false,
  whisperListsDialogOpen: false,
  contactsDialogOpen: false,
  banListOpen: false,
  clientDbListOpen: false,
  privilegeKeyManagerOpen: false,
  privilegeKeyUseOpen: false,
  aboutOpen: false,
  changelogOpen: false,
  inviteFriendOpen: false,
  problemReportOpen: false,
  featureRequestOpen: false,
  spatial3dOpen: false,
  serverConnectionInfoOpen: false,
  queryManageOpen: false,
  echoTestOpen: false,
  echoTestActive: false,
  bookmarkFocusId: null as string | null,
  contactsDialogFocusUniqueId: null as string | null,
  inviteFriendChannelId: null as string | null,
  adminTool: null as AdminTool | null,
  clientConnectionInfoTarget: null as ClientTarget | null,
  channelDescriptionPreview: null as { channelId: string; text: string; connectionId?: string } | null,
  unreadOfflineMessages: 0,
  /** Servers that ask for a privilege key, one for each connection. */
  privilegeKeyPrompts: [] as { connectionId: string; serverName: string }[],
};
type Dialogs = typeof closed;

/** What says that a dialog window is open; it closes when that falls. */
export const DIALOG_FLAGS = {
  favorites: 'bookmarkDialogOpen',
  contacts: 'contactsDialogOpen',
  'ban-list': 'banListOpen',
  'admin-tool': 'adminTool',
  'client-db': 'clientDbListOpen',
  'privilege-keys': 'privilegeKeyManagerOpen',
  'privilege-key-use': 'privilegeKeyUseOpen',
  about: 'aboutOpen',
  changelog: 'changelogOpen',
  'invite-friend': 'inviteFriendOpen',
  'problem-report': 'problemReportOpen',
  'feature-request': 'featureRequestOpen',
  'spatial-3d': 'spatial3dOpen',
  'server-connection-info': 'serverConnectionInfoOpen',
  'client-connection-info': 'clientConnectionInfoTarget',
  'query-manage': 'queryManageOpen',
} satisfies Record<string, keyof Dialogs>;
export type StoreDialog = keyof typeof DIALOG_FLAGS;
export const isStoreDialog = (view: string): view is StoreDialog => Object.hasOwn(DIALOG_FLAGS, view);

function setDialog(
  view: StoreDialog,
  value: boolean | object | null,
  params?: DialogParams,
  focus?: Partial<Dialogs>,
): void {
  if (value && currentDialogRoute()?.view !== view) void openDialogWindow(view, params);
  else set({ [DIALOG_FLAGS[view]]: value, ...focus });
}

const opener =
  (view: StoreDialog) =>
  (open: boolean): void =>
    setDialog(view, open);

const openerWithFocus =
  (view: StoreDialog, param: string, field: keyof Dialogs) =>
  (open: boolean, id?: string | null): void =>
    setDialog(view, open, { [param]: id }, { [field]: (open && id) || null });

function setMainWindowDialog(flag: 'whisperListsDialogOpen' | 'echoTestOpen', open: boolean): void {
  if (!open || !hasRoute()) return set({ [flag]: open });
  relayToMainWindow({ kind: 'dialog', flag });
  orvaneSend('app:focus-main-window');
}

export const dialogsSlice = {
  ...closed,
  setBookmarkDialogOpen: openerWithFocus('favorites', 'focus', 'bookmarkFocusId'),
  setContactsDialogOpen: openerWithFocus('contacts', 'focus', 'contactsDialogFocusUniqueId'),
  setInviteFriendOpen: openerWithFocus('invite-friend', 'channel', 'inviteFriendChannelId'),
  setBanListOpen: opener('ban-list'),
  setClientDbListOpen: opener('client-db'),
  setPrivilegeKeyManagerOpen: opener('privilege-keys'),
  setPrivilegeKeyUseOpen: opener('privilege-key-use'),
  setAboutOpen: opener('about'),
  setChangelogOpen: opener('changelog'),
  setProblemReportOpen: opener('problem-report'),
  setFeatureRequestOpen: opener('feature-request'),
  setSpatial3dOpen: opener('spatial-3d'),
  setServerConnectionInfoOpen: opener('server-connection-info'),
  setQueryManageOpen: opener('query-manage'),

  setAdminTool(tool: AdminTool | null): void {
    const { mode, targetDatabaseId: db, targetChannelId: cid, targetUid: uid, targetName: name } = tool ?? {};
    setDialog('admin-tool', tool, { mode, db, cid, uid, name });
  },
  setClientConnectionInfoTarget(target: ClientTarget | null): void {
    setDialog('client-connection-info', target, { ...target });
  },
  setConnectDialogOpen: (connectDialogOpen: boolean): void => set({ connectDialogOpen }),
  setWhisperListsDialogOpen: (open: boolean): void => setMainWindowDialog('whisperListsDialogOpen', open),
  setEchoTestOpen(open: boolean): void {
    setMainWindowDialog('echoTestOpen', open);
    if (!open) set({ echoTestActive: false });
  },
  setEchoTestActive: (echoTestActive: boolean): void => set({ echoTestActive }),
  setUnreadOfflineMessages: (count: number): void => set({ unreadOfflineMessages: Math.max(0, count) }),
  setChannelDescriptionPreview(channelId: string | null | undefined, text: string | null, connectionId?: string): void {
    set({ channelDescriptionPreview: channelId && text !== null ? { channelId, text, connectionId } : null });
  },
  dismissPrivilegeKeyPrompt(connectionId: string): void {
    set({ privilegeKeyPrompts: get().privilegeKeyPrompts.filter((asking) => asking.connectionId !== connectionId) });
  },
};

export function takePrivilegeKeyRequest({ connectionId, serverName }: Dialogs['privilegeKeyPrompts'][number]): void {
  get().dismissPrivilegeKeyPrompt(connectionId);
  set({ privilegeKeyPrompts: [...get().privilegeKeyPrompts, { connectionId, serverName }] });
}

/** In a dialog's own window: opens it on what the window's query names. */
export function openDialogFromQuery(view: StoreDialog, query: URLSearchParams): void {
  const text = (name: string) => query.get(name) || undefined;
  const number = (name: string) => (Number.isFinite(Number(text(name))) ? Number(text(name)) : undefined);
  const clientId = number('clientId');
  const withQuery: Partial<Record<StoreDialog, Partial<Dialogs>>> = {
    favorites: { bookmarkFocusId: query.get('focus') },
    contacts: { contactsDialogFocusUniqueId: query.get('focus') },
    'invite-friend': { inviteFriendChannelId: query.get('channel') },
    'admin-tool': {
      adminTool: {
        mode: text('mode') ?? 'complaints',
        targetDatabaseId: number('db'),
        targetChannelId: number('cid'),
        targetUid: text('uid'),
        targetName: text('name'),
      },
    },
    'client-connection-info': {
      clientConnectionInfoTarget: clientId ? { clientId, nickname: text('nickname') ?? '' } : null,
    },
  };
  set({ [DIALOG_FLAGS[view]]: true, ...withQuery[view] });
}
