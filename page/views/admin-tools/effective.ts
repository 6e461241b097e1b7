// Which of the entries in a client's permission overview takes effect.
import type { PermissionOverviewEntry } from '../../contract';

/** What gives a permission, by the server's numbers. */
export const SOURCE = { serverGroup: 0, client: 1, channel: 2, channelGroup: 3, channelClient: 4 };

interface OverviewSubject {
  clientDatabaseId: number;
  channelId: number;
  /** The id of "b_client_skip_channelgroup_permissions" on this server. */
  skipPermissionId?: number;
}

type Entry = PermissionOverviewEntry;

/** −1 stands for "without limit". */
const strength = ({ value }: Entry) => (value === -1 ? Infinity : value);

/** A negated entry turns the rule round: the weakest of those wins. */
function ofServerGroups(entries: Entry[]): Entry | undefined {
  const groups = entries.filter(({ type }) => type === SOURCE.serverGroup);
  const negated = groups.filter((entry) => entry.negated);
  if (negated.length > 0) return negated.reduce((best, entry) => (strength(entry) < strength(best) ? entry : best));
  return groups.reduce<Entry | undefined>(
    (best, entry) => (best && strength(entry) <= strength(best) ? best : entry),
    undefined,
  );
}

const ofClient = (entries: Entry[], { clientDatabaseId }: OverviewSubject) =>
  entries.find(({ type, id1, id2 }) => type === SOURCE.client && id1 === clientDatabaseId && id2 === 0);

function chosen(entries: Entry[], subject: OverviewSubject, skipsChannelGroups: boolean): Entry | undefined {
  const { clientDatabaseId, channelId } = subject;
  const here = entries.find(
    ({ type, id1, id2, granted }) =>
      (type === SOURCE.channelClient || (granted && type === SOURCE.client)) &&
      id1 === channelId &&
      id2 === clientDatabaseId,
  );
  if (here) return here;
  const client = ofClient(entries, subject);
  const group = ofServerGroups(entries);
  if (!skipsChannelGroups && !(client ?? group)?.skip) {
    const ofChannel =
      entries.find(({ type }) => type === SOURCE.channelGroup) ??
      entries.find(({ type, id1 }) => type === SOURCE.channel && id1 === channelId);
    if (ofChannel) return ofChannel;
  }
  return client ?? group;
}

export function effectiveEntries(overview: Entry[], subject: OverviewSubject): Set<Entry> {
  const pairs = new Map<string, Entry[]>();
  for (const entry of overview) {
    const key = `${entry.permissionId} ${entry.granted}`;
    pairs.set(key, [...(pairs.get(key) ?? []), entry]);
  }
  const skipping = pairs.get(`${subject.skipPermissionId} false`) ?? [];
  const skips = ((ofClient(skipping, subject) ?? ofServerGroups(skipping))?.value ?? 0) >= 1;
  const winners = [...pairs.values()].map((entries) => chosen(entries, subject, skips));
  return new Set(winners.filter((entry) => entry !== undefined));
}
