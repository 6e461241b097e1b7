import { useI18n } from '../../i18n';
import { isPrivateChatId, SERVER_CHAT } from '../../services/chat/chat-ids';
import { channelLabel, findNode, ownChannelId } from '../../services/tree/nodes';
import { useMainStore } from '../../store';
import { labelOf } from '../../store/chat';
import { classes } from '../../ui';
import { isOfOtherChannel } from './send-image';

/** To whom one writes. */
export function Receiver({ id }: { id: string }) {
  const { t } = useI18n();
  const chat = useMainStore((state) => state.activeChatChannelId ?? SERVER_CHAT);
  const name = useMainStore((state) => labelOf(state, chat));
  const own = useMainStore(({ tree }) => (isOfOtherChannel(chat) ? findNode(tree, ownChannelId(tree)) : undefined));
  return (
    <div
      id={id}
      className={classes('chat-receiver yorn-ellipsis', (own || chat === SERVER_CHAT) && 'is-all')}
      role="status"
    >
      {own
        ? t('chat.elsewhere', { channel: channelLabel(own) })
        : chat === SERVER_CHAT
          ? t('chat.toServer')
          : t(isPrivateChatId(chat) ? 'chat.toPerson' : 'chat.toChannel', { name })}
    </div>
  );
}
