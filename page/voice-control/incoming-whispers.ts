// The user's rules and the contact book say who may whisper to them; the voice engine silences the others.
import { orvaneInvoke } from '../bridge';
import { followIncomingWhispers, incomingWhispers } from '../services/whisper/history';
import { whenChanged } from './when-changed';

export function startIncomingWhispers(): (() => void)[] {
  const send = whenChanged((rule: ReturnType<typeof incomingWhispers>) =>
    orvaneInvoke('voice:set-incoming-whispers', rule),
  );
  const tell = () => send(incomingWhispers());
  tell();
  return [followIncomingWhispers(tell)];
}
