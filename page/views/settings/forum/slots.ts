// Which badges others see, as the user arranges them before saving.
import type { ForumBadge, ForumBadgesState } from '../../../contract';
import { clamp } from '../../../lib/numbers';

export type Slots = (ForumBadge | null)[];

/** Badges of the forum's team are always shown and never take a slot. */
export function isTeamBadge({ slug = '', name }: Pick<ForumBadge, 'slug' | 'name'>): boolean {
  const words = `${slug} ${name}`.toLowerCase();
  return (
    /(^|[^\p{L}\p{N}_])(team|staff|stuff)($|[^\p{L}\p{N}_])/u.test(words) || /(dvk|orvy|orvane)[-_ ]?team/.test(words)
  );
}

interface Arrangement {
  team: ForumBadge[];
  owned: ForumBadge[];
  slots: Slots;
}

export function arrange({ badges, owned, permanentBadges, equipMax }: ForumBadgesState): Arrangement {
  const slots: Slots = Array(clamp(equipMax || 3, 1, 8)).fill(null);
  const place = ({ slot, id }: ForumBadge) => (slot ?? 99) * 1e12 + id;
  const equipped = badges.filter((badge) => !isTeamBadge(badge)).sort((one, other) => place(one) - place(other));
  return {
    team: permanentBadges?.length ? permanentBadges : badges.filter(isTeamBadge),
    owned: owned.length > 0 ? owned : badges,
    slots: slots.map((_, index) => equipped[index] ?? null),
  };
}

/** A badge that lies in another slot moves; one that it pushes out takes that place. */
export function put(slots: Slots, badge: ForumBadge, index: number): Slots {
  const from = slots.findIndex((other) => other?.id === badge.id);
  return slots.map((other, place) => (place === index ? badge : place === from ? slots[index] : other));
}

export const clear = (slots: Slots, index: number): Slots =>
  slots.map((badge, place) => (place === index ? null : badge));
