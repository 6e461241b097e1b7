import { withVersion } from '../../services/icons/server-icons';
import { useMainStore } from '../../store';
import { RemotePicture } from './ServerIcon';

interface Props {
  address: string;
  name: string;
  size?: number;
  title?: string;
}

export function ForumBadge({ address, name, size = 18, title = name }: Props) {
  const revision = useMainStore((store) => store.forumBadgesRevision);
  const current = withVersion(address, revision);
  return <RemotePicture key={current} address={current} alt={name} title={title} width={size} height={size} />;
}
