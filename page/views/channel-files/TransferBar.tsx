import { useEffect, useState } from 'react';
import type { FileTransferProgress } from '../../contract';
import { useI18n } from '../../i18n';
import { classes, formatBytes, SIZE_RULES, formatPercent } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useConnectionEvent } from '../../window/connection';
import type { Batch } from './use-batch';

const STAYS_MS = { finished: 900, error: 2500 };

/** The newest transfer of the window's server, until a moment after its end. */
export function TransferBar({ batch }: { batch?: Batch }) {
  const { t } = useI18n();
  const [shown, setShown] = useState<FileTransferProgress>();
  useConnectionEvent('connection:on-file-transfer-progress', setShown);
  useEffect(() => {
    if (!shown || shown.status === 'running') return;
    const timer = setTimeout(() => setShown(undefined), STAYS_MS[shown.status]);
    return () => clearTimeout(timer);
  }, [shown]);
  if (!shown) return null;

  const size = (bytes: number) => formatBytes(bytes, SIZE_RULES.file);
  const state = {
    running: `${formatPercent(shown.percent)} · ${size(shown.bytesTransferred)} / ${size(shown.totalBytes)}`,
    finished: t('common.done'),
    error: shown.error || t('common.error'),
  }[shown.status];
  const isUpload = shown.direction === 'upload';
  return (
    <div className={classes('file-transfer', shown.status === 'error' && 'is-error')}>
      <SpriteIcon id={isUpload ? 'client-upload' : 'client-download'} />
      <span className="yorn-ellipsis" dir="auto">
        {t(isUpload ? 'common.upload' : 'common.download')}: {shown.name}
      </span>
      {batch && (
        <span>
          {batch.index}/{batch.count}
        </span>
      )}
      <span className="file-transfer-state">{state}</span>
      <progress max={100} value={shown.percent} aria-label={shown.name} />
    </div>
  );
}
