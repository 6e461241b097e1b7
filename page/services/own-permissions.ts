// What the server lets the user do. While that is unknown everything is offered, and the server has the last word.
import { create } from 'zustand';
import { orvaneInvoke, orvaneOn } from '../bridge';
import type { OwnPermissions } from '../contract';

const UNKNOWN: OwnPermissions = { known: false, values: {} };

export const useOwnPermissions = create<OwnPermissions>(() => UNKNOWN);

export function hasPermission({ known, values }: OwnPermissions, name: string, needed = 1): boolean {
  return !known || values[name] === -1 || values[name] >= needed;
}

export function hasAnyPermission(own: OwnPermissions, names: readonly string[]): boolean {
  return names.some((name) => hasPermission(own, name));
}

export function hasPermissionWithPrefix(own: OwnPermissions, prefix: string): boolean {
  return !own.known || Object.keys(own.values).some((name) => name.startsWith(prefix) && hasPermission(own, name));
}

let started = false;
let timer: number | undefined;
let newest = 0;

async function refresh(): Promise<void> {
  const mine = ++newest;
  const answer = await orvaneInvoke('permissions:get-own').catch(() => null);
  if (mine === newest) useOwnPermissions.setState({ known: Boolean(answer?.known), values: answer?.values ?? {} });
}

const refreshAfter = (ms: number) => () => {
  clearTimeout(timer);
  timer = window.setTimeout(refresh, ms);
};

/** The store's `bootstrap` calls it; only the first call counts. */
export function startOwnPermissions(): void {
  if (started) return;
  started = true;
  orvaneOn('permissions:on-own-changed', refreshAfter(400));
  orvaneOn('connection:on-state-changed', refreshAfter(800));
  orvaneOn('connection:on-connections-changed', refreshAfter(800));
  void refresh();
}
