// Links that lead a friend to a server.
import type { TreeNode } from '../../contract';
import { findNode, parentOf, pathTo } from '../../services/tree/nodes';
import { ADDRESSES } from '../../lib/build';

export const KINDS = ['orv2server', 'http', 'html'] as const;
export type Kind = (typeof KINDS)[number];

const DEFAULT_PORT = '9987';

export interface Invitation {
  /** The server's, with its port where it has another than usual. */
  address: string;
  channel?: { id: string; path: string };
  token?: string;
  password?: string;
}

/** An IPv6 address holds colons itself: it has a port only behind brackets. */
export function splitAddress(address: string): { host: string; port: string } {
  const text = address.trim();
  const parts =
    /^(\[[^\]]*\])(?::(.*))?$/.exec(text) ?? (text.split(':').length === 2 ? /^(.*):(.*)$/.exec(text) : null);
  return { host: (parts?.[1] ?? text).trim(), port: parts?.[2]?.trim() || DEFAULT_PORT };
}

function queryFor({ address, channel, token = '', password = '' }: Invitation): string {
  const { port } = splitAddress(address);
  const query = new URLSearchParams();
  if (port !== DEFAULT_PORT) query.set('port', port);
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
  const forProgram = `orv2server://${splitAddress(address).host}${question}`;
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
