// The panel of the selected music bot.
import { orvaneInvoke } from '../bridge';
import type { BotInfo, BotPlayerAction, Visit } from '../contract';
import { get, here, sameConnection, set } from './access';

/** Nodes that turned out to be music bots, though the tree calls them users. */
export const knownBots = new Set<string>();

interface Named extends Visit {
  botId: string;
  botDatabaseId?: number;
}

/** Its client's number passes to others, so it goes by that of the server's database too. */
export const named = ({ id: botId, botDatabaseId }: BotInfo): Named => ({
  botId,
  botDatabaseId: botDatabaseId || undefined,
  ...here(),
});

let newestAct = 0;

/** An answer shows the player as it was after that act, so only the newest act's counts. */
async function actOnBot(act: (bot: Named) => Promise<BotInfo | null>): Promise<void> {
  const { botInfo: shown } = get();
  if (!shown) return;
  const mine = ++newestAct;
  const stillHere = sameConnection();
  const answer = await act(named(shown));
  const now = get().botInfo;
  if (!answer || mine !== newestAct || !stillHere() || now?.id !== shown.id) return;
  knownBots.add(shown.id);
  // The same songs stay the same list, so that hundreds of them aren't drawn again every few seconds.
  const isSameList = JSON.stringify(answer.playlist) === JSON.stringify(now.playlist);
  set({ botInfo: isSameList ? { ...answer, playlist: now.playlist } : answer });
}

export const botSlice = {
  botInfo: null as BotInfo | null,
  controlBot: (action: BotPlayerAction['action']) =>
    actOnBot((bot) => orvaneInvoke('bot:player-action', { ...bot, action })),
  setBotVolume: (volume: number) => actOnBot((bot) => orvaneInvoke('bot:set-volume', { ...bot, volume })),
  seekBot(position: number) {
    // Whoever jumps again at once goes on from there.
    const { botInfo } = get();
    if (botInfo) set({ botInfo: { ...botInfo, replayIndex: position } });
    return actOnBot((bot) => orvaneInvoke('bot:seek', { ...bot, position }));
  },
  selectBotTrack: (trackId: number) => actOnBot((bot) => orvaneInvoke('bot:select-track', { ...bot, trackId })),
  removeBotSong: (trackId: number) => actOnBot((bot) => orvaneInvoke('bot:remove-song', { ...bot, trackId })),
  refreshBot: () => actOnBot((bot) => orvaneInvoke('bot:refresh', bot)),
};
