// Microphone, speakers, being away and whispering.
import type { MainStore } from '.';
import { orvaneAsk, orvaneInvoke } from '../bridge';
import type { ConnectionTabInfo, Visit, VoiceState, WhisperTarget } from '../contract';
import { t } from '../i18n';
import { writeSetting } from '../lib/settings';
import { sendPttHeld, syncNativePtt } from '../services/audio/transmit';
import { AWAY_MESSAGE_KEY } from '../services/chat/message-presets';
import { loadWhisperLists } from '../services/whisper/lists';
import { get, here, isShown, set, tabOf } from './access';
import { pushLocalEvent, showToast } from './event-log';
import { playSound } from './sounds';

const UNTIL_ASKED: VoiceState = {
  muted: false,
  deafened: false,
  inputDeviceId: 'default',
  outputDeviceId: 'default',
  voiceActivation: false,
  pushToTalk: true,
  pttHeld: false,
  activationThreshold: 50,
  micElsewhereActive: false,
  nativeVoice: true,
  whisperHeld: false,
};

export const voiceSlice = {
  voiceState: UNTIL_ASKED,
  /** A text is the away message. */
  away: false as boolean | string,

  setMuted,
  setDeafened,
  setAway,
  setWhisper,
  toggleAway: (): Promise<void> => setAway(get().away === false),
  toggleMuted: (): Promise<void> => setMuted(!isSilent(get()) && !fetchesFrom(get()), { playSound: true }),
  toggleDeafened: (): Promise<void> => setDeafened(!get().voiceState.deafened),

  async setVoiceMode(enabled: boolean, pushToTalk: boolean, threshold: number): Promise<void> {
    // The settings window and the next start apply what is stored.
    writeSetting('orvane.settings.audio.voiceActivation', enabled);
    writeSetting('orvane.settings.audio.pushToTalk', pushToTalk);
    writeSetting('orvane.settings.audio.activationThreshold', threshold);
    await orvaneInvoke('voice:set-voice-activation', { enabled, pushToTalk, threshold });
    const mode = { voiceActivation: enabled, pushToTalk, activationThreshold: threshold };
    await refreshVoiceState({ ...mode, pttHeld: false, ...(pushToTalk && { muted: false }) });
    await syncNativePtt(pushToTalk);
  },
};

/** Whose people hear the user, or will when the server is back. */
export const microphoneTab = ({ connections }: MainStore) =>
  connections.find(({ microphone }) => microphone === 'on' || microphone === 'powerless');

/** The same while they look at another server. */
export function tabElsewhere(state: MainStore): ConnectionTabInfo | undefined {
  const tab = microphoneTab(state);
  return tab?.id === state.activeConnectionId ? undefined : tab;
}

/** Whether the microphone's key opens it. While another server hears the user, it silences them there. */
export const isSilent = (state: MainStore): boolean =>
  state.voiceState.muted && tabElsewhere(state)?.state !== 'connected';

/** From where a click on the microphone brings it to the server in view. */
export const fetchesFrom = (state: MainStore): ConnectionTabInfo | undefined =>
  state.voiceState.muted && !state.voiceState.whisperHeld ? tabElsewhere(state) : undefined;

const reachesNobody = ({ clientIds, channelIds }: WhisperTarget) => clientIds?.length === 0 && channelIds?.length === 0;

export function whisperTitle(target: WhisperTarget): string {
  const name = target.nickname || target.label;
  if (!name) return t('toolbar.whisperActive');
  return reachesNobody(target) ? t('whisper.unheard', { name }) : t('toolbar.whisperActiveTarget', { name });
}

/** Why nobody hears a user who hasn't muted; the device may lack as well. */
export function whyUnheard(state: MainStore): string {
  const { whisperHeld, whisperTarget } = state.voiceState;
  if (whisperHeld) return whisperTarget && reachesNobody(whisperTarget) ? whisperTitle(whisperTarget) : '';
  const shown = tabOf(state.activeConnectionId);
  if (shown?.microphone === 'waits') return t('log.microphoneWaits');
  const tab = microphoneTab(state) ?? (state.voiceState.muted ? undefined : shown);
  if (tab && tab.state !== 'connected') return t('toolbar.noServer', { server: tab.label });
  return tab?.microphone === 'powerless' ? t('toolbar.noTalkPower') : '';
}

/** Below it, open speech would be taken for unheard. */
export function endPastNotice(state: MainStore): void {
  const { uiToast, away, activeConnectionId } = state;
  const isPast =
    (uiToast === t('away.silent') && away === false) ||
    (uiToast === t('log.microphoneWaits') && tabOf(activeConnectionId)?.microphone !== 'waits');
  if (isPast) set({ uiToast: null });
}

async function setDeafened(deafened: boolean): Promise<void> {
  if (!deafened && get().away !== false) return;
  await orvaneInvoke('voice:set-deafened', deafened);
  void playSound(deafened ? 'sound.muted' : 'sound.activated');
  await refreshVoiceState({ deafened });
}

function patchVoiceState(patch: Partial<VoiceState>): void {
  set({ voiceState: { ...get().voiceState, ...patch } });
}

/** `expected` stands in when the engine does not answer. */
export async function refreshVoiceState(expected: Partial<VoiceState> = {}): Promise<void> {
  const voiceState = await orvaneAsk('voice:on-state-changed', ['voice:get-state']).catch(() => null);
  if (voiceState) set({ voiceState });
  else if (voiceState === null) patchVoiceState(expected);
}

async function setMuted(muted: boolean, options: { playSound?: boolean } = {}): Promise<void> {
  set({ uiToast: null }); // it may say who heard the user until now
  if (get().voiceState.pushToTalk && !options.playSound) {
    await sendPttHeld(!muted);
    return refreshVoiceState({ pttHeld: !muted });
  }
  await orvaneInvoke('voice:set-muted', muted);
  await refreshVoiceState({ muted });
  // Whoever is away here can only go on speaking elsewhere.
  if (!muted && get().away !== false && isSilent(get())) showToast(t('away.silent'));
  else if (options.playSound) void playSound(muted ? 'microphone.muted' : 'microphone.activated');
}

let newestAway = 0;

/** On all servers, or on the one that was shown when the user began with it. */
async function setAway(
  value: boolean | string,
  { all, at = here() }: { all?: boolean; at?: Visit } = {},
): Promise<void> {
  const mine = ++newestAway;
  const message = typeof value === 'string' ? value.trim() : '';
  await orvaneInvoke('connection:set-away', { away: value !== false, message, all, ...(!all && at) });
  if (message) writeSetting(AWAY_MESSAGE_KEY, message);
  // A slow server's answer may come after the user is back.
  if (mine === newestAway && isShown(at)) set({ away: message || value !== false });
  await refreshVoiceState();
}

/** Whispers to the target from now on; null ends the whisper that is shown. */
async function setWhisper(target: WhisperTarget | null): Promise<void> {
  set({ uiToast: null });
  if (target) await orvaneInvoke('voice:start-whisper', target);
  await (target ? orvaneInvoke('voice:set-whisper-held', true) : orvaneInvoke('voice:stop-whisper'));
  await refreshVoiceState({ whisperTarget: target, whisperHeld: target !== null });
}

/** Why a list is empty stands in the page's own lists. */
export function takeWhisperError({ code, message }: { code: string; message?: string }): void {
  const list = loadWhisperLists().find(({ id }) => id === get().voiceState.whisperTarget?.listId);
  const hasTargets = Boolean(list?.targets.length);
  const emptyBecause =
    list?.targetMode === 'groups' ? 'whisperLists.groupsNote' : hasTargets && 'event.whisperNobodyThere';
  const text = code === 'list_empty' ? t(emptyBecause || 'event.whisperListEmpty') : message;
  if (text) pushLocalEvent(text, 'warn');
}
