import { useEffect } from 'react';
import { orvaneSend } from '../bridge';
import { useMediaPanel } from '../store/media-panel';

const LATER_MS = 5000;

let count = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

function tell(shown: boolean): void {
  orvaneSend('media:set-shown', { shown });
  useMediaPanel.setState({ showsVideos: shown });
}

/** While moving pictures show, a hidden window's timers stay quick and decoration rests. */
export function useMovingPictures(): void {
  useEffect(() => {
    if (count++ === 0 && timer === undefined) tell(true);
    clearTimeout(timer);
    timer = undefined;
    return () => {
      if (--count > 0) return;
      timer = setTimeout(() => {
        timer = undefined;
        tell(false);
      }, LATER_MS);
    };
  }, []);
}
