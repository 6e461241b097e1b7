import { useEffect, useRef, useSyncExternalStore } from 'react';
import { followSetting, readText } from '../../lib/settings';
import { useMediaPanel } from '../../store/media-panel';
import { type Effect, EFFECTS, type Scene } from './effects';
import { everyFrame } from './frames';
import { type Season, seasonsOn } from './seasons';

const OVERRIDE = 'orvane.seasonal.override';

const reducedMotion = window.matchMedia?.('(prefers-reduced-motion: reduce)');

const ATTENTION = ['focus', 'blur', 'visibilitychange'];

/** Today's seasons as one text, which stays equal while they do. None while the window lies in the background. */
function seasonsNow(): string {
  const override = new URLSearchParams(location.search).get('season') ?? readText(OVERRIDE);
  const resting =
    reducedMotion?.matches || document.hidden || !document.hasFocus() || useMediaPanel.getState().showsVideos;
  return resting ? '' : seasonsOn(new Date(), override).join();
}

function followSeasons(changed: () => void): () => void {
  const timer = setInterval(changed, 60_000);
  const stops = [followSetting(OVERRIDE, changed), useMediaPanel.subscribe(changed)];
  reducedMotion?.addEventListener('change', changed);
  for (const name of ATTENTION) window.addEventListener(name, changed);
  return () => {
    clearInterval(timer);
    stops.forEach((stop) => stop());
    reducedMotion?.removeEventListener('change', changed);
    for (const name of ATTENTION) window.removeEventListener(name, changed);
  };
}

function play(canvas: HTMLCanvasElement, seasons: Season[]): () => void {
  const scene: Scene = { pen: canvas.getContext('2d')!, width: 0, height: 0, light: false };
  const clear = () => scene.pen.clearRect(0, 0, scene.width, scene.height);
  let effects: Effect[] = [];
  const fit = () => {
    const ratio = Math.min(devicePixelRatio, 2);
    Object.assign(scene, { width: innerWidth, height: innerHeight });
    Object.assign(canvas, { width: innerWidth * ratio, height: innerHeight * ratio });
    scene.pen.scale(ratio, ratio);
    effects = seasons.flatMap((season) => EFFECTS[season]).map((make) => make(scene));
  };
  fit();
  window.addEventListener('resize', fit);
  const stop = everyFrame((step) => {
    scene.light = document.documentElement.dataset.theme === 'light';
    clear();
    for (const effect of effects) effect(step);
  });
  return () => {
    stop();
    canvas.width = canvas.height = 0; // gives its picture back at once
    window.removeEventListener('resize', fit);
  };
}

export function SeasonalEffects() {
  const canvas = useRef<HTMLCanvasElement>(null);
  const seasons = useSyncExternalStore(followSeasons, seasonsNow);
  useEffect(() => (seasons ? play(canvas.current!, seasons.split(',') as Season[]) : undefined), [seasons]);
  return seasons ? <canvas ref={canvas} className="seasonal-effects" aria-hidden /> : null;
}
