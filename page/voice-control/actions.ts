// What the hotkeys do, and who listens for them: the page, or the engine where it can see keys everywhere.
import { orvaneInvoke, orvaneOn } from '../bridge';
import { t } from '../i18n';
import { followBindings, globalHotkeyList, type HotkeyAction } from '../services/keymap/hotkeys';
import { hasFlag, ownNode } from '../services/tree/nodes';
import { mainStore } from '../store';
import { here, isConnected } from '../store/access';
import { RECORDING_TOGGLED } from '../store/told';
import { isSilent } from '../store/voice';
import { tell } from '../window/tell';
import { hasRoute } from '../window/windows';

async function toggleChannelCommander(): Promise<void> {
  if (!isConnected()) return;
  const enabled = !hasFlag(ownNode(mainStore().tree), 'channel-commander');
  await orvaneInvoke('connection:set-own-channel-commander', { enabled, ...here() });
}

async function switchMicrophone(muted: boolean): Promise<void> {
  await mainStore().setMuted(muted, { playSound: true });
  // Only the main window shows it.
  if (muted && hasRoute()) mainStore().showToast(t('tray.tooltip.micMuted'));
}

const ACTIONS: Partial<Record<HotkeyAction, () => Promise<void>>> = {
  disconnect: () => mainStore().disconnect(),
  disconnectAll: () => mainStore().disconnectAll(),
  // From what is shown: at a second press of a hand that trembles the user is still to be silent.
  toggleMute: () => switchMicrophone(!isSilent(mainStore())),
  muteOn: () => switchMicrophone(true),
  muteOff: () => switchMicrophone(false),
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
