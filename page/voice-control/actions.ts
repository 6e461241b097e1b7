// What the hotkeys do, and who listens for them: the page, or the engine where it can see keys everywhere.
import { orvaneInvoke, orvaneOn } from '../bridge';
import { followBindings, globalHotkeyList, type HotkeyAction } from '../services/keymap/hotkeys';
import { hasFlag, ownNode } from '../services/tree/nodes';
import { mainStore } from '../store';
import { here, isConnected } from '../store/access';
import { RECORDING_TOGGLED } from '../store/told';
import { tell } from '../window/tell';
import { hasRoute } from '../window/windows';

async function toggleChannelCommander(): Promise<void> {
  if (!isConnected()) return;
  const enabled = !hasFlag(ownNode(mainStore().tree), 'channel-commander');
  await orvaneInvoke('connection:set-own-channel-commander', { enabled, ...here() });
}

/** Not while another server hears the user: the key silences them there. The toolbar's button fetches the microphone. */
export const isSilent = () => mainStore().voiceState.muted && !mainStore().voiceState.micElsewhereActive;

const ACTIONS: Partial<Record<HotkeyAction, () => Promise<void>>> = {
  disconnect: () => mainStore().disconnect(),
  disconnectAll: () => mainStore().disconnectAll(),
  // From what is shown: at a second press of a hand that trembles the user is still to be silent.
  toggleMute: () => mainStore().setMuted(!isSilent(), { playSound: true }),
  muteOn: () => mainStore().setMuted(true, { playSound: true }),
  muteOff: () => mainStore().setMuted(false, { playSound: true }),
  toggleDeafen: () => mainStore().toggleDeafened(),
  toggleAway: () => mainStore().toggleAway(),
  toggleRecording: async () => (hasRoute() ? tell(RECORDING_TOGGLED, null) : mainStore().toggleRecording()),
  toggleChannelCommander,
};

export function runHotkeyAction(action: HotkeyAction): void {
  ACTIONS[action]?.().catch((error) => console.warn(`[hotkeys] ${action} failed`, error));
}

let handledByEngine: HotkeyAction[] = [];

export const isHandledGlobally = (action: HotkeyAction) => handledByEngine.includes(action);

async function configure(): Promise<void> {
  const actions = globalHotkeyList();
  const answer = await orvaneInvoke('voice:configure-hotkey-actions', { actions }).catch((error) =>
    console.warn('[hotkeys] configure global actions failed', error),
  );
  handledByEngine = answer?.globalCapable ? actions.map(({ id }) => id) : [];
}

export function startGlobalHotkeys(): (() => void)[] {
  void configure();
  return [
    followBindings(configure),
    orvaneOn('voice:on-hotkey-action', ({ action }) =>
      handledByEngine.filter((id) => id === action).forEach(runHotkeyAction),
    ),
  ];
}
