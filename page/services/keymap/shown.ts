import { t } from '../../i18n';
import { isMouseBinding, modifierOfSide, partsOf } from '../../lib/keys';
import { bindingOf } from './hotkeys';

function nameOf(part: string): string {
  const modifier = modifierOfSide(part);
  if (modifier) return t(part.endsWith('left') ? 'keys.left' : 'keys.right', { key: nameOf(modifier) });
  if (['ctrl', 'shift', 'space'].includes(part)) return t(`keys.${part}`);
  if (part === 'mouse3') return t('keys.mouseMiddle');
  if (/^mouse[45]$/.test(part)) return t('keys.mouse', { button: part.at(-1) });
  return { '-': '−', plus: '+' }[part] ?? part[0].toUpperCase() + part.slice(1);
}

/** "ctrl+shift+d" as it is printed on the user's keyboard. */
export const displayBinding = (binding: string) =>
  partsOf(binding).map(nameOf).join('+') || t('settings.hotkeys.unbound');

/** In a text field keys are for writing. Nothing when that is no matter. */
export function talkKeyHint(): string | undefined {
  const key = bindingOf('ptt');
  return key && !isMouseBinding(key) ? t('settings.hotkeys.pttWriting', { key: displayBinding(key) }) : undefined;
}
