import './connect.css';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import type { ClientIdentity, ConnectionTabInfo, ForumIdentity } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { readText, writeSetting } from '../../lib/settings';
import {
  DEFAULT_IDENTITY_KEY,
  defaultIdentityId,
  forumProfileId,
  isForumProfile,
} from '../../services/profiles/identities';
import {
  firstRealNickname,
  isPlaceholderNickname,
  lastNickname,
  LONGEST_NICKNAME,
} from '../../services/profiles/nickname';
import { mainStore, useMainStore } from '../../store';
import { tabOf } from '../../store/access';
import { askForNickname } from '../../store/connection';
import { Button, EmptyState, Notice, Row, Select, Spacer, TextField } from '../../ui';
import { useShownQuestion } from '../../ui/confirm';
import {
  activeAudioProfile,
  applyAudioProfile,
  audioProfileName,
  audioProfiles,
} from '../../voice-control/audio-profiles';
import { useShownPrompt } from '../../window/prompt';
import { useOpening } from '../../window/route';
import { useShownWhen } from '../../window/standing';
import { useAction } from '../../window/use-action';
import { useLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { useWindowFits } from './fit-window';

const LAST_ADDRESS_KEY = 'orvane.connect.lastAddress';

/** What the form starts with. */
interface Start {
  identities: ClientIdentity[];
  active?: ClientIdentity;
  failure?: string;
}

async function fetchStart(): Promise<Start> {
  try {
    await mainStore().bootstrap({ followsTree: false });
    return { identities: await orvaneInvoke('identity:list'), active: await orvaneInvoke('identity:get-active') };
  } catch (error) {
    return { identities: [], failure: errorText(error) };
  }
}

function firstFields({ identities, active }: Start, lost?: ConnectionTabInfo) {
  const { forumIdentity, serverInfo } = mainStore();
  const stored = defaultIdentityId();
  const chosen =
    isForumProfile(stored, forumIdentity) && (!lost || lost.identity === active?.id)
      ? { id: stored, name: forumIdentity.username }
      : (identities.find(({ id }) => id === (lost?.identity ?? stored)) ?? active);
  return {
    address: lost?.address || readText(LAST_ADDRESS_KEY) || serverInfo?.serverNickname || serverInfo?.address || '',
    password: '',
    nickname: firstRealNickname(lost?.nickname, chosen?.name, lastNickname()) ?? '',
    defaultChannel: '',
    channelPassword: '',
    privilegeKey: '',
    identityId: chosen?.id ?? '',
  };
}

function forumLabel({ username, isStaff, isPremium }: ForumIdentity, t: Translate): string {
  const roles = [isStaff && t('connect.forumStaffSuffix'), isPremium && t('connect.forumPremiumSuffix')];
  return [username, ...roles, t('connect.forumIdentitySuffix')].filter(Boolean).join(' ');
}

export default function ConnectWindow() {
  const { t } = useI18n();
  useWindow(t('connect.title'));
  const { data: start } = useLoader(fetchStart);
  const opening = useOpening();
  // For which the window was opened: another one may come to the front, or this one lose its server.
  // eslint-disable-next-line react-hooks/exhaustive-deps
  const tab = useMemo(() => tabOf(mainStore().activeConnectionId), [opening, start]);
  useShownWhen(start !== undefined);
  if (!start) return <EmptyState>{t('connect.loading')}</EmptyState>;
  return <ConnectForm key={tab?.ended && tab.id} start={start} tab={tab} />;
}

function ConnectForm({ start, tab }: { start: Start; tab?: ConnectionTabInfo }) {
  const { t } = useI18n();
  const state = useMainStore((store) => store.connectionState);
  const forum = useMainStore((store) => store.forumIdentity);
  const { busy, error, setError, run } = useAction(start.failure);
  const [first] = useState(() => firstFields(start, tab?.ended && tab));
  const [fields, setFields] = useState(first);
  // Nobody is to be known somewhere by an identity that they haven't seen.
  const [showsMore, setShowsMore] = useState(first.identityId !== firstFields(start).identityId);
  const isPrompting = useShownPrompt(({ shown }) => shown !== null);
  const isConfirming = useShownQuestion(({ shown }) => shown !== null);
  const form = useRef<HTMLFormElement>(null);
  useWindowFits(form, isPrompting || isConfirming);
  // What is typed replaces the last address.
  useLayoutEffect(() => (document.activeElement as HTMLInputElement).select?.(), []);

  const change = (patch: Partial<typeof fields>) => setFields((before) => ({ ...before, ...patch }));
  const field = (name: keyof typeof fields) => ({
    name,
    label: t(`connect.${name}`),
    value: fields[name],
    onChange: (value: string) => change({ [name]: value }),
  });
  const useForumIdentity = isForumProfile(fields.identityId, forum);
  const profiles = [
    ...start.identities.map(({ id, name }) => ({ value: id, label: name, name })),
    ...(forum ? [{ value: forumProfileId(forum), label: forumLabel(forum, t), name: forum.username }] : []),
  ];

  function chooseIdentity(identityId: string) {
    change({ identityId, nickname: profiles.find(({ value }) => value === identityId)?.name || fields.nickname });
  }

  function connect(newTab: boolean, nickname = fields.nickname) {
    const address = fields.address.trim();
    if (!address) return setError(t('connect.errorAddressRequired'));
    if (!useForumIdentity && isPlaceholderNickname(nickname)) return void askFirst(newTab);
    void run(async () => {
      const begun = await mainStore().connect({
        ...fields,
        address,
        nickname: nickname.trim(),
        identityId: useForumIdentity ? start.active?.id : fields.identityId,
        useForumIdentity,
        privilegeKey: fields.privilegeKey.trim() || undefined,
        newTab,
        connectionId: tab?.id ?? 'none',
        skipNicknamePrompt: true,
        showsFailure: true,
      });
      if (!begun) return;
      writeSetting(LAST_ADDRESS_KEY, address);
      // Who is known to one server by an identity of its own goes on as before to all others.
      if (fields.identityId !== first.identityId) writeSetting(DEFAULT_IDENTITY_KEY, fields.identityId);
      await closeWindow();
    });
  }

  async function askFirst(newTab: boolean) {
    const nickname = await askForNickname(fields.identityId);
    if (!nickname) return;
    change({ nickname });
    connect(newTab, nickname);
  }

  const isConnected = state === 'connected';
  return (
    <div className="connect-window">
      <form
        ref={form}
        className="connect-form"
        onSubmit={(event) => {
          event.preventDefault();
          if (!busy && state !== 'connecting') connect(false);
        }}
      >
        <div className="connect-fields">
          <TextField {...field('address')} autoFocus placeholder={t('connect.addressPlaceholder')} />
          <TextField
            {...field('password')}
            autoFocus={tab?.ended?.isPasswordWrong}
            type="password"
            placeholder={t('common.optional')}
          />
          <TextField {...field('nickname')} maxLength={LONGEST_NICKNAME} />
        </div>
        {showsMore && (
          <div className="connect-fields is-more">
            <TextField {...field('defaultChannel')} placeholder="/Lobby" />
            <TextField {...field('channelPassword')} type="password" placeholder={t('common.optional')} />
            <AudioProfileSelect onFailure={setError} />
            <Select {...field('identityId')} options={profiles} onChange={chooseIdentity} />
            <TextField {...field('privilegeKey')} placeholder={t('common.optional')} />
          </div>
        )}
        <Notice kind="error">{error}</Notice>
        <Row>
          <Button
            variant="quiet"
            className="connect-more"
            aria-expanded={showsMore}
            onClick={() => setShowsMore(!showsMore)}
          >
            {showsMore ? t('connect.less') : t('connect.more')}
          </Button>
          <Spacer />
          <Button onClick={closeWindow}>{t('connect.cancel')}</Button>
          <Button
            disabled={busy || !isConnected}
            title={isConnected ? t('connect.newTabTitle') : t('connect.newTabDisabledTitle')}
            onClick={() => connect(true)}
          >
            {t('connect.newTab')}
          </Button>
          <Button type="submit" variant="primary" disabled={busy || state === 'connecting'}>
            {t('connect.submit')}
          </Button>
        </Row>
      </form>
    </div>
  );
}

function AudioProfileSelect({ onFailure }: { onFailure(text: string): void }) {
  const { t } = useI18n();
  const profiles = audioProfiles();
  const voiceState = useMainStore((store) => store.voiceState);
  const apply = (id: string) =>
    applyAudioProfile(profiles.find((profile) => profile.id === id)!).catch((error) => onFailure(errorText(error)));
  return (
    <Select
      label={t('connect.audioProfile')}
      options={profiles.map((profile) => ({ value: profile.id, label: audioProfileName(profile) }))}
      value={activeAudioProfile(voiceState)?.id ?? ''}
      onChange={apply}
    />
  );
}
