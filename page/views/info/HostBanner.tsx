import './info.css';
import { useEffect, useState } from 'react';
import { orvaneSend } from '../../bridge';
import type { ServerInfo } from '../../contract';
import { t } from '../../i18n';
import { clamp } from '../../lib/numbers';
import { useViewPreferences } from '../../services/appearance/view-preferences';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { useConnectedId, useMainStore } from '../../store';

const isWebAddress = (address?: string | null): address is string => /^https?:\/\//i.test(address ?? '');

/** The picture that a server shows above its channels. */
export function HostBanner() {
  const [{ showHostBanner }] = useViewPreferences();
  const server = useMainStore((store) => (store.connectionState === 'connected' ? store.serverInfo : null));
  if (!showHostBanner || !isWebAddress(server?.bannerUrl)) return null;
  return <Banner key={`${server.bannerUrl} ${server.bannerInterval}`} address={server.bannerUrl} server={server} />;
}

function Banner({ address, server }: { address: string; server: Omit<ServerInfo, 'onlineSince'> }) {
  const connectionId = useConnectedId() ?? '';
  const [shown, setShown] = useState<string | null>(address);
  const { bannerInterval, bannerLinkUrl: link, bannerMode: mode = 0 } = server;

  useEffect(() => {
    if (!(bannerInterval > 0)) return;
    const renew = () => setShown((old) => old && `${address}${address.includes('?') ? '&' : '?'}_ts=${Date.now()}`);
    // A delay beyond 32 bits would fire at once, again and again.
    const timer = setInterval(renew, clamp(bannerInterval * 1000, 1000, 2 ** 31 - 1));
    return () => clearInterval(timer);
  }, [address, bannerInterval]);

  if (!shown) return null;
  const picture = (
    <img
      className={`info-banner-mode-${mode}`}
      src={strangersPicture('banner', shown, connectionId)}
      alt={t('infoPanel.hostBanner')}
      onError={() => setShown(null)}
    />
  );
  const className = `info-banner-wrap info-banner-wrap-${mode}`; // the second is for themes
  if (!isWebAddress(link)) return <div className={className}>{picture}</div>;
  return (
    <button type="button" className={className} title={link} onClick={() => orvaneSend('app:open-url-preview', link)}>
      {picture}
    </button>
  );
}
