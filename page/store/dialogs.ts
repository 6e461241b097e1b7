// The dialogs inside the main window. Those with a window of their own are in window/dialogs.ts.
import type { MainStore } from '.';
import { orvaneSend } from '../bridge';
import type { ChannelDescriptionPreviewEvent } from '../contract';
import { tell } from '../window/tell';
import { hasChannelTree, hasRoute } from '../window/windows';
import { get, isOfActiveConnection, set } from './access';
import { DIALOG_ASKED } from './told';

function showInMainWindow(request: Partial<MainStore>): void {
  if (!hasRoute()) return set(request);
  tell(DIALOG_ASKED, request);
  orvaneSend('app:focus-main-window');
}

/** For a dialog about somebody: beside the tree where there is one. */
export const showRequest = (request: Partial<MainStore>): void =>
  hasChannelTree() ? set(request) : showInMainWindow(request);

export const dialogsSlice = {
  whisperListsDialogOpen: false,
  echoTestOpen: false,
  echoTestActive: false,
  channelDescriptionPreview: null as { channelId: string; text: string; connectionId?: string } | null,
  /** Servers that ask for a privilege key, one for each connection. */
  privilegeKeyPrompts: [] as { connectionId: string; serverName: string }[],

  setWhisperListsDialogOpen: (whisperListsDialogOpen: boolean): void =>
    whisperListsDialogOpen ? showInMainWindow({ whisperListsDialogOpen }) : set({ whisperListsDialogOpen }),
  setEchoTestOpen: (echoTestOpen: boolean): void =>
    echoTestOpen ? showInMainWindow({ echoTestOpen }) : set({ echoTestOpen, echoTestActive: false }),
  setEchoTestActive: (echoTestActive: boolean): void => set({ echoTestActive }),
  setChannelDescriptionPreview(channelId: string | null | undefined, text: string | null, connectionId?: string): void {
    set({ channelDescriptionPreview: channelId && text !== null ? { channelId, text, connectionId } : null });
  },
  dismissPrivilegeKeyPrompt(connectionId: string): void {
    set({ privilegeKeyPrompts: get().privilegeKeyPrompts.filter((asking) => asking.connectionId !== connectionId) });
  },
};

export function takePrivilegeKeyRequest(asking: { connectionId: string; serverName: string }): void {
  get().dismissPrivilegeKeyPrompt(asking.connectionId);
  set({ privilegeKeyPrompts: [...get().privilegeKeyPrompts, asking] });
}

/** What somebody types in the description editor shows in the channel's own info panel. */
export function takeDescriptionPreview({ channelId, description, connectionId }: ChannelDescriptionPreviewEvent): void {
  get().setChannelDescriptionPreview(channelId, description, connectionId);
  if (isOfActiveConnection({ connectionId })) void get().selectNode(channelId, 'channel', false);
}
