// What the ban list knows of bans.
import type { BanEntry, TreeNode } from '../../contract';
import { nicknameOf, ownNode, uniqueIdOf } from '../../services/tree/nodes';
import { toMilliseconds } from '../../ui';

export const RULES = ['name', 'uid', 'ip', 'hwid'] as const;

/** Whom or what it keeps out. */
export const targetOf = (ban: BanEntry) => RULES.map((rule) => ban[rule]).find(Boolean) ?? '';

export function isOwnBan({ invokerUid, invokerName }: BanEntry, tree: TreeNode[]): boolean {
  const own = ownNode(tree);
  if (!own) return false;
  const byId = uniqueIdOf(own) !== undefined && invokerUid === uniqueIdOf(own);
  return byId || invokerName?.toLowerCase() === nicknameOf(own).trim().toLowerCase();
}

export const textsOf = (ban: BanEntry) => [
  ban.name,
  ban.uid,
  ban.ip,
  ban.hwid,
  ban.reason,
  ban.invokerName,
  String(ban.banId),
];

/** When it ends, in milliseconds; nothing for a permanent one. */
export function endOf({ created, durationSeconds }: BanEntry): number | undefined {
  return created && durationSeconds ? toMilliseconds(created) + durationSeconds * 1000 : undefined;
}

interface BanForm {
  name: string;
  uid: string;
  ip: string;
  hwid: string;
  reason: string;
  durationSeconds: number;
}

export function formOf(ban?: BanEntry): BanForm {
  const { name = '', uid = '', ip = '', hwid = '', reason = '', durationSeconds = 0 } = ban ?? {};
  return { name, uid, ip, hwid, reason, durationSeconds };
}

/** Nothing when the form says nobody whom to ban. */
export function recordOf({ reason, durationSeconds, ...form }: BanForm) {
  const rules = RULES.map((rule) => [rule, form[rule].trim()] as const).filter(([, text]) => text);
  if (rules.length === 0) return undefined;
  return { ...Object.fromEntries(rules), reason: reason.trim(), durationSeconds };
}
