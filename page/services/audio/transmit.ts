// Telling the engine when to send. A release must never overtake its press, or the microphone stays open.
import { orvaneInvoke } from '../../bridge';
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
