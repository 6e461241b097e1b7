// The dialogs that have a window of their own, and what each is opened on.
import { useMemo } from 'react';
import { orvaneInvoke } from '../bridge';
import type { Visit } from '../contract';
import { useOpening } from './route';

type Kind = 'text' | 'number';

const PARAMETERS = {
  about: {},
  // A tool about somebody stays with the server that knows him by that id.
  'admin-tool': { mode: 'text', db: 'number', cid: 'number', uid: 'text', name: 'text', connectionId: 'text' },
  'ban-list': {},
  'bot-add-song': { botId: 'text', botDatabaseId: 'number', connectionId: 'text' },
  'bot-manage': { botId: 'text', botDatabaseId: 'number', connectionId: 'text' },
  changelog: {},
  'client-connection-info': { clientId: 'number', uniqueId: 'text', nickname: 'text', connectionId: 'text' },
  'client-db': {},
  'client-log': {},
  contacts: { focus: 'text' },
  favorites: { focus: 'text' },
  'feature-request': {},
  'invite-friend': { channel: 'text', selected: 'text', connectionId: 'text' },
  'privilege-key-use': { token: 'text', connectionId: 'text' },
  'privilege-keys': {},
  'problem-report': {},
  'query-manage': {},
  'server-connection-info': {},
  'spatial-3d': {},
} as const satisfies Record<string, Record<string, Kind>>;

type Parameters = typeof PARAMETERS;
export type DialogName = keyof Parameters;
export type DialogParams<Name extends DialogName> = {
  -readonly [Key in keyof Parameters[Name]]?: Parameters[Name][Key] extends 'number' ? number : string;
};

/**
 * Opens the dialog's window, or points the open one at the new parameters. With a visit only while that lasts: what the
 * parameters name would mean something else on the next server.
 */
export async function openDialog<Name extends DialogName>(
  name: Name,
  { visit, ...params }: DialogParams<Name> & Partial<Visit> = {},
): Promise<void> {
  const given = Object.entries(params).map(([key, value]) => [key, String(value ?? '').trim()]);
  const texts = Object.fromEntries(given.filter(([, text]) => text));
  try {
    await orvaneInvoke('app:open-dialog-window', {
      view: name,
      params: texts,
      ...(visit && { visit, connectionId: texts.connectionId }),
    });
  } catch (error) {
    console.error(`[dialog-window] ${name}:`, error);
  }
}

function read(kind: Kind, text: string | null): string | number | undefined {
  if (!text) return undefined;
  if (kind === 'text') return text;
  return Number.isFinite(Number(text)) ? Number(text) : undefined;
}

/** What this dialog was opened on: another object with every opening, so that effects can depend on it. */
export function useDialogParams<Name extends DialogName>(name: Name): DialogParams<Name> {
  const opening = useOpening();
  return useMemo(() => {
    const kinds = Object.entries<Kind>(PARAMETERS[name]);
    return Object.fromEntries(
      kinds.map(([key, kind]) => [key, read(kind, opening.query.get(key))]),
    ) as DialogParams<Name>;
  }, [name, opening]);
}
