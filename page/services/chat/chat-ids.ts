// Chats are "server-root", "ch-7", and for a person "pm-uid-<unique id>", or "pm-12" while that is unknown.

export const SERVER_CHAT = 'server-root';

export const isPrivateChatId = (chatId: string) => chatId.startsWith('pm-');

export function isPrivateMessage(message: { channelId: string; targetMode?: number }): boolean {
  return message.targetMode === 1 || isPrivateChatId(message.channelId);
}

export function privateChatId(clientId: number | undefined, uniqueId?: string | null): string {
  return uniqueId?.trim() ? `pm-uid-${encodeURIComponent(uniqueId.trim())}` : `pm-${clientId}`;
}

export function uniqueIdOfChat(chatId: string): string | undefined {
  if (!chatId.startsWith('pm-uid-')) return undefined;
  try {
    return decodeURIComponent(chatId.slice('pm-uid-'.length)).trim() || undefined;
  } catch {
    return undefined;
  }
}

export function clientIdOfChat(chatId: string): number | undefined {
  return Number(/^pm-(\d+)$/.exec(chatId)?.[1]) || undefined;
}
