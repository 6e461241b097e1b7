import { create } from 'zustand';
import { orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { linkToUpload } from '../../services/chat-text/channel-images';
import { shrinkImage } from '../../services/chat-text/shrink';
import { ownChannelId } from '../../services/tree/nodes';
import { mainStore } from '../../store';
import { isConnected, sameConnection } from '../../store/access';
import { pushError } from '../../store/event-log';

export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

export const useUpload = create(() => ({ running: false }));

export const imageAmong = (files: FileList | null) => [...(files ?? [])].find(({ type }) => IMAGE_TYPES.includes(type));

/** Stores the picture among a channel's files and links to it in the chat that was shown when it was chosen. */
export async function sendImage(file: Blob): Promise<void> {
  const { activeChatChannelId: chatId, tree, serverInfo } = mainStore();
  const channelId = chatId?.startsWith('ch-') ? chatId : ownChannelId(tree);
  if (!isConnected() || !chatId || !channelId || useUpload.getState().running) return;
  const stillHere = sameConnection();
  useUpload.setState({ running: true });
  try {
    const data = new Uint8Array(await (await shrinkImage(file)).arrayBuffer());
    if (!stillHere()) return;
    const { cid, path, name, size = data.length } = await orvaneInvoke('chat:upload-image', { channelId, data });
    const text = linkToUpload({ cid: Number(cid), path, name, size }, serverInfo?.address);
    if (stillHere()) await orvaneInvoke('chat:send-message', { channelId: chatId, text });
  } catch (error) {
    pushError(`${t('chat.imageUploadFailed')}: ${errorText(error)}`);
  } finally {
    useUpload.setState({ running: false });
  }
}
