import { create } from 'zustand';
import { filesIn, orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { isPrivateChatId } from '../../services/chat/chat-ids';
import { linkToUpload } from '../../services/chat-text/channel-images';
import { IMAGE_NAME } from '../../services/chat-text/links';
import { ownChannelId } from '../../services/tree/nodes';
import { mainStore } from '../../store';
import { here, isConnected, sameConnection } from '../../store/access';
import { labelOf } from '../../store/chat';
import { serverLeft } from '../../store/endings';
import { pushError } from '../../store/event-log';
import { askConfirm } from '../../ui/confirm';

export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

export const useUpload = create(() => ({ running: false }));

const isImage = (file: string | File) =>
  typeof file === 'string' ? IMAGE_NAME.test(file) : IMAGE_TYPES.includes(file.type);

export const imagesAmong = (files: FileList | null) => [...(files ?? [])].filter(isImage);
export const imagesDroppedIn = (data: DataTransfer) => filesIn(data).filter(isImage);

/** Where a server would give a message to the sender's own channel, none goes out from the chat of another one. */
export function isOfOtherChannel(chatId: string | null | undefined): boolean {
  const { tree, serverInfo } = mainStore();
  const own = ownChannelId(tree);
  return Boolean(!serverInfo?.keepsConversations && chatId?.startsWith('ch-') && own && own !== chatId);
}

/**
 * A copied picture, such as a screenshot, for which the web view has no file. Addresses of files don't count: a site in
 * the preview window may have put them there.
 */
export async function copiedImage(): Promise<Blob | undefined> {
  for (const item of await navigator.clipboard.read()) {
    const type = IMAGE_TYPES.find((type) => item.types.includes(type));
    if (type) return item.getType(type);
  }
}

const MOST_UNASKED = 5;

/** Dropped or pasted at once. A whole folder may still have been marked. */
export async function sendImages(images: (File | string)[]): Promise<void> {
  const { activeChatChannelId: chat } = mainStore();
  if (images.length > MOST_UNASKED) {
    const message = t('chat.sendImages', { count: images.length, name: labelOf(mainStore(), chat ?? '') });
    const isWanted = await askConfirm({ title: t('chat.send'), message, danger: true, signal: serverLeft() });
    if (!isWanted || chat !== mainStore().activeChatChannelId) return;
  }
  for (const image of images) void sendImage(image);
}

/** One after the other, as they were chosen. */
let upToNow: Promise<unknown> = Promise.resolve();

/** Stores the picture among a channel's files and links to it in the chat that was shown when it was chosen. */
export async function sendImage(chosen: Blob | string | Promise<Blob | undefined>): Promise<void> {
  const { activeChatChannelId: chatId, tree, serverInfo } = mainStore();
  const at = here(); // the user may look at another server meanwhile
  const channelId = chatId?.startsWith('ch-') ? chatId : ownChannelId(tree);
  if (!isConnected() || !chatId || !channelId) return;

  const stillHere = sameConnection();
  const send = async () => {
    const file = await chosen;
    if (!file) return;
    // Its link would be refused, and the picture stay among the files of a channel that the user isn't in.
    if (stillHere() && isOfOtherChannel(chatId)) throw new Error(t('chat.notInChannel'));
    const image = typeof file === 'string' ? { filePath: file } : { data: new Uint8Array(await file.arrayBuffer()) };
    const { cid, path, name, size = 0 } = await orvaneInvoke('chat:upload-image', { channelId, ...at, ...image });
    const text = linkToUpload({ cid: Number(cid), path, name, size }, serverInfo?.address);
    await orvaneInvoke('chat:send-message', { channelId: chatId, text, ...at });
    if (isPrivateChatId(chatId)) mainStore().pushLocalEvent(t('chat.imageIsInChannel'));
  };
  const mine = upToNow.then(send).catch((error) => pushError(`${t('chat.imageUploadFailed')}: ${errorText(error)}`));
  upToNow = mine;
  useUpload.setState({ running: true });
  await mine;
  if (upToNow === mine) useUpload.setState({ running: false });
}
