import { type ReactNode, useEffect, useRef, useState } from 'react';
import { classes } from '../ui';
import { keepWhileShown } from './end-track';
import { type Capture, followPreview } from './peer/captures';
import { useMovingPictures } from './shown';

interface Props<Source> {
  stream: Source;
  /** As people know themselves. */
  mirrored?: boolean;
  className?: string;
  /** Shown over it until the first picture is there, which takes seconds where one was lost. */
  waiting?: ReactNode;
}

/** A moving picture. Its sound is played elsewhere. */
export function Picture({ stream, ...props }: Props<MediaStream | Capture>) {
  return 'name' in stream ? <OwnCapture stream={stream} {...props} /> : <Video stream={stream} {...props} />;
}

/** A few pictures a second, without what it costs to paint the page for videos. */
function OwnCapture({ stream, className, mirrored }: Props<Capture>) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const painter = canvas.current!.getContext('2d')!;
    return followPreview(stream, (preview) => {
      const { width, height } = preview;
      if (painter.canvas.width !== width || painter.canvas.height !== height) {
        Object.assign(painter.canvas, { width, height });
      }
      painter.putImageData(preview, 0, 0);
    });
  }, [stream]);
  return <canvas ref={canvas} className={classes(className, mirrored && 'is-mirrored')} />;
}

/** A stream of another size or path takes the place of the one before when it has a picture, not sooner. */
function Video({ stream, mirrored, className, waiting }: Props<MediaStream>) {
  const [shown, setShown] = useState<MediaStream>();
  useMovingPictures();
  const streams = shown && shown !== stream ? [shown, stream] : [stream];
  return (
    <>
      {streams.map((each, at) => (
        <Player
          key={each.id}
          stream={each}
          className={classes(className, mirrored && 'is-mirrored', at > 0 && 'is-coming')}
          onPicture={() => setShown(each)}
        />
      ))}
      {!shown && waiting}
    </>
  );
}

interface PlayerProps {
  stream: MediaStream;
  className: string;
  onPicture(): void;
}

function Player({ stream, className, onPicture }: PlayerProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const element = video.current!;
    const { ownerDocument } = element;
    const letGo = keepWhileShown(stream.getVideoTracks()[0]);
    // A hidden page paints nothing. A camera would wait for that, and nobody else would see its pictures either.
    const follow = () => {
      element.srcObject = ownerDocument.hidden ? null : stream;
      if (!ownerDocument.hidden) element.play().catch(() => {}); // it was taken away already
    };
    follow();
    ownerDocument.addEventListener('visibilitychange', follow);
    return () => {
      ownerDocument.removeEventListener('visibilitychange', follow);
      element.srcObject = null;
      letGo();
    };
  }, [stream]);
  return <video ref={video} className={className} autoPlay muted playsInline onLoadedData={onPicture} />;
}
