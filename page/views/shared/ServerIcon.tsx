import { useCallback, useState, useSyncExternalStore } from 'react';
import { followServerIcon, serverIcon, withFallbacks } from '../../services/icons/server-icons';
import { SpriteIcon } from '../../ui/SpriteIcon';

export interface ServerIconReference {
  url?: string;
  iconId?: number;
  serverUniqueId?: string;
  title?: string;
}

function Picture({ address, title, size }: { address: string; title?: string; size: number }) {
  const [failures, setFailures] = useState(0);
  const source = withFallbacks(address).at(failures);
  if (!source) return null;
  return (
    <img
      className="remote-icon"
      src={source}
      alt={title ?? ''}
      title={title}
      style={{ width: size, height: size, objectFit: 'contain', flex: 'none' }}
      draggable={false}
      onError={() => setFailures(failures + 1)}
    />
  );
}

/** The icon of a server, a channel, a group or a client; nothing while it is unknown. */
export function ServerIcon({ url, iconId, serverUniqueId, title, size = 16 }: ServerIconReference & { size?: number }) {
  const given = url?.trim();
  const icon = given ? undefined : serverIcon(iconId, serverUniqueId);
  const follow = useCallback((changed: () => void) => (icon ? followServerIcon(icon, changed) : () => {}), [icon]);
  const result = useSyncExternalStore(follow, () => (icon?.result?.status === 'loaded' ? icon.result : undefined));
  if (result?.spriteId) return <SpriteIcon id={result.spriteId} size={size} title={title} />;
  const address = given || result?.url;
  return address ? <Picture key={address} address={address} title={title} size={size} /> : null;
}
