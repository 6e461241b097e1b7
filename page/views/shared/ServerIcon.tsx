import { type ImgHTMLAttributes, useCallback, useState, useSyncExternalStore } from 'react';
import { followServerIcon, serverIcon, withFallbacks } from '../../services/icons/server-icons';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { SpriteIcon } from '../../ui/SpriteIcon';

export interface ServerIconReference {
  url?: string;
  iconId?: number;
  serverUniqueId?: string;
  title?: string;
}

/**
 * It may lie there under another extension; nothing is shown when none loads. Give it its address as the key: what has
 * failed counts for that picture alone.
 */
export function RemotePicture({ address, ...rest }: ImgHTMLAttributes<HTMLImageElement> & { address: string }) {
  const [failures, setFailures] = useState(0);
  const next = withFallbacks(address).at(failures);
  if (!next) return null;
  const source = /^\s*https?:/i.test(next) ? strangersPicture('badge', next) : next;
  return <img src={source} draggable={false} onError={() => setFailures(failures + 1)} {...rest} />;
}

/** The icon of a server, a channel, a group or a client; nothing while it is unknown. */
export function ServerIcon({ url, iconId, serverUniqueId, title, size = 16 }: ServerIconReference & { size?: number }) {
  const given = url?.trim();
  const icon = given ? undefined : serverIcon(iconId, serverUniqueId);
  const follow = useCallback((changed: () => void) => (icon ? followServerIcon(icon, changed) : () => {}), [icon]);
  const result = useSyncExternalStore(follow, () => (icon?.result?.status === 'loaded' ? icon.result : undefined));
  if (result?.spriteId) return <SpriteIcon id={result.spriteId} size={size} title={title} />;
  const address = given || result?.url;
  const style = { width: size, height: size, objectFit: 'contain', flex: 'none' } as const;
  return address ? (
    <RemotePicture key={address} address={address} className="remote-icon" alt={title ?? ''} {...{ title, style }} />
  ) : null;
}
