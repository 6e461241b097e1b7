import { useEffect, useReducer, useState } from 'react';
import { t } from '../../i18n';
import { readFlag } from '../../lib/settings';
import { breath, userAtRest } from '../../lib/user-rest';
import { writtenDate } from '../../ui/texts';

const FIXED_TIMESTAMP_KEY = 'orvane.settings.chat.fixedTimestamp';
const COLLOQUIAL_TIMESTAMP_KEY = 'orvane.settings.chat.colloquialTimestamp';
const DAY_MS = 86_400_000;
const RENEWAL_MS = 30_000;
// "12 seconds ago" is wrong soon, "5 minutes ago" is not.
const YOUNG_RENEWAL_MS = 10_000;
const YOUNG_MS = 90_000;
const STAMPS_AT_ONCE = 20;

function relative(seconds: number): string | undefined {
  const minutes = Math.floor(seconds / 60);
  if (seconds < 10) return t('timestamp.justNow');
  if (minutes < 1) return t('timestamp.secondsAgo', { count: seconds });
  if (minutes < 2) return t('timestamp.oneMinuteAgo');
  if (minutes < 60) return t('timestamp.minutesAgo', { count: minutes });
  return minutes < 120 ? t('timestamp.oneHourAgo') : undefined;
}

function absolute(then: Date, now: Date): string {
  const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);
  const days = Math.round((midnight(now) - midnight(then)) / DAY_MS);
  const time = writtenDate(then, 'time');
  if (days <= 0) return time;
  if (days === 1) return t('timestamp.yesterday', { time });
  return then.getFullYear() === now.getFullYear()
    ? `${writtenDate(then, 'dayOfYear')} ${time}`
    : `${writtenDate(then, 'numericDate')}, ${time}`;
}

export function formatTime(timestamp: number, now = Date.now()): string {
  const then = new Date(timestamp);
  if (Number.isNaN(then.getTime())) return '';
  const colloquial = !readFlag(FIXED_TIMESTAMP_KEY, false) && readFlag(COLLOQUIAL_TIMESTAMP_KEY, true);
  return (colloquial && relative(Math.floor((now - timestamp) / 1000))) || absolute(then, new Date(now));
}

/** By what renews them. */
const stamps = new Map<() => void, number>();
let renewal: number | undefined;
/** The time that all stamps go by: with a clock of its own each, a later message could seem the older one. */
let clock = Date.now();
let renewedAllAt = clock;

/**
 * The young ones together, since each of their seconds shows. The others a few at a time: to lay out and paint the
 * hundreds of a chat and a log at once would hold up a key.
 */
async function renewStamps(): Promise<void> {
  await breath().then(userAtRest);
  clock = Date.now();
  const [young, old]: (() => void)[][] = [[], []];
  for (const [renew, timestamp] of stamps) (clock - timestamp < YOUNG_MS ? young : old).push(renew);
  young.forEach((renew) => renew());
  // The clock may have been set back.
  if (Math.abs(clock - renewedAllAt) >= RENEWAL_MS - 1000) {
    renewedAllAt = clock;
    for (const [at, renew] of old.entries()) {
      if (at % STAMPS_AT_ONCE === 0) await breath().then(userAtRest);
      renew();
    }
  }
  renewal = stamps.size > 0 ? window.setTimeout(renewStamps, YOUNG_RENEWAL_MS) : undefined;
}

/** The time stamp's text, kept up to date. */
export function useTimeStamp(timestamp: number): string {
  const [, renew] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    stamps.set(renew, timestamp);
    renewal ??= window.setTimeout(renewStamps, YOUNG_RENEWAL_MS);
    return () => void stamps.delete(renew);
  }, [timestamp]);
  if (renewal === undefined) clock = Date.now();
  return formatTime(timestamp, Math.max(clock, timestamp));
}

/** The time, anew at every interval: for views that show how long ago something was. */
export function useNow(interval: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), interval);
    return () => clearInterval(timer);
  }, [interval]);
  return now;
}
