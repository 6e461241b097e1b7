import { type DragEvent, type ReactNode, useState } from 'react';
import { filesIn, holdsFiles } from '../../bridge';
import { useI18n } from '../../i18n';

interface Props {
  disabled: boolean;
  onDrop(files: (string | File)[]): unknown;
  children: ReactNode;
}

/** Takes files that are dragged here from outside. */
export function DropZone({ disabled, onDrop, children }: Props) {
  const { t } = useI18n();
  const [over, setOver] = useState(false);

  function accept(event: DragEvent) {
    if (disabled || !holdsFiles(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setOver(true);
  }

  return (
    <div
      className="file-drop-zone"
      onDragEnter={accept}
      onDragOver={accept}
      onDragLeave={(event) => event.currentTarget.contains(event.relatedTarget as Node) || setOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        setOver(false);
        const files = filesIn(event.dataTransfer);
        if (!disabled && files.length > 0) void onDrop(files);
      }}
    >
      {children}
      {over && <div className="file-drop-overlay">{t('channelFiles.dropOverlay')}</div>}
    </div>
  );
}
