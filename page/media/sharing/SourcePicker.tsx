// Chooses what to broadcast, before anything is captured for others.
import { useEffect } from 'react';
import { useI18n } from '../../i18n';
import { useConnectedId } from '../../store';
import { isShown } from '../../store/access';
import { Notice } from '../../ui';
import { CameraPicker } from './CameraPicker';
import { ScreenPicker } from './ScreenPicker';
import { closePicker, tabOf, useSharing } from './state';

export function SourcePicker() {
  const { t } = useI18n();
  const { picker, owner } = useSharing();
  const isConnected = useConnectedId() !== null;
  const isOver = picker !== null && !(isConnected && isShown(picker.at));
  useEffect(() => {
    if (isOver) closePicker();
  }, [isOver]);
  if (!picker || isOver) return null;
  const elsewhere = owner && !isShown(owner) ? tabOf(owner) : undefined;
  const notice = elsewhere && (
    <Notice kind="warn">{t('screenShare.endsElsewhere', { server: elsewhere.label })}</Notice>
  );
  return picker.slot === 'screen' ? <ScreenPicker {...picker} notice={notice} /> : <CameraPicker notice={notice} />;
}
