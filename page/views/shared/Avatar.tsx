import './shared.css';
import { orvaneInvoke } from '../../bridge';
import { askedOnce } from '../../lib/asked-once';
import { pickBySeed } from '../../lib/numbers';
import { initials } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';

const COLOURS = ['#3b82f6', '#14b8a6', '#8b5cf6', '#f59e0b', '#ef4444', '#22c55e', '#ec4899', '#06b6d4'];

export const avatarColour = (seed: string) => pickBySeed(COLOURS, seed);

export const useAvatarPicture = askedOnce(async (avatar: { uniqueId: string; avatarHash: string }) => {
  const answer = await orvaneInvoke('connection:resolve-avatar', avatar);
  return answer?.status === 'loaded' ? answer.url : null;
});

interface Props {
  name: string;
  uniqueId?: string;
  avatarHash?: string | null;
  bot?: boolean;
}

export function Avatar({ name, uniqueId, avatarHash, bot }: Props) {
  const picture = useAvatarPicture(!bot && uniqueId && avatarHash ? { uniqueId, avatarHash } : null);
  if (picture) return <img className="chat-avatar" src={picture} alt="" draggable={false} />;
  return (
    <span
      className="chat-avatar"
      style={bot ? undefined : { backgroundColor: avatarColour(uniqueId || name) }}
      aria-hidden
    >
      {bot ? <SpriteIcon id="client-music" /> : initials(name, { nickname: true })}
    </span>
  );
}
