import { type ReactNode, useEffect, useRef, useState } from 'react';
import { classes } from '../ui';
import { useMovingPictures } from './shown';

interface Props {
  stream: MediaStream;
  /** As people know themselves. */
  mirrored?: boolean;
  className?: string;
  /** Shown over it until the first picture is there, which takes seconds where one was lost. */
  waiting?: ReactNode;
}

/** A moving picture. Its sound is played elsewhere. */
export function Picture({ stream, mirrored, className, waiting }: Props) {
  const video = useRef<HTMLVideoElement>(null);
  const [shown, setShown] = useState<MediaStream>();
  useMovingPictures();
  useEffect(() => {
    const element = video.current!;
    element.srcObject = stream;
    element.play().catch(() => {}); // it was taken away already
    return () => void (element.srcObject = null);
  }, [stream]);
  return (
    <>
      <video
        ref={video}
        className={classes(className, mirrored && 'is-mirrored')}
        autoPlay
        muted
        playsInline
        onLoadedData={() => setShown(stream)}
      />
      {shown !== stream && waiting}
    </>
  );
}
