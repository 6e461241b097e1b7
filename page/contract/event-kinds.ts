/** What the user has switches for. The place in this list is the number in a switch's key. */
export const EVENT_KINDS = [
  'poke',
  'poke-sent',
  'chat',
  'chat-sent',
  'view-enter',
  'view-enter-channel',
  'moved-kicked',
  'server-message',
  'server-closed',
  'connecting',
  'connected',
] as const;
