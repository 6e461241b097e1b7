// A track must not end while a video shows it. Where the page paints videos itself, its thread would wait for the video's
// queue, which is full when the page was busy, and the queue for the page to paint: it would hang for ever.

const videos = new Map<MediaStreamTrack, number>();
const ending = new Set<MediaStreamTrack>();

/** Until the result is called. */
export function keepWhileShown(track: MediaStreamTrack): () => void {
  videos.set(track, (videos.get(track) ?? 0) + 1);
  return () => {
    const left = videos.get(track)! - 1;
    if (left > 0) return void videos.set(track, left);
    videos.delete(track);
    if (ending.delete(track)) track.stop();
  };
}

/** At once, or as soon as no video shows it any more. */
export function endTrack(track: MediaStreamTrack): void {
  if (videos.has(track)) ending.add(track);
  else track.stop();
}
