import { orvaneInvoke } from '../../bridge';
import type { ForumIdentity, UserInfo } from '../../contract';
import { t, useI18n } from '../../i18n';
import { useNow } from '../../services/chat/time-stamps';
import { findContact, useContactBook } from '../../services/contacts/contacts';
import { contactDisplayName } from '../../services/contacts/rules';
import { activityLabel } from '../../services/tree/activity';
import { clientIdOf, findNode } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { here, sameConnection } from '../../store/access';
import { serverLeft } from '../../store/endings';
import { takeUserInfo } from '../../store/selection';
import { usePing } from '../../window/ping';
import { useAction } from '../../window/use-action';
import { Button, classes, initials, durationText, formatMilliseconds } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { avatarColour, useAvatarPicture } from '../shared/Avatar';
import { CountryFlag, countryName } from '../shared/CountryFlag';
import { ForumBadge } from '../shared/ForumBadge';
import { Chips, InfoCard, Property, Ticking } from './parts';
import { orUnknown } from './words';

export function ClientCard({ client }: { client: UserInfo }) {
  const { t, intlLocale } = useI18n();
  const contact = findContact(client.isOwnClient ? null : client.uniqueId, useContactBook());
  const isPresent = useMainStore(({ tree }) => findNode(tree, client.id) !== undefined);
  const ping = usePing(isPresent ? clientIdOf(client) : undefined);
  const forumIdentity = useMainStore((store) => (client.isOwnClient ? store.forumIdentity : null));

  return (
    <InfoCard
      of={client}
      facts={[
        [client.isOwnClient ? t('infoPanel.youSpeakingIn') : t('infoPanel.speakingIn'), orUnknown(client.channelName)],
        [
          client.isOwnClient ? t('infoPanel.yourPing') : t('infoPanel.ping'),
          ping === null ? '…' : formatMilliseconds(ping),
        ],
      ]}
      picture={<Portrait client={client} hidden={contact?.ignore.avatar} />}
      name={
        <span className={classes(client.isRecording && 'is-recording')}>
          {client.isRecording && `${t('channelTree.recordingTag')} `}
          {contactDisplayName(client.nickname, contact)}
        </span>
      }
      role={
        <>
          {client.serverGroups[0] || t('infoPanel.userGroup')}
          {client.badges.map(
            ({ imageUrl, name }) => imageUrl && <ForumBadge key={imageUrl} address={imageUrl} name={name} />,
          )}
          <CountryFlag code={client.country} />
        </>
      }
      actions={client.isOwnClient && <AvatarActions client={client} />}
      side={
        <>
          <Chips label={t('infoPanel.channelGroup')} texts={[orUnknown(client.channelGroup)]} />
          <Chips label={t('infoPanel.serverGroups')} texts={client.serverGroups} />
        </>
      }
    >
      <Property label={t('infoPanel.onlineSince')}>
        {client.lastConnectedAt ? <OnlineTime since={client.lastConnectedAt} /> : orUnknown(client.onlineSince)}
      </Property>
      <Property label={t('infoPanel.country')}>{orUnknown(countryName(client.country, intlLocale))}</Property>
      <Property label={t('infoPanel.forumAccount')} otherwise={t('infoPanel.notLinked')}>
        {client.forumAccount || (forumIdentity && forumText(forumIdentity))}
      </Property>
      <Property label={t('infoPanel.version')} title={client.version}>
        {versionText(client)}
      </Property>
      <Property label={t('infoPanel.description')} otherwise={t('infoPanel.noDescription')}>
        {client.description}
      </Property>
      <Property label={t('infoPanel.activity')}>{activityLabel(client.activity)}</Property>
      <Property label={t('infoPanel.talkRequest')}>{client.talkRequest && client.talkRequestMessage}</Property>
    </InfoCard>
  );
}

function forumText({ username, isStaff, isPremium }: ForumIdentity): string {
  return `${username}${isStaff ? ` (${t('common.team')})` : ''}${isPremium ? ` (${t('common.premium')})` : ''}`;
}

function versionText({ version, platform }: UserInfo): string {
  const short = version.trim().split(/\s+/)[0];
  if (['', 'Unbekannt', t('common.unknown')].includes(short)) return platform || t('common.unknown');
  return platform ? t('infoPanel.versionOn', { version: short, platform }) : short;
}

const OnlineTime = ({ since }: { since: number }) => <Ticking text={durationText(useNow(1000) / 1000 - since)} />;

function Portrait({ client, hidden }: { client: UserInfo; hidden?: boolean }) {
  const { uniqueId, avatarHash, nickname } = client;
  const picture =
    useAvatarPicture(!hidden && uniqueId && avatarHash ? { uniqueId, avatarHash } : null) ?? client.avatarUrl;
  if (picture && !hidden) return <img src={picture} alt="" draggable={false} />;
  return (
    <span className="info-initials" style={{ background: avatarColour(uniqueId || nickname) }} aria-hidden>
      {initials(nickname, { ofOneWord: 1 })}
    </span>
  );
}

function AvatarActions({ client }: { client: UserInfo }) {
  const { pushError } = mainStore();
  const { busy, run } = useAction();

  async function upload() {
    const [at, stillHere] = [here(), sameConnection()];
    const filePath = await orvaneInvoke('app:show-open-dialog', {
      title: t('infoPanel.uploadAvatarDialogTitle'),
      filters: [{ name: t('infoPanel.imagesFilter'), extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp'] }],
      ...at,
    });
    if (typeof filePath !== 'string') return;
    const avatar = await orvaneInvoke('connection:upload-avatar', { filePath, ...at });
    // On another server the same id is somebody else's.
    if (stillHere()) takeUserInfo({ ...client, ...avatar });
  }

  async function remove() {
    const stillHere = sameConnection();
    const at = here();
    // With a new picture this button appears where "Upload" was clicked, maybe twice.
    if (!(await confirmRemoval(t('infoPanel.removeAvatarConfirm'), serverLeft(), 'remove')) || !stillHere()) return;
    await orvaneInvoke('connection:delete-avatar', at);
    if (stillHere()) takeUserInfo({ ...client, avatarHash: null, avatarUrl: null });
  }

  return (
    <>
      <Button disabled={busy} onClick={() => run(() => upload().catch(pushError))}>
        {t('infoPanel.uploadAvatar')}
      </Button>
      {(client.avatarHash || client.avatarUrl) && (
        <Button disabled={busy} onClick={() => run(() => remove().catch(pushError))}>
          {t('common.remove')}
        </Button>
      )}
    </>
  );
}
