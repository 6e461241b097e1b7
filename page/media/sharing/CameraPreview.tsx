import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n';
import { here } from '../../store/access';
import { Picture } from '../Picture';
import { cameraErrorText } from './cameras';
import { openCamera, type Share } from './capturing';
import type { Background } from './preferences';

interface PreviewProps {
  camera: string;
  background: Background;
  image: string;
  share?: Share;
  /** What shows now, to be broadcast as it is. Nothing while the window is out of sight: no camera is on unseen. */
  onShare(share?: Share): void;
  /** The camera doesn't open, or is gone. */
  onFailure(): void;
}

function followSight(look: () => void): () => void {
  document.addEventListener('visibilitychange', look);
  return () => document.removeEventListener('visibilitychange', look);
}

export function CameraPreview({ camera, background, image, share, ...events }: PreviewProps) {
  const { t } = useI18n();
  const [note, setNote] = useState('');
  const isSeen = useSyncExternalStore(followSight, () => !document.hidden);
  const current = useRef(events);
  current.current = events;

  useEffect(() => {
    if (!isSeen) return undefined;
    const over = new AbortController();
    const { signal } = over;
    const fail = (why: unknown) => {
      if (signal.aborted) return;
      setNote(cameraErrorText(why));
      current.current.onFailure();
    };
    setNote(t(background === 'off' ? 'screenShare.loadingSources' : 'screenShare.applyingBackground'));
    openCamera(camera, background, image, here(), signal).then((opened) => {
      const end = () => opened.isChosen || opened.capture.end();
      if (signal.aborted) return end();
      signal.addEventListener('abort', end);
      opened.capture.onGone = () => fail(new DOMException('', 'NotReadableError'));
      setNote('');
      current.current.onShare(opened);
    }, fail);
    return () => {
      over.abort();
      current.current.onShare();
    };
  }, [camera, background, image, isSeen, t]);

  return (
    <div className="video-preview">
      {share && <Picture stream={share.capture} mirrored />}
      {note && <span role="status">{note}</span>}
    </div>
  );
}
