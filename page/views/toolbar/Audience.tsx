import './toolbar.css';
import { useI18n } from '../../i18n';
import { useDeviceFault } from '../../services/audio/device-faults';
import { mainStore, useMainStore } from '../../store';
import { pushError } from '../../store/event-log';
import { isSilent, tabElsewhere, whisperTitle, whyUnheard } from '../../store/voice';
import { Button } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';

/**
 * Who hears the user, unless it is the channel in view. A whisper that was begun in a menu goes on until its sign ends
 * it, also while it reaches nobody; a key ends its own.
 */
export function Audience() {
  const { t } = useI18n();
  const { whisperHeld, whisperTarget: target } = useMainStore((state) => state.voiceState);
  const elsewhere = useMainStore(tabElsewhere);
  const why = useMainStore(whyUnheard);
  const fault = useDeviceFault('input');
  const isMuted = useMainStore(isSilent) && !why;
  if (!whisperHeld || !target) {
    const text = why || (elsewhere && !fault && t('toolbar.heardElsewhere', { server: elsewhere.label }));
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
      <span className="yorn-ellipsis">{fault || isMuted ? t('whisper.silent') : whisperTitle(target)}</span>
      {!hasKey && <span aria-hidden>×</span>}
    </Button>
  );
}
