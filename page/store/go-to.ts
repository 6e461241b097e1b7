// Who is on a server already is led to their tab, and there to what they have asked for.
import type { ConnectionTabInfo, ConnectLink, TreeNode } from '../contract';
import { t } from '../i18n';
import { isSameAddress } from '../lib/address';
import { channelNodes, pathTo } from '../services/tree/nodes';
import { openDialog } from '../window/dialogs';
import { tell } from '../window/tell';
import { hasRoute } from '../window/windows';
import { get, isConnected, isShown, isUp, visitOf } from './access';
import { pushError } from './event-log';
import { LED_TO } from './told';

/** Of somebody who is on that server or about to enter it, or has lost it, the tab in front before any other. */
export function tabAt(address: string, identityId?: string, { lost = false } = {}): ConnectionTabInfo | undefined {
  const { connections, activeConnectionId } = get();
  const isTheirs = ({ identity }: ConnectionTabInfo) => (identityId ?? identity) === identity;
  const there = connections.filter((tab) => isUp(tab) !== lost && isTheirs(tab) && isSameAddress(tab.address, address));
  return there.find(({ id }) => id === activeConnectionId) ?? there.at(0);
}

/** By the names from the top, or by "/" or "ch-" and a number. */
function channelNamed(wanted: string): TreeNode | undefined {
  const { tree } = get();
  const id = wanted.replace(/^\/(?=\d+$)/, 'ch-');
  const pathOf = (node: TreeNode) =>
    pathTo(tree, node.id)
      .filter(({ type }) => type === 'channel')
      .map(({ name }) => name);
  return channelNodes(tree).find((node) => node.id === id || pathOf(node).join('/') === wanted.replace(/^\//, ''));
}

/** What of a link, a bookmark or a form still means something there. */
export type Aim = Partial<Pick<ConnectLink, 'defaultChannel' | 'channelPassword' | 'privilegeKey'>>;

export async function goTo(connectionId: string, aim: Aim): Promise<void> {
  const { defaultChannel, channelPassword, privilegeKey } = aim;
  if (hasRoute()) return tell(LED_TO, { connectionId, aim: { defaultChannel, channelPassword, privilegeKey } });
  const at = visitOf(connectionId);
  try {
    await get().setActiveConnection(connectionId);
    if (privilegeKey) await openDialog('privilege-key-use', { token: privilegeKey, ...at });
    if (!isShown(at)) return; // the user has turned elsewhere, where a channel of that name or number is another
    const channel = defaultChannel && channelNamed(defaultChannel);
    if (channel) await get().joinChannel(channel.id, channelPassword ?? undefined);
    else if (defaultChannel && isConnected()) pushError(t('event.channelMissing'), defaultChannel);
  } catch (error) {
    pushError(error);
  }
}
