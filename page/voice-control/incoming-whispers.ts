// The user's rules and the contact book say who may whisper to them; the voice engine silences the others.
import { orvaneInvoke } from '../bridge';
import { followIncomingWhispers, incomingWhispers } from '../services/whisper/history';

export function startIncomingWhispers(): (() => void)[] {
  let told = '';
  const tell = () => {
    const rule = incomingWhispers();
    const signature = JSON.stringify(rule);
    if (signature === told) return;
    told = signature;
    orvaneInvoke('voice:set-incoming-whispers', rule).catch((error) => {
      told = '';
      console.warn('[whisper] the engine was not told who may whisper', error);
    });
  };
  tell();
  return [followIncomingWhispers(tell)];
}
