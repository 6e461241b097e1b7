import { useEffect, useRef } from 'react';
import { classes } from '../ui';
import { useMovingPictures } from './shown';

interface Props {
  stream: MediaStream;
  /** As people know themselves. */
  mirrored?: boolean;
  className?: string;
}

/** A moving picture. Its sound is played elsewhere. */
export function Picture({ stream, mirrored, className }: Props) {
  const video = useRef<HTMLVideoElement>(null);
  useMovingPictures();
  useEffect(() => {
    const element = video.current!;
    element.srcObject = stream;
    element.play().catch(() => {}); // it was taken away already
    return () => void (element.srcObject = null);
  }, [stream]);
  return <video ref={video} className={classes(className, mirrored && 'is-mirrored')} autoPlay muted playsInline />;
}
