// The channel that the window is about.
import { useRef } from 'react';
import { errorText, isRefusal } from '../../bridge/errors';
import type { Asked } from '../../contract';
import { t } from '../../i18n';
import { isSame, only } from '../../lib/compare';
import { channelNodes, findNode } from '../../services/tree/nodes';
import { mayReplaceText } from '../../ui/confirm';
import { type ConnectionCall, useServerDraft, useTree } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useConnectionLoader } from '../../window/use-loader';
import { isStillMeant } from '../shared/meant-channel';
import * as form from './form';

export type Channel = ReturnType<typeof useChannel>;

/** What the server says of it, and what the user has put over that. */
export function useChannel() {
  const { query } = useOpening();
  const isNew = query.get('mode') === 'create';
  const channelId = query.get('channelId') ?? '';
  const parentChannelId = query.get('parentChannelId') ?? '';
  const givenName = query.get('name') ?? '';

  // With the name: a channel's number passes to another one when it is gone.
  const about = isNew ? ['new-channel', parentChannelId] : ['channel', channelId, givenName];
  const meant = useRef(givenName);
  /** The new channel, once the server has it. */
  const made = useRef<{ channelId: string; sent: form.ChannelForm }>();
  const draft = useServerDraft<form.ChannelForm>(about, { ...form.NEW_CHANNEL, name: givenName });

  async function load(call: ConnectionCall, refresh: boolean) {
    const details = await call('connection:get-channel-edit-details', { channelId, refresh });
    meant.current ||= details.name;
    const known = form.formOf(details);
    // A text that looks empty may only not be known yet.
    draft.receive(only(known, (name) => refresh || known[name] !== ''));
    return details;
  }
  // What the program knows already comes at once, what the server says a little later.
  const loaded = useConnectionLoader(async (call) => {
    if (isNew) return { passwordSet: false };
    if (!channelId) throw new Error(t('channelEdit.nameRequired'));
    await load(call, false);
    return load(call, true);
  }, []);

  const tree = useTree();
  const all = form.siblingsIn(tree, isNew ? { parentId: parentChannelId } : { channelId });
  const siblings = all.filter((sibling) => sibling.channelId !== made.current?.channelId);
  const last = siblings.at(-1)?.channelId ?? '';
  const { orderAfterChannelId: chosen } = draft.value;
  const isListed = chosen === '' || siblings.some((sibling) => sibling.channelId === chosen);
  const orderAfterChannelId = isListed && (!isNew || draft.isTouched('orderAfterChannelId')) ? chosen : last;
  const shown = { ...draft, value: { ...draft.value, orderAfterChannelId } };

  // Without the channel's own values there is no telling what the user has changed.
  const isKnown = isNew || draft.baseline !== undefined;
  // Of a lost connection's tree only the server is left.
  const isThere = isNew || channelNodes(tree).length === 0 || findNode(tree, channelId) !== undefined;
  return {
    parent: isNew ? findNode(tree, parentChannelId) : undefined,
    ...{ isNew, channelId, parentChannelId, givenName, meant, name: draft.value.name.trim() },
    ...{ draft: shown, siblings, loaded, isKnown, isThere, made },
  };
}

/**
 * Without the needed powers a new channel is open to everybody: then it isn't done, and what it lacks follows with the
 * next try. A server that doesn't answer in time may have made it all the same.
 */
export async function create(
  { draft, name, siblings, parentChannelId, made, loaded }: Channel,
  asked: Asked,
): Promise<void> {
  const { call } = loaded.connection;
  const wanted = { ...draft.value, name };
  if (!made.current) {
    try {
      await call('connection:create-channel', { ...form.requestOf(wanted, true), name, parentChannelId, ...asked });
      return;
    } catch (error) {
      const known = new Set(siblings.map(({ channelId }) => channelId));
      const now = isRefusal(error)
        ? []
        : form.siblingsIn(await call('connection:get-tree'), { parentId: parentChannelId });
      const found = now.find((sibling) => sibling.name === name && !known.has(sibling.channelId));
      if (!found) throw error;
      made.current = { channelId: found.channelId, sent: wanted };
    }
  }
  const { channelId, sent } = made.current;
  const missing = form.requestOf(
    only(wanted, (field) => field in form.NO_POWERS || !isSame(wanted[field], sent[field])),
    true,
  );
  if (Object.keys(missing).length === 0) return;
  try {
    await call('connection:edit-channel', { ...missing, channelId, ...asked });
  } catch (error) {
    throw new Error(`${t('channelEdit.madeOpen', { name })}\n${errorText(error)}`);
  }
}

/** False when the user would rather keep what somebody else has written. */
export async function change(channel: Channel, asked: Asked): Promise<boolean> {
  const { draft, channelId, meant, name } = channel;
  const { call, left } = channel.loaded.connection;
  const sent = draft.changes;
  const { orderAfterChannelId } = draft.value;
  const changes = { ...sent, ...('orderAfterChannelId' in sent && { orderAfterChannelId }), name };
  const record = form.requestOf(
    only(changes, (field) => field !== 'name' || name !== draft.baseline!.name!.trim()),
    false,
  );
  if (Object.keys(record).length === 0) return true;
  // Of the description only the server knows the newest.
  const refresh = 'description' in record;
  const now = await call('connection:get-channel-edit-details', { channelId, refresh }).catch(() => null);
  if (!(await isStillMeant(meant.current, now?.name, left))) return false;
  meant.current = now?.name ?? meant.current;
  for (const field of ['topic', 'description'] as const) {
    if (field in record && !(await mayReplaceText(draft.before[field], now?.[field], left))) return false;
  }
  await call('connection:edit-channel', { channelId, ...record, ...asked });
  meant.current = record.name ?? meant.current;
  draft.saved(sent);
  return true;
}
