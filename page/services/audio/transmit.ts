// Telling the engine when to send. A release must never overtake its press, or the microphone stays open.
import { orvaneInvoke } from '../../bridge';
import type { WhisperTarget } from '../../contract';
import { orderedSender } from '../../lib/ordered-sender';
import { bindingOf } from '../keymap/hotkeys';

let backgroundCapable = false;

/** Whether the engine sees the push-to-talk key by itself, also while no window has the keyboard. */
export const isPttBackgroundCapable = () => backgroundCapable;

export const syncNativePtt = orderedSender(async (enabled: boolean) => {
  const binding = bindingOf('ptt');
  try {
    const answer = await orvaneInvoke('voice:configure-ptt', { enabled: enabled && binding !== '', binding });
    backgroundCapable = Boolean(answer?.backgroundCapable);
  } catch (error) {
    backgroundCapable = false;
    console.warn('[ptt] configure failed', error);
  }
});

export const sendPttHeld = orderedSender((held: boolean) => orvaneInvoke('voice:set-ptt-held', held));

/** Something else was let go than what holds. Without a word the engine would take the page for one that hangs. */
export const sendHoldGoesOn = () => orvaneInvoke('voice:hold-goes-on');

/** Whispers to the target until the next call; null ends it at once, a lost key when the user pauses. */
export const sendWhisper = orderedSender(async (target: WhisperTarget | 'key lost' | null) => {
  if (target === 'key lost') {
    await orvaneInvoke('voice:lose-whisper-key');
  } else if (target) {
    await orvaneInvoke('voice:start-whisper', target);
    await orvaneInvoke('voice:set-whisper-held', true);
  } else {
    await orvaneInvoke('voice:set-whisper-held', false).catch(() => {});
    await orvaneInvoke('voice:stop-whisper');
    // Stopping leaves the target in the engine's state.
    await orvaneInvoke('voice:start-whisper', null);
  }
});
