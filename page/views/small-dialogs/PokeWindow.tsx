import { useEffect, useRef, useState } from 'react';
import { closeWindow, orvaneFollow, orvaneInvoke, orvaneSend } from '../../bridge';
import type { PokeReceived } from '../../contract';
import { t } from '../../i18n';
import { useWindow } from '../../window/use-window';
import { PokeButtons, PokeList } from './PokeList';

const dismiss = () => void orvaneInvoke('app:clear-poke-received-window').catch(closeWindow);

function FittedToContent({ pokes }: { pokes: PokeReceived[] }) {
  const view = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = view.current!;
    let reported = 0;
    const report = () => {
      const height = Math.ceil(Math.max(0, element.getBoundingClientRect().top) + element.scrollHeight);
      if (height > 0 && height !== reported) orvaneSend('app:resize-current-window', { height });
      reported = height;
    };
    // A hidden window draws nothing, so its observer stays silent.
    report();
    const observer = new ResizeObserver(report);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return (
    <div ref={view} className="poke-window">
      <PokeList pokes={pokes} />
      <PokeButtons newest={pokes[0]} onDismiss={dismiss} />
    </div>
  );
}

/** Made ahead of the first poke and kept hidden, so it starts without any. */
export default function PokeWindow() {
  const [pokes, setPokes] = useState<PokeReceived[]>([]);
  useEffect(() => orvaneFollow('app:on-poke-received-updated', ['app:get-poke-received-list'], setPokes), []);
  useWindow(t('poke.receivedTitle'), dismiss);
  return pokes.length > 0 && <FittedToContent pokes={pokes} />;
}
