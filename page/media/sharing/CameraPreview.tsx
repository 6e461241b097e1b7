import { useEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n';
import { Picture } from '../Picture';
import { hideBackground } from './background/background';
import { loadImage } from './background/image';
import { cameraErrorText, closeCamera, isBusyOrMissing, openCamera } from './cameras';
import type { Background } from './preferences';

const PATIENCE_MS = 4000;

interface PreviewProps {
  camera: string;
  background: Background;
  image: string;
  /** Another camera opened, or none: the chosen one is busy or gone. */
  onFallback(opened?: string): void;
}

/** Some cameras open and then send nothing. */
function Silence() {
  const { t } = useI18n();
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLong && <span role="status">{t('screenShare.noPicture')}</span>;
}

export function CameraPreview({ camera, background, image, onFallback }: PreviewProps) {
  const { t } = useI18n();
  const [stream, setStream] = useState<MediaStream | null>(null);
  const [note, setNote] = useState('');
  const fallback = useRef(onFallback);
  fallback.current = onFallback;
  const isHidden = background === 'blur' || (background === 'image' && image !== '');

  useEffect(() => {
    let isOver = false;
    const isOther = (id: string) => camera !== '' && id !== camera;
    const open = async () => {
      setNote(t('screenShare.loadingSources'));
      const { stream: raw, id } = await openCamera(camera, {
        width: { ideal: isHidden ? 640 : 960, max: 1280 },
        height: { ideal: isHidden ? 360 : 540, max: 720 },
        frameRate: { ideal: 24, max: 30 },
      });
      const bare = { id, stream: raw, stop: () => closeCamera(raw) };
      if (!isHidden || isOver || isOther(id)) return bare;
      setNote(t('screenShare.applyingBackground'));
      try {
        const backdrop = background === 'image' ? await loadImage(image) : undefined;
        return { id, ...(await hideBackground(raw, backdrop)) };
      } catch (error) {
        console.warn('[camera-preview] background effect failed — raw preview', error);
        return bare;
      }
    };
    const opened = open();
    opened.then(
      ({ id, stream: shown }) => {
        if (isOver) return;
        setNote('');
        if (isOther(id)) fallback.current(id);
        else setStream(shown);
      },
      (error) => {
        if (isOver) return;
        setNote(cameraErrorText(error));
        if (isBusyOrMissing(error)) fallback.current();
      },
    );
    return () => {
      isOver = true;
      setStream(null);
      opened.then(
        ({ stop }) => stop(),
        () => {},
      );
    };
  }, [camera, background, image, isHidden, t]);

  return (
    <div className="video-preview">
      {stream && <Picture stream={stream} mirrored waiting={<Silence />} />}
      {note && <span role="status">{note}</span>}
    </div>
  );
}
