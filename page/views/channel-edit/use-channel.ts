// The channel that the window is about.
import { useRef, useState } from 'react';
import { isRefusal } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { channelNodes, findNode } from '../../services/tree/nodes';
import { useDraft } from '../../ui';
import { mayReplaceText } from '../../ui/confirm';
import { type ConnectionCall, NO_PASSWORD, useServerForm, useTree } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useConnectionLoader } from '../../window/use-loader';
import { isStillMeant } from '../shared/meant-channel';
import * as form from './form';

export type Channel = ReturnType<typeof useChannel>;

/** What the server says of it, and what the user has put over that. */
export function useChannel() {
  const { t } = useI18n();
  const { query } = useOpening();
  const isNew = query.get('mode') === 'create';
  const channelId = query.get('channelId') ?? '';
  const parentChannelId = query.get('parentChannelId') ?? '';
  const givenName = query.get('name') ?? '';

  const [passwordSet, setPasswordSet] = useState(false);
  // With the name: a channel's number passes to another one when it is gone.
  const about = isNew ? ['new-channel', parentChannelId] : ['channel', channelId, givenName];
  const meant = useRef(givenName);
  const draft = useDraft<form.ChannelForm>(
    { ...form.NEW_CHANNEL, name: givenName },
    useServerForm<Partial<form.ChannelForm>>(about, {}),
  );
  const powers = useDraft(form.NO_POWERS, useServerForm<Partial<form.Powers>>([...about, 'powers'], {}));
  const [{ password }, setSecret] = useServerForm([...about, 'password'], NO_PASSWORD);

  async function load(call: ConnectionCall, refresh: boolean) {
    const details = await call('connection:get-channel-edit-details', { channelId, refresh });
    meant.current ||= details.name;
    draft.receive(details);
    powers.receive(details.neededPowers);
    setPasswordSet(details.passwordSet);
  }
  // What the program knows already comes at once, what the server says a little later.
  const loaded = useConnectionLoader(async (call) => {
    if (isNew) return true;
    if (!channelId) throw new Error(t('channelEdit.nameRequired'));
    await load(call, false);
    await load(call, true);
    return true;
  }, []);

  const tree = useTree();
  const siblings = form.siblingsIn(tree, isNew ? { parentId: parentChannelId } : { channelId });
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
    ...{ draft: shown, powers, password, setSecret, passwordSet, siblings, loaded, isKnown, isThere },
    changed: draft.changed || powers.changed || password !== '',
  };
}

/** A server that doesn't answer in time may have made the channel all the same, and a second try is refused. */
async function isMade({ loaded, parentChannelId, name }: Channel): Promise<boolean> {
  const tree = await loaded.connection.call('connection:get-tree');
  return form.siblingsIn(tree, { parentId: parentChannelId }).some((sibling) => sibling.name === name);
}

export async function create(channel: Channel): Promise<void> {
  const { draft, powers, password, name, siblings, parentChannelId } = channel;
  try {
    await channel.loaded.connection.call('connection:create-channel', {
      ...draft.value,
      name,
      neededPowers: powers.value,
      parentChannelId,
      ...form.passwordIn(password, true),
    });
  } catch (error) {
    const wasThere = siblings.some((sibling) => sibling.name === name);
    if (isRefusal(error) || wasThere || !(await isMade(channel))) throw error;
  }
}

/** False when the user would rather keep what somebody else has written. */
export async function change(channel: Channel): Promise<boolean> {
  const { draft, powers, password, channelId, meant } = channel;
  const { call, left } = channel.loaded.connection;
  const sent = { form: draft.changes, powers: powers.changes };
  const changes =
    'orderAfterChannelId' in sent.form
      ? { ...sent.form, orderAfterChannelId: draft.value.orderAfterChannelId }
      : sent.form;
  const record = form.changesOf(changes, sent.powers, draft.baseline!.name, password);
  if (!record) return true;
  // Of the description only the server knows the newest.
  const refresh = 'description' in record;
  const now = await call('connection:get-channel-edit-details', { channelId, refresh }).catch(() => null);
  if (!(await isStillMeant(meant.current, now?.name, left))) return false;
  meant.current = now?.name ?? meant.current;
  for (const field of ['topic', 'description'] as const) {
    const before = draft.baseline![field];
    if (field in record && !(await mayReplaceText(before, now?.[field], left))) return false;
  }
  await call('connection:edit-channel', { channelId, ...record });
  meant.current = record.name ?? meant.current;
  draft.saved(sent.form);
  powers.saved(sent.powers);
  channel.setSecret((typed) => (typed.password === password ? NO_PASSWORD : typed));
  return true;
}
