import type { ClientIdentity, ForumIdentity } from '../../contract';
import { t } from '../../i18n';
import { Badge, Button, Card, CommitField, Field, joined, Row, TextField, TwoLines, useMoment } from '../../ui';
import { Monogram } from '../shared/Monogram';
import type { Profile } from './profile-list';

interface Roles {
  isDefault: boolean;
  isActive: boolean;
}

export function RoleBadges({ isDefault, isActive, isInvalid }: Roles & { isInvalid: boolean }) {
  return (
    <>
      {isInvalid && <Badge kind="error">{t('common.invalid')}</Badge>}
      {isDefault && <Badge kind="accent">{t('common.standard')}</Badge>}
      {isActive && <Badge kind="success">{t('common.active')}</Badge>}
    </>
  );
}

interface Props extends Roles {
  profile: Profile;
  onRename(name: string): void;
  onFailure(error: unknown): void;
}

export function ProfileDetail({ profile, onRename, onFailure, ...roles }: Props) {
  const { identity, forum } = profile;

  function rename(typed: string) {
    const name = typed.trim();
    if (!name || name === profile.name) return false;
    onRename(name);
  }

  return (
    <>
      <header className="profile-header">
        <Monogram name={profile.name} large />
        <div>
          <h2 className="yorn-ellipsis" dir="auto">
            {profile.name}
          </h2>
          <p className="yorn-hint">{forum ? t('profiles.forumDescription') : t('profiles.identityDescription')}</p>
          <div className="profile-badges">
            <Badge>{forum ? t('profiles.forumLabel') : t('profiles.orvaneLabel')}</Badge>
            {profile.valid && <Badge>{t('common.valid')}</Badge>}
            <RoleBadges {...roles} isInvalid={!profile.valid} />
          </div>
        </div>
      </header>
      <Card title={t('profiles.profileHeading')}>
        <Field
          label={t('common.nickname')}
          hint={forum ? t('profiles.forumGivenNickname') : t('profiles.nicknameHint')}
        >
          {(wiring) => <CommitField {...wiring} readOnly={!identity} value={profile.name} onCommit={rename} />}
        </Field>
      </Card>
      <Card title={t('profiles.identityHeading')}>
        {forum && <ForumAccount account={forum} />}
        {identity && <IdentityKey identity={identity} onFailure={onFailure} />}
      </Card>
    </>
  );
}

function ForumAccount({ account }: { account: ForumIdentity }) {
  const words = joined(
    account.verified ? t('profiles.verified') : t('profiles.notVerified'),
    account.isStaff && t('common.team'),
    account.isPremium && t('common.premium'),
  );
  return (
    <Row>
      <Monogram name={account.username} />
      <TwoLines name={account.username}>{words}</TwoLines>
    </Row>
  );
}

function IdentityKey({ identity, onFailure }: { identity: ClientIdentity; onFailure(error: unknown): void }) {
  const { uniqueId = '', securityLevel } = identity;
  const [copied, showCopied] = useMoment();
  const copy = async () => navigator.clipboard.writeText(uniqueId);

  return (
    <>
      <Row>
        <TextField
          className="profile-unique-id is-code"
          label={t('profiles.uniqueId')}
          readOnly
          value={uniqueId}
          onChange={() => {}}
          onFocus={(event) => event.target.select()}
        />
        <Button
          title={t('profiles.copyUniqueId')}
          aria-live="polite"
          disabled={!uniqueId}
          onClick={() => copy().then(showCopied, onFailure)}
        >
          {copied ? t('profiles.copied') : t('common.copy')}
        </Button>
      </Row>
      <Row className="profile-level">
        <strong>{securityLevel || '—'}</strong>
        <div>
          {t('profiles.securityLevel')}
          <div className="yorn-hint">{t('profiles.improveLater')}</div>
        </div>
        <Button disabled title={t('profiles.improveLater')}>
          {t('profiles.improveSecurity')}
        </Button>
      </Row>
    </>
  );
}
