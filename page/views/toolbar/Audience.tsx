import './toolbar.css';
import type { WhisperTarget } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { useDeviceFault } from '../../services/audio/device-faults';
import { type MainStore, mainStore, useMainStore } from '../../store';
import { pushError } from '../../store/event-log';
import { lacksTalkPower } from '../../store/voice';
import { Button } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';

export function whisperTitle({ nickname, label, clientIds, channelIds }: WhisperTarget, t: Translate): string {
  const name = nickname || label;
  if (!name) return t('toolbar.whisperActive');
  const isUnheard = clientIds?.length === 0 && channelIds?.length === 0;
  return isUnheard ? t('whisper.unheard', { name }) : t('toolbar.whisperActiveTarget', { name });
}

/** Where the user is heard, or will be, while they look at another server. */
export const serverElsewhere = ({ connections, voiceState }: MainStore) =>
  connections.find(({ id }) => voiceState.muted && voiceState.micElsewhereActive && id === voiceState.micConnectionId);

/**
 * Who hears the user, unless it is the channel in view. A whisper that was begun in a menu goes on until its sign ends
 * it, also while it reaches nobody; a key ends its own.
 */
export function Audience() {
  const { t } = useI18n();
  const { whisperHeld, whisperTarget: target, muted } = useMainStore((state) => state.voiceState);
  const elsewhere = useMainStore(serverElsewhere);
  const isUnheard = useMainStore(lacksTalkPower);
  const isSilent = useDeviceFault('input') !== '' || (muted && !elsewhere);
  if (!whisperHeld || !target) {
    const key = elsewhere?.state === 'connected' ? 'toolbar.heardElsewhere' : 'toolbar.micOnElsewhere';
    const text = elsewhere ? t(key, { server: elsewhere.label }) : isUnheard && t('toolbar.noTalkPower');
    return text && <span className="toolbar-elsewhere yorn-ellipsis">{text}</span>;
  }
  const hasKey = Boolean(target.listId);
  return (
    <Button
      className="toolbar-whisper"
      title={hasKey ? undefined : t('whisper.stop')}
      disabled={hasKey}
      onClick={() => mainStore().setWhisper(null).catch(pushError)}
    >
      <SpriteIcon id="client-whisper" />
      <span className="yorn-ellipsis">{isSilent ? t('whisper.silent') : whisperTitle(target, t)}</span>
      {!hasKey && <span aria-hidden>×</span>}
    </Button>
  );
}
