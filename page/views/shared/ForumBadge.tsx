import { useState } from 'react';
import { withFallbacks, withVersion } from '../../services/icons/server-icons';
import { useMainStore } from '../../store';

interface Props {
  address: string;
  name: string;
  size?: number;
  title?: string;
}

/** The picture may lie at the forum under another extension; nothing is shown when none loads. */
export function ForumBadge({ address, ...rest }: Props) {
  const revision = useMainStore((store) => store.forumBadgesRevision);
  const current = withVersion(address, revision);
  return <Picture key={current} address={current} {...rest} />; // what has failed counts for that picture alone
}

function Picture({ address, name, size = 18, title = name }: Props) {
  const [failures, setFailures] = useState(0);
  const next = withFallbacks(address)[failures];
  if (!next) return null;
  return (
    <img
      src={next}
      alt={name}
      title={title}
      width={size}
      height={size}
      draggable={false}
      onError={() => setFailures(failures + 1)}
    />
  );
}
