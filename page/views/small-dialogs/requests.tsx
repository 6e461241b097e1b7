// The dialogs that complete a poke, a kick or a ban.
import { useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { Asked } from '../../contract';
import { t } from '../../i18n';
import { wrapping } from '../../lib/wrapping';
import { allowedBanOptions, useOwnPermissions } from '../../menus/permissions';
import { shouldLogEvent, showOsNotification } from '../../services/events/notifications';
import { channelLabel, findNode, findPerson, parentOf } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { draftPlaceAt } from '../../store/drafts';
import {
  type BanKinds,
  type BanRequest,
  type ClientTarget,
  type KickRequest,
  MAX_REASON,
} from '../../store/moderation';
import { Checkbox, TextField } from '../../ui';
import { useForm } from '../../window/drafts';
import { ActionDialog } from '../shared/ActionDialog';
import { BanDuration } from '../shared/BanDuration';
import { PresetPicker } from '../shared/PresetPicker';

const named = (name: string, text: string) => [name, text].filter(Boolean).join(': ');

/** What is written about somebody waits for them, also when they or the user have left the server. */
function usePersonForm<Form extends string | object>(what: string, person: BanRequest, empty: Form) {
  const [place] = useState(() => draftPlaceAt(person.at, what, person.clientUniqueId || person.nickname));
  const [form, setForm] = useForm(place, empty);
  return [form, setForm, place] as const;
}

export function PokeDialog({ at, ...person }: ClientTarget) {
  const { nickname } = person;
  const [message, setMessage, place] = usePersonForm<string>('poke', { at, ...person }, '');

  async function poke(asked: Asked) {
    await orvaneInvoke('connection:poke', { ...person, message, ...at, ...asked });
    void showOsNotification(t('poke.title'), `${nickname}: ${message}`, 'poke-sent');
    const text = [t('event.pokeSent', { name: nickname }), message.trim()].filter(Boolean).join(': ');
    if (shouldLogEvent('poke-sent')) mainStore().pushLocalEvent(text);
  }

  return (
    <ActionDialog
      title={t('poke.title')}
      icon="client-poke"
      confirmLabel={t('common.ok')}
      failureText={t('poke.failed')}
      written={named(nickname, message)}
      act={poke}
      place={place}
      onClose={mainStore().clearPokeSendTarget}
    >
      <p className={wrapping(nickname)}>{t('poke.recipient', { name: nickname })}</p>
      <TextField autoFocus label={t('poke.reason')} value={message} onChange={setMessage} />
    </ActionDialog>
  );
}

interface ReasonProps {
  category: 'kick' | 'ban';
  label: string;
  value: string;
  onChange(reason: string): void;
}

function Reason({ category, ...field }: ReasonProps) {
  return (
    <>
      <TextField autoFocus maxLength={MAX_REASON} placeholder={t('moderation.optionalPlaceholder')} {...field} />
      <PresetPicker category={category} onPick={field.onChange} />
    </>
  );
}

/** A kick reaches people wherever they are: whoever has left the channel by themselves isn't thrown out of the next. */
function useDeparture(person: ClientTarget, channelId?: string | null): string | undefined {
  const before = useMainStore(({ tree }) => findNode(tree, channelId));
  const now = useMainStore(({ tree }) => parentOf(tree, findPerson(tree, person)?.id ?? ''));
  if (!channelId || !now || now.id === channelId) return undefined;
  const from = before ? channelLabel(before) : '';
  return t('log.clientSwitched', { name: person.nickname, from, to: channelLabel(now) });
}

export function KickDialog({ reasonId, channelId, ...person }: KickRequest) {
  const { nickname: name } = person;
  const [reason, setReason, place] = usePersonForm<string>('kick', person, '');
  const departure = useDeparture(person, channelId);
  const fromChannel = reasonId === 4;
  return (
    <ActionDialog
      title={fromChannel ? t('moderation.kickChannelTitle') : t('moderation.kickServerTitle')}
      icon={fromChannel ? 'client-kick_channel' : 'client-kick_server'}
      confirmLabel={fromChannel ? t('context.user.kickChannel') : t('context.user.kickServer')}
      danger
      failureText={t('moderation.kickFailed')}
      written={named(name, reason)}
      act={(asked) => mainStore().confirmKickRequest(reason, asked)}
      obstacle={fromChannel ? departure : undefined}
      place={place}
      onClose={mainStore().clearKickRequest}
    >
      <p className={wrapping(name)}>
        {fromChannel ? t('moderation.kickChannelBody', { name }) : t('moderation.kickServerBody', { name })}
      </p>
      <Reason category="kick" label={t('moderation.kickReasonLabel')} value={reason} onChange={setReason} />
    </ActionDialog>
  );
}

const BAN_KINDS = ['uid', 'ip', 'hwid', 'name'] as const;
const ONLY_UID: BanKinds = { uid: true, ip: false, hwid: false, name: false };
const NEW_BAN = { reason: '', duration: 0, uid: true, ip: true, hwid: true, name: false };

export function BanDialog({ clientId = 0, ...person }: BanRequest) {
  const { nickname } = person;
  const [form, setForm, place] = usePersonForm('ban', person, NEW_BAN);
  const { reason, duration } = form;
  const allowed = allowedBanOptions(useOwnPermissions());
  const online = clientId > 0;
  const ticked = Object.fromEntries(BAN_KINDS.map((kind) => [kind, form[kind] && allowed[kind]])) as BanKinds;
  const kinds = online ? ticked : ONLY_UID;
  const labels = {
    uid: t('moderation.banKind.uid'),
    ip: t('moderation.banKind.ip'),
    hwid: t('moderation.banKind.hwid'),
    name: t('moderation.banKind.name'),
  };

  return (
    <ActionDialog
      title={t('moderation.banTitle')}
      icon="client-ban_client"
      confirmLabel={t('context.user.ban')}
      danger
      ready={Object.values(kinds).includes(true)}
      failureText={t('moderation.banFailed')}
      written={named(nickname, reason)}
      act={(asked) => mainStore().confirmBanRequest(reason, duration, kinds, asked)}
      place={place}
      onClose={mainStore().clearBanRequest}
    >
      <p className={wrapping(nickname)}>{t('moderation.banBody', { name: nickname })}</p>
      <Reason
        category="ban"
        label={t('moderation.banReasonLabel')}
        value={reason}
        onChange={(reason) => setForm({ reason })}
      />
      <BanDuration
        label={t('moderation.banDurationLabel')}
        value={duration}
        onChange={(duration) => setForm({ duration })}
      />
      {online && (
        <fieldset className="ban-kinds">
          <legend className="yorn-field-label">{t('moderation.banKinds')}</legend>
          {BAN_KINDS.map((kind) => (
            <div key={kind} title={allowed[kind] ? undefined : t('moderation.banKindNoPermission')}>
              <Checkbox
                label={labels[kind]}
                checked={kinds[kind]}
                disabled={!allowed[kind]}
                onChange={(on) => setForm({ [kind]: on })}
              />
            </div>
          ))}
        </fieldset>
      )}
    </ActionDialog>
  );
}
