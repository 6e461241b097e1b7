import type { RefObject } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { ForumIdentity } from '../../contract';
import { useI18n } from '../../i18n';
import { forumProfileId, isForumProfile } from '../../services/profiles/identities';
import { FALLBACK_NICKNAME, LONGEST_NICKNAME } from '../../services/profiles/nickname';
import { useMainStore } from '../../store';
import { Card, Select, Switch, TextField } from '../../ui';
import { useLoader } from '../../window/use-loader';
import type { Draft } from './draft';

interface Props {
  draft: Draft;
  labelField: RefObject<HTMLInputElement>;
  onChange(patch: Partial<Draft>): void;
}

function forumLabel({ username, isStaff, isPremium }: ForumIdentity): string {
  const roles = [isStaff && 'Stuff', isPremium && 'Premium'].filter(Boolean).join(', ');
  return `${username}${roles && ` (${roles})`} (Orvane Forum)`;
}

export function BookmarkEditor({ draft, labelField, onChange }: Props) {
  const { t } = useI18n();
  const forum = useMainStore((store) => store.forumIdentity);
  const { data: identities = [] } = useLoader(() => orvaneInvoke('identity:list'));

  const field = (name: Exclude<keyof Draft, 'connectOnStartup'>) => ({
    name,
    label: t(`bookmarks.${name}`),
    value: draft[name],
    onChange: (value: string) => onChange({ [name]: value }),
  });
  const profiles = [
    { value: '', label: t('bookmarks.activeProfile') },
    ...identities.map(({ id, name }) => ({ value: id, label: name })),
    ...(forum ? [{ value: forumProfileId(forum), label: forumLabel(forum) }] : []),
  ];
  const chooseIdentity = (identityId: string) =>
    onChange({ identityId, ...(isForumProfile(identityId, forum) && { nickname: forum.username }) });

  return (
    <>
      <header className="bookmark-header">
        <input
          ref={labelField}
          className="yorn-input"
          name="label"
          spellCheck={false}
          autoComplete="off"
          placeholder={t('bookmarks.label')}
          aria-label={t('bookmarks.label')}
          value={draft.label}
          onChange={(event) => onChange({ label: event.target.value })}
        />
        <div className="yorn-hint yorn-ellipsis" dir="auto">
          {draft.address.trim() || t('bookmarks.setAddress')}
        </div>
      </header>
      <Card className="bookmark-section" title={t('bookmarks.connection')}>
        <div className="yorn-hint">
          {forum ? t('bookmarks.connectionHintForum', { username: forum.username }) : t('bookmarks.connectionHint')}
        </div>
        <TextField {...field('address')} hint={t('bookmarks.addressHint')} placeholder="voice.example.org" />
        <Select
          {...field('identityId')}
          mayGo
          value={draft.identityId}
          hint={t('bookmarks.identityHint')}
          options={profiles}
          onChange={chooseIdentity}
        />
        <TextField {...field('nickname')} placeholder={FALLBACK_NICKNAME} maxLength={LONGEST_NICKNAME} />
        <TextField {...field('password')} type="password" placeholder={t('common.optional')} />
        <Switch
          label={t('bookmarks.connectOnStartup')}
          hint={t('bookmarks.connectOnStartupHint')}
          checked={draft.connectOnStartup}
          onChange={(connectOnStartup) => onChange({ connectOnStartup })}
        />
      </Card>
      <Card className="bookmark-section" title={t('bookmarks.channel')}>
        <div className="yorn-hint">{t('bookmarks.channelHint')}</div>
        <TextField {...field('defaultChannel')} placeholder="/Lobby" />
        <TextField {...field('channelPassword')} type="password" placeholder={t('common.optional')} />
      </Card>
    </>
  );
}
