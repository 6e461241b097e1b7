// Links that lead a friend to a server.
import type { TreeNode } from '../../contract';
import { findNode, parentOf, pathTo } from '../../services/tree/nodes';
import { DEFAULT_PORT, splitAddress } from '../../lib/address';
import { ADDRESSES } from '../../lib/build';

export const KINDS = ['orv2server', 'http', 'html'] as const;
export type Kind = (typeof KINDS)[number];

interface Invitation {
  /** The server's, with its port where it has another than usual. */
  address: string;
  channel?: { id: string; path: string };
  token?: string;
  password?: string;
}

function queryFor({ address, channel, token = '', password = '' }: Invitation): string {
  const { port } = splitAddress(address);
  const query = new URLSearchParams();
  if (port.trim() && port.trim() !== DEFAULT_PORT) query.set('port', port.trim());
  if (token.trim()) query.set('token', token.trim());
  if (password.trim()) query.set('password', password.trim());
  const channelId = channel?.id.replace(/^ch?-/, '');
  if (channelId) query.set('cid', channelId);
  else if (channel?.path) query.set('channel', channel.path);
  return query.toString().replaceAll('+', '%20');
}

const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** "" without an address. */
export function invitationLink(kind: Kind, invitation: Invitation): string {
  const address = invitation.address.trim();
  if (!address) return '';
  const query = queryFor(invitation);
  const question = query && `?${query}`;
  const forProgram = `orv2server://${splitAddress(address).host.trim()}${question}`;
  const forWeb = `${ADDRESSES.invitation}s/${encodeURIComponent(address)}/${question}`;
  if (kind === 'html') return [forProgram, forWeb].map((link) => `<a href="${escaped(link)}">Einladung</a>`).join('\n');
  return kind === 'http' ? forWeb : forProgram;
}

/** The channel itself, or the one that a client is in. */
export function channelFor(tree: TreeNode[], nodeId: string | null | undefined): TreeNode | undefined {
  const node = findNode(tree, nodeId);
  const place = node?.type === 'user' || node?.type === 'bot' ? parentOf(tree, node.id) : node;
  return place?.type === 'channel' ? place : undefined;
}

export const channelPath = (tree: TreeNode[], id: string) =>
  pathTo(tree, id)
    .filter(({ type }) => type === 'channel')
    .map(({ name, meta }) => `/${meta?.rawName || name}`)
    .join('');
