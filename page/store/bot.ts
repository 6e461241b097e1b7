// The panel of the selected music bot.
import { orvaneInvoke } from '../bridge';
import type { BotInfo, BotPlayerAction } from '../contract';
import { get, sameConnection, set } from './access';

/** Nodes that turned out to be music bots, though the tree calls them users. */
export const knownBots = new Set<string>();

interface Named {
  botId: string;
  /** Bots of two servers can have the same id. */
  connectionId?: string;
}

async function actOnBot(act: (bot: Named) => Promise<BotInfo | null>): Promise<void> {
  const { botInfo: shown, activeConnectionId } = get();
  if (!shown) return;
  const stillHere = sameConnection();
  const botInfo = await act({ botId: shown.id, connectionId: activeConnectionId ?? undefined });
  if (!botInfo || !stillHere() || get().botInfo?.id !== shown.id) return;
  knownBots.add(shown.id);
  set({ botInfo });
}

export const botSlice = {
  botInfo: null as BotInfo | null,
  controlBot: (action: BotPlayerAction['action']) =>
    actOnBot((bot) => orvaneInvoke('bot:player-action', { ...bot, action })),
  setBotVolume: (volume: number) => actOnBot((bot) => orvaneInvoke('bot:set-volume', { ...bot, volume })),
  seekBot: (position: number) => actOnBot((bot) => orvaneInvoke('bot:seek', { ...bot, position })),
  selectBotTrack: (trackId: number) => actOnBot((bot) => orvaneInvoke('bot:select-track', { ...bot, trackId })),
  removeBotSong: (trackId: number) => actOnBot((bot) => orvaneInvoke('bot:remove-song', { ...bot, trackId })),
  refreshBot: () => actOnBot((bot) => orvaneInvoke('bot:refresh', bot)),
};
