import { useEffect, useState } from 'react';
import type { FileTransferProgress } from '../../contract';
import { useI18n } from '../../i18n';
import { classes, formatBytes, SIZE_RULES, formatPercent } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useConnectionEvent } from '../../window/connection';
import type { Batch } from './use-batch';
import { DOWNLOADING, UPLOADING } from './works';

const STAYS_MS = { finished: 900, error: 2500 };

interface Props {
  /** Of several files. Without one it shows the newest transfer of the window's server, until a moment after its end. */
  batch?: Batch;
}

/** How far the work is. Each file of a batch needs one of its own: what was told of one says nothing of the next. */
export function ProgressBar({ batch }: Props) {
  const { t } = useI18n();
  const [newest, setNewest] = useState<FileTransferProgress>();
  useConnectionEvent('connection:on-file-transfer-progress', setNewest);
  useEffect(() => {
    if (!newest || newest.status === 'running') return;
    const timer = setTimeout(() => setNewest(undefined), STAYS_MS[newest.status]);
    return () => clearTimeout(timer);
  }, [newest]);
  const transfer = batch && newest?.name !== batch.name ? undefined : newest;
  const name = batch?.name ?? transfer?.name;
  if (name === undefined) return null;

  const { icon, title } = batch?.work ?? (transfer?.direction === 'upload' ? UPLOADING : DOWNLOADING);
  const { index, count } = batch ?? { index: 1, count: 1 };
  const size = (bytes: number) => formatBytes(bytes, SIZE_RULES.file);
  const state =
    transfer &&
    {
      running: `${formatPercent(transfer.percent)} · ${size(transfer.bytesTransferred)} / ${size(transfer.totalBytes)}`,
      finished: t('common.done'),
      error: transfer.error || t('common.error'),
    }[transfer.status];
  return (
    <div className={classes('file-progress', transfer?.status === 'error' && 'is-error')}>
      <SpriteIcon id={icon} />
      <span className="yorn-ellipsis" dir="auto">
        {title()}: {name}
      </span>
      {count > 1 && (
        <span>
          {index}/{count}
        </span>
      )}
      <span className="file-progress-state">{state}</span>
      <progress max={100 * count} value={100 * (index - 1) + (transfer?.percent ?? 0)} aria-label={name} />
    </div>
  );
}
