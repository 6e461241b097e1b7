import { useEffect, useRef, useState } from 'react';
import { orvaneFollow, orvaneInvoke, orvaneSend } from '../../bridge';
import type { StatusNewsItem } from '../../contract';
import { t, useI18n } from '../../i18n';
import { clamp } from '../../lib/numbers';
import { asList, readJson, writeJson } from '../../lib/settings';
import { IconButton } from '../../ui';

const DISMISSED = 'dvk2.statusNews.dismissed';
const PAUSE_MS = 4000;
const GAP = '\u00a0'.repeat(5);

function useNews(): StatusNewsItem[] {
  const [news, setNews] = useState<StatusNewsItem[]>([]);
  const lang = useI18n().locale === 'en' ? 'en' : 'de';

  useEffect(() => {
    const take = (list: unknown) => {
      const next = asList(list) as StatusNewsItem[];
      setNews((shown) => (JSON.stringify(shown) === JSON.stringify(next) ? shown : next));
    };
    return orvaneFollow('app:on-status-news-changed', ['app:get-status-news'], take);
  }, []);

  useEffect(() => {
    const refresh = () => orvaneInvoke('app:refresh-status-news', { lang }).catch(() => {});
    const timer = setInterval(refresh, 30_000);
    void refresh();
    return () => clearInterval(timer);
  }, [lang]);
  return news;
}

/** Moved by script, since the style sheet switches every animation off. */
function Marquee({ text }: { text: string }) {
  const track = useRef<HTMLSpanElement>(null);
  const words = useRef<HTMLSpanElement>(null);
  const [seconds, setSeconds] = useState(0);

  useEffect(() => {
    const measure = () => {
      const overflow = words.current!.offsetWidth - track.current!.clientWidth;
      setSeconds((running) => (overflow > (running ? 0 : 10) ? Math.round(clamp(overflow / 36, 14, 48)) : 0));
    };
    let timer = setTimeout(measure);
    const resized = new ResizeObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(measure, 80);
    });
    resized.observe(track.current!);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, []);

  useEffect(() => {
    if (!seconds) return;
    const duration = seconds * 1000 + PAUSE_MS;
    const away = `translateX(${document.dir === 'rtl' ? 50 : -50}%)`;
    const frames = [{ transform: 'none' }, { transform: away, offset: 1 - PAUSE_MS / duration }, { transform: away }];
    const moving = track.current!.firstElementChild!.animate(frames, { duration, iterations: Infinity });
    return () => moving.cancel();
  }, [seconds]);

  return (
    <span ref={track} className="status-news-track">
      <span>
        <span ref={words}>{text}</span>
        {seconds > 0 && <span aria-hidden>{GAP + text + GAP}</span>}
      </span>
    </span>
  );
}

function open({ action, url }: StatusNewsItem): void {
  if (action === 'open-updater') orvaneSend('app:open-updater-window');
  if (action === 'open-external' && url?.trim()) orvaneSend('app:open-external', url.trim());
}

export function NewsTicker() {
  const [dismissed, setDismissed] = useState(() => asList(readJson(DISMISSED)));
  const item = useNews().find(({ id, text }) => text?.trim() && !dismissed.includes(id));
  if (!item) return null;

  const dismiss = () => {
    setDismissed([...dismissed, item.id]);
    if (item.id) writeJson(DISMISSED, [...dismissed, item.id]);
  };
  const marquee = <Marquee key={item.text} text={item.text} />;
  return (
    <div className="status-news">
      <span className="status-news-label">{t('statusNews.label')}</span>
      {item.action && item.action !== 'none' ? (
        <button type="button" className="status-news-text" onClick={() => open(item)}>
          {marquee}
        </button>
      ) : (
        <span className="status-news-text">{marquee}</span>
      )}
      <IconButton label={t('statusNews.dismissAria')} title={t('statusNews.dismissTitle')} onClick={dismiss}>
        ×
      </IconButton>
    </div>
  );
}
