import { useState, useSyncExternalStore } from 'react';
import { t } from '../../i18n';
import { displayBinding, talkKeyHint } from '../../services/keymap/shown';
import { readFlag } from '../../lib/settings';
import { useKeyCapture } from '../../lib/use-key-capture';
import { audioKey } from '../../services/audio/preferences';
import { syncNativePtt } from '../../services/audio/transmit';
import {
  actionWith,
  bindingOf,
  type Bindings,
  DEFAULT_BINDINGS,
  followBindings,
  type HotkeyAction,
  readBindings,
  writeBindings,
} from '../../services/keymap/hotkeys';
import { followWhisperLists, whisperListWith } from '../../services/whisper/lists';
import { classes } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';

export function saveBindings(bindings: Bindings): void {
  const pttBefore = bindingOf('ptt');
  writeBindings({ ...DEFAULT_BINDINGS, ...bindings });
  if (bindingOf('ptt') !== pttBefore) void syncNativePtt(readFlag(audioKey('pushToTalk'), false));
}

interface Props {
  action: HotkeyAction;
  label: string;
  icon?: string;
}

/** Shows an action's binding; pressed, it takes the next key or mouse button as the new one. */
export function HotkeyRow({ action, label, icon }: Props) {
  const [capturing, setCapturing] = useState(false);
  const binding = useSyncExternalStore(followBindings, () => bindingOf(action));
  const other = useSyncExternalStore(followBindings, () => actionWith(binding, action));
  const list = useSyncExternalStore(followWhisperLists, () => whisperListWith(binding)?.name);
  const alsoUsed = other ? t(`settings.hotkeys.${other}`) : list;
  useKeyCapture({
    active: capturing,
    takesMouse: action !== 'treeMultiSelect',
    onEnd(captured) {
      if (captured !== null) saveBindings({ ...readBindings(), [action]: captured });
      setCapturing(false);
    },
  });
  const shown = binding ? displayBinding(binding) : t('settings.hotkeys.unbound');
  return (
    <>
      <button
        type="button"
        className={classes('settings-row', capturing && 'is-capturing')}
        onClick={() => setCapturing(!capturing)}
        onBlur={() => setCapturing(false)}
      >
        {icon && <SpriteIcon id={icon} />}
        <span className="settings-row-label">
          {label}
          {alsoUsed && <span className="yorn-hint"> {t('settings.hotkeys.alsoUsed', { action: alsoUsed })}</span>}
        </span>
        <kbd className={classes(!binding && 'is-unbound')} aria-live="polite">
          {capturing ? t('settings.hotkeys.pressKey') : shown}
        </kbd>
      </button>
      {action === 'ptt' && <div className="yorn-hint">{talkKeyHint()}</div>}
    </>
  );
}
