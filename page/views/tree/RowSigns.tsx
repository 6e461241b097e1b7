import type { TreeNode } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { activityLabel } from '../../services/tree/activity';
import { hasFlag, isClientNode } from '../../services/tree/nodes';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { CountryFlag } from '../shared/CountryFlag';
import { ServerIcon } from '../shared/ServerIcon';
import { trailingIconsOf } from './rows';

const SIZE = 14;

const SIGNS: { flag: string; icon: string; own?: boolean; title(t: Translate, node: TreeNode): string }[] = [
  { flag: 'default', icon: 'client-channel_default', title: (t) => t('channelTree.defaultTitle') },
  { flag: 'password', icon: 'client-channel_private', title: (t) => t('channelTree.passwordTitle') },
  { flag: 'moderated', icon: 'client-moderated', title: (t) => t('channelTree.moderatedTitle') },
  { flag: 'can-talk', icon: 'client-default', own: true, title: (t) => t('channelTree.canTalkTitle') },
  { flag: 'is-talker', icon: 'client-is_talker', own: false, title: (t) => t('channelTree.isTalkerTitle') },
  {
    flag: 'talk-request',
    icon: 'client-talk_power_request',
    title: (t, { meta }) => [t('channelTree.talkRequest'), meta?.talkRequestMessage].filter(Boolean).join(': '),
  },
  { flag: 'camera-live', icon: 'client-video_muted', title: (t) => t('infoPanel.cameraLive') },
  { flag: 'screen-live', icon: 'client-share_screen', title: (t) => t('infoPanel.screenLive') },
];

function Activity({ node }: { node: TreeNode }) {
  useI18n();
  const title = activityLabel(node.meta?.activity);
  if (!title) return null;
  const kind = node.meta?.activity?.kind;
  return (
    // Not an "img": the web view ends when a screen reader asks one for a word and there is something in it.
    <span className={`tree-activity is-${kind}`} title={title}>
      <span aria-hidden>{kind === 'game' ? '🎮' : '🎵'}</span>
      <span className="yorn-screen-reader-only">{title}</span>
    </span>
  );
}

/** All that follows a row's label. */
export function RowSigns({ node }: { node: TreeNode }) {
  const { t } = useI18n();
  const self = hasFlag(node, 'self');
  const client = isClientNode(node);
  return (
    <>
      {client && <Activity node={node} />}
      <span className="tree-signs">
        {SIGNS.filter(({ flag, own = self }) => hasFlag(node, flag) && own === self).map(({ icon, title }) => (
          <SpriteIcon key={icon} id={icon} size={SIZE} title={title(t, node)} />
        ))}
        {trailingIconsOf(node).map((icon, at) => (
          <ServerIcon key={at} {...icon} size={SIZE} />
        ))}
        {client && node.meta?.country && <CountryFlag code={node.meta.country} />}
      </span>
    </>
  );
}
