import type { BanEntry, BanTrigger } from '../../contract';
import { useState } from 'react';
import { t } from '../../i18n';
import { Badge, Button, Facts, formatDate, formatDuration, Notice, Row, Spinner } from '../../ui';
import type { ConnectionCall } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { endOf, RULES, targetOf } from './bans';

const PAGE = 100;

/** Who tried to connect in spite of the ban. */
function Rejected({ banId, call }: { banId: number; call: ConnectionCall }) {
  const [found, setFound] = useState<BanTrigger[]>();
  const [mayHaveMore, setMayHaveMore] = useState(false);
  const { busy, error, run } = useAction();

  const load = (before: BanTrigger[]) =>
    run(async () => {
      const page = await call('connection:list-ban-triggers', { banId, offset: before.length, limit: PAGE });
      setFound([...before, ...page]);
      setMayHaveMore(page.length === PAGE);
    });

  return (
    <>
      <h3>
        {t('banList.rejected')} {found && <Badge>{found.length}</Badge>}
      </h3>
      {!found && <span className="yorn-hint">{t('banList.rejectedHint')}</span>}
      {found?.length === 0 && <span className="yorn-hint">{t('banList.noRejected')}</span>}
      {found?.map(({ nickname, timestamp, uniqueId, ip, hardwareId }, index) => (
        <Facts
          key={index}
          facts={[
            { label: nickname || '—', value: formatDate(timestamp, 'short') },
            { label: t('banList.field.uid'), value: uniqueId || '—', code: true },
            { label: t('banList.field.ip'), value: ip || '—', code: true },
            { label: t('banList.field.hwid'), value: hardwareId || '—', code: true },
          ]}
        />
      ))}
      <Notice kind="error">{error}</Notice>
      <Row>
        <Button disabled={busy} onClick={() => load([])}>
          {busy && <Spinner />} {found ? t('common.refresh') : t('banList.show')}
        </Button>
        {found && mayHaveMore && (
          <Button disabled={busy} onClick={() => load(found)}>
            {t('banList.loadMore')}
          </Button>
        )}
      </Row>
    </>
  );
}

interface Props {
  ban: BanEntry;
  isOwn: boolean;
  call: ConnectionCall;
  busy: boolean;
  onEdit(): void;
  onUnban(): void;
}

export function BanDetail({ ban, isOwn, call, busy, onEdit, onUnban }: Props) {
  const end = endOf(ban);
  const left = end && end - Date.now();
  const remaining =
    left && (left > 0 ? t('banList.timeLeft', { time: formatDuration(left / 1000) }) : t('banList.expired'));
  const duration = ban.durationSeconds ? formatDuration(ban.durationSeconds) : t('banList.permanent');
  return (
    <>
      <h2>{targetOf(ban) || t('banList.number', { id: ban.banId })}</h2>
      <Row className="is-wrapping">
        <span className="yorn-hint">{t('banList.number', { id: ban.banId })}</span>
        {isOwn && <Badge kind="accent">{t('banList.own')}</Badge>}
        {!ban.durationSeconds && <Badge kind="error">{t('banList.permanent')}</Badge>}
      </Row>
      <Facts
        facts={[
          ...RULES.map((rule) => ({
            label: t(`banList.field.${rule}`),
            value: ban[rule],
            copy: ban[rule],
            code: rule !== 'name',
          })),
          { label: t('banList.columnReason'), value: ban.reason || t('banList.noReason') },
          { label: t('banList.createdBy'), value: ban.invokerName || '—' },
          { label: t('banList.columnCreated'), value: formatDate(ban.created) },
          { label: t('banList.columnDuration'), value: duration },
          { label: t('banList.expires'), value: end ? `${formatDate(end)} · ${remaining}` : t('banList.never') },
        ]}
      />
      <Rejected key={ban.banId} banId={ban.banId} call={call} />
      <Row className="is-wrapping">
        <Button variant="danger" disabled={busy} onClick={onUnban}>
          {t('banList.unban')}
        </Button>
        <Button disabled={busy} onClick={onEdit}>
          {t('common.edit')}
        </Button>
      </Row>
    </>
  );
}
