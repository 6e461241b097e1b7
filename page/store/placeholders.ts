// What the tree already tells about a node, shown until the server has answered.
import type { BotInfo, ChannelInfo, TreeNode, UserInfo } from '../contract';
import { channelLabel, clientIdOf, hasFlag, isClientNode, nicknameOf } from '../services/tree/nodes';

const UNKNOWN = '…';

export function channelPlaceholder(node: TreeNode): ChannelInfo {
  return {
    id: node.id,
    name: channelLabel(node),
    codec: UNKNOWN,
    properties: [],
    currentClients: node.children?.filter(isClientNode).length ?? 0,
    maxClients: 'unlimited',
    moderated: hasFlag(node, 'moderated'),
    topic: '',
    description: '',
  };
}

export function userPlaceholder(node: TreeNode, channel?: TreeNode): UserInfo {
  return {
    id: node.id,
    nickname: nicknameOf(node),
    isOwnClient: hasFlag(node, 'self'),
    channelName: channel ? channelLabel(channel) : UNKNOWN,
    ping: null,
    description: '',
    country: UNKNOWN,
    version: UNKNOWN,
    onlineSince: UNKNOWN,
    badges: [],
    serverGroups: [],
    channelGroup: UNKNOWN,
    isRecording: hasFlag(node, 'recording'),
  };
}

export function botPlaceholder(node: TreeNode): BotInfo {
  return {
    id: node.id,
    name: node.name,
    state: UNKNOWN,
    volume: 100,
    clientId: clientIdOf(node) ?? 0,
    botDatabaseId: 0,
    playerState: 0,
    playlistId: 0,
    replayIndex: 0,
    bufferedIndex: 0,
    maxIndex: 0,
    seekable: false,
    playlist: [],
  };
}
