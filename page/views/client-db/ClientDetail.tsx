import type { ClientDbEntry } from '../../contract';
import { t } from '../../i18n';
import { Badge, Button, Facts, formatCount, formatDate, Row } from '../../ui';
import { loggedCopy } from '../shared/copied';
import { Monogram } from '../shared/Monogram';

interface Props {
  client: ClientDbEntry;
  online: boolean;
  busy: boolean;
  onBan(): void;
  onDelete(): void;
  onPermissions(): void;
}

export function ClientDetail({ client, online, busy, onBan, onDelete, onPermissions }: Props) {
  const { clientDatabaseId, nickname, uniqueId, lastConnected, created, totalConnections, lastIp, description } =
    client;
  const fact = (label: string, text: string, code = false) => ({
    ...{ label, code, value: text || '—' },
    copy: text ? { text, ...loggedCopy(label) } : undefined,
  });
  return (
    <>
      <Row>
        <Monogram name={nickname || '?'} />
        <h2>{nickname || '—'}</h2>
        <Badge kind={online ? 'success' : undefined}>{t(online ? 'clientDb.online' : 'clientDb.offline')}</Badge>
      </Row>
      <Facts
        facts={[
          { label: t('clientDb.dbId'), value: clientDatabaseId },
          fact(t('clientDb.uniqueId'), uniqueId, true),
          fact(t('clientDb.nickname'), nickname),
          { label: t('clientDb.lastConnected'), value: formatDate(lastConnected) },
          { label: t('clientDb.firstConnected'), value: formatDate(created) },
          { label: t('clientDb.connections'), value: formatCount(totalConnections) },
          { label: t('clientDb.lastIp'), value: lastIp || '—', code: true },
          { label: t('clientDb.description'), value: description },
        ]}
      />
      <Row className="is-wrapping">
        <Button disabled={busy} onClick={onPermissions}>
          {t('clientDb.openPermissions')}
        </Button>
        <Button variant="danger" disabled={busy || (!uniqueId && !nickname)} onClick={onBan}>
          {t('clientDb.addBan')}
        </Button>
        <Button variant="danger" disabled={busy} onClick={onDelete}>
          {t('clientDb.delete')}
        </Button>
      </Row>
    </>
  );
}
