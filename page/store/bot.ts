// The panel of the selected music bot.
import { orvaneInvoke } from '../bridge';
import type { BotInfo, BotPlayerAction } from '../contract';
import { get, sameConnection, set } from './access';

/** Nodes that turned out to be music bots, though the tree calls them users. */
export const knownBots = new Set<string>();

async function actOnBot(act: (botId: string) => Promise<BotInfo | null>): Promise<void> {
  const botId = get().botInfo?.id;
  if (!botId) return;
  const stillHere = sameConnection();
  const botInfo = await act(botId);
  if (!botInfo || !stillHere() || get().botInfo?.id !== botId) return;
  knownBots.add(botId);
  set({ botInfo });
}

export const botSlice = {
  botInfo: null as BotInfo | null,
  controlBot: (action: BotPlayerAction['action']) =>
    actOnBot((botId) => orvaneInvoke('bot:player-action', { botId, action })),
  setBotVolume: (volume: number) => actOnBot((botId) => orvaneInvoke('bot:set-volume', { botId, volume })),
  seekBot: (position: number) => actOnBot((botId) => orvaneInvoke('bot:seek', { botId, position })),
  selectBotTrack: (trackId: number) => actOnBot((botId) => orvaneInvoke('bot:select-track', { botId, trackId })),
  removeBotSong: (trackId: number) => actOnBot((botId) => orvaneInvoke('bot:remove-song', { botId, trackId })),
  refreshBot: () => actOnBot((botId) => orvaneInvoke('bot:refresh', botId)),
};
