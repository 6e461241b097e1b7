import type { Presence } from '../../contract';
import { useI18n } from '../../i18n';
import type { Contact } from '../../services/contacts/contacts';
import { contactDisplayName, lastSeenText } from '../../services/contacts/rules';
import { Badge, Button, Card, CopyButton, OneLine, Row, TextField } from '../../ui';
import { openDialog } from '../../window/dialogs';
import { Monogram } from '../shared/Monogram';
import { DisplayChoice, RuleCards, StatusCard } from './controls';
import { nameOf } from './order';

interface Props {
  contact: Contact;
  online: boolean;
  /** Takes a message for the contact. */
  server?: Presence;
  onChange(change: Partial<Contact>): void;
  onRemove(): void;
}

export const STATUS_BADGES = { friend: 'success', blocked: 'error', acquaintance: undefined } as const;

export function ContactDetail({ contact, online, server, onChange, onRemove }: Props) {
  const { t } = useI18n();
  const { uniqueId, nickname, status } = contact;
  const name = nameOf(contact);
  const kind = STATUS_BADGES[status];
  const presence = online ? t('contacts.online') : t('contacts.offline');
  const write = ({ connectionId, visit }: Presence) =>
    openDialog('admin-tool', { mode: 'offlineMessageForm', uid: uniqueId, name, connectionId, visit });
  const isNewHere = online && !contact.lastSeenAt;
  return (
    <>
      <header className="contact-head yorn-row">
        <Monogram name={name} large />
        <div className="yorn-two-lines">
          <h2 className="yorn-ellipsis" dir="auto">
            {name} {kind && <Badge kind={kind}>{t(`contacts.status.${status}`)}</Badge>}
          </h2>
          <span className="yorn-hint">{isNewHere ? presence : `${presence} · ${lastSeenText(contact)}`}</span>
          <span className="yorn-hint contact-id">
            <OneLine>{uniqueId}</OneLine> <CopyButton text={uniqueId} />
          </span>
        </div>
      </header>
      <Row className="is-wrapping">
        {server && <Button onClick={() => write(server)}>{t('contacts.offlineMessage')}</Button>}
        <Button onClick={onRemove}>{t('contacts.remove')}</Button>
      </Row>
      {server && <span className="yorn-hint">{t('contacts.messageLeftOn', { server: server.label })}</span>}
      <StatusCard value={contact} onChange={onChange} />
      <Card title={t('contacts.nameAndDisplay')}>
        <TextField
          label={t('contacts.customName')}
          placeholder={nickname || t('contacts.displayName')}
          value={contact.customName}
          onChange={(customName) => onChange({ customName })}
        />
        <TextField
          label={t('contacts.phoneticName')}
          placeholder={t('contacts.phoneticHint')}
          hint={t('settings.storedOnly')}
          value={contact.phoneticName}
          onChange={(phoneticName) => onChange({ phoneticName })}
        />
        <DisplayChoice value={contact} onChange={onChange} />
        <span className="yorn-hint">
          {t('contacts.summary', {
            status: t(`contacts.status.${status}`),
            display: contactDisplayName(nickname, contact),
            nickname: nickname || '—',
          })}
        </span>
      </Card>
      <RuleCards value={contact} onChange={onChange} />
    </>
  );
}
