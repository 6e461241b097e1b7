import { useEffect, useState } from 'react';
import { closeWindow } from '../../bridge';
import type { ClientConnectionInfo } from '../../contract';
import { t } from '../../i18n';
import { EmptyState, Spinner, Tabs, formatMilliseconds } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { useWindow } from '../../window/use-window';
import { writtenBytes, writtenClock, writtenPercent, writtenRate } from './figures';
import { amountRows, Frame, lossTone, pingTone, Tiles, Traffic, type TrafficRow, Trend } from './parts';
import { useFigures } from './use-figures';

const GROUPS = ['total', 'speech', 'keepalive', 'control'] as const;
type TabName = (typeof GROUPS)[number] | 'quota';

function Quota({ label, used, quota }: { label: string; used: number; quota: number | 'unlimited' }) {
  const unlimited = quota === 'unlimited';
  const part = unlimited ? 1 : quota > 0 ? Math.min(1, used / quota) : 0;
  const usedText = writtenBytes(used);
  return (
    <div className="connection-quota">
      <strong>{label}</strong>
      <span>{unlimited ? usedText : t('connInfo.usedOf', { used: usedText, total: writtenBytes(quota) })}</span>
      <div className={`connection-bar yorn-progress ${unlimited ? 'is-unlimited' : part > 0.9 ? 'is-full' : ''}`}>
        <span style={{ width: `${Math.max(part * 100, used > 0 ? 1.5 : 0)}%` }} />
      </div>
      <span className="yorn-hint">
        {t('connInfo.used')} {usedText}
      </span>
      <span className="yorn-hint">
        {t('connInfo.remaining')} {unlimited ? t('connInfo.unlimited') : writtenBytes(Math.max(0, quota - used))}
      </span>
    </div>
  );
}

function rowsOf(data: ClientConnectionInfo, group: (typeof GROUPS)[number]): TrafficRow[] {
  const stats = data[group];
  const files: TrafficRow = [
    t('connInfo.filetransferBandwidth'),
    writtenRate(data.filetransferBandwidthReceived),
    writtenRate(data.filetransferBandwidthSent),
  ];
  return [
    [
      t('connInfo.packetLoss'),
      writtenPercent(stats.packetLossIncomingPercent),
      writtenPercent(stats.packetLossOutgoingPercent),
    ],
    ...amountRows(stats),
    ...(group === 'total' ? [files] : []),
  ];
}

function Details({ data }: { data: ClientConnectionInfo }) {
  const [tab, setTab] = useState<TabName>('total');
  return (
    <>
      <Tabs
        label={t('connInfo.traffic')}
        value={tab}
        onChange={setTab}
        tabs={[...GROUPS, 'quota' as const].map((id) => ({ id, label: t(`connInfo.tab.${id}`) }))}
      />
      {tab === 'quota' ? (
        <>
          <Quota label={t('connInfo.download')} used={data.monthBytesDownloaded} quota={data.downloadQuota} />
          <Quota label={t('connInfo.upload')} used={data.monthBytesUploaded} quota={data.uploadQuota} />
        </>
      ) : (
        <Traffic rows={rowsOf(data, tab)} />
      )}
    </>
  );
}

export default function ClientConnectionWindow() {
  const { clientId = 0, uniqueId, nickname = '' } = useDialogParams('client-connection-info');
  useWindow(t('connInfo.client.titleWithNick', { nickname }));
  const { call, connected } = useWindowConnection();
  useEffect(() => {
    if (!connected) void closeWindow();
  }, [connected]);
  const { data, error, samples } = useFigures(
    `connection of ${clientId} ${uniqueId}`,
    () => call('connection:get-client-connection-info', { clientId, uniqueId }),
    ({ pingMs, total }) => ({ ping: pingMs, loss: total.packetLossTotalPercent }),
  );
  if (!data) {
    const text = error || (data === null ? t('connInfo.noData') : t('common.loading'));
    return <EmptyState icon={!error && data !== null && <Spinner />}>{text}</EmptyState>;
  }

  const now = { ping: data.pingMs, loss: data.total.packetLossTotalPercent };
  return (
    <Frame
      icon="user"
      name={data.nickname || nickname}
      address={data.address}
      hidden={t('connInfo.hidden')}
      latest={now}
      error={error}
    >
      <Tiles
        tiles={[
          {
            label: t('connInfo.ping'),
            value: formatMilliseconds(now.ping),
            note: `± ${formatMilliseconds(data.pingDeviationMs, 1)}`,
            tone: pingTone(now),
          },
          {
            label: t('connInfo.packetLoss'),
            value: writtenPercent(now.loss),
            tone: lossTone(now.loss),
          },
          { label: t('connInfo.duration'), value: writtenClock(data.connectedTimeMs) },
          { label: t('connInfo.idle'), value: writtenClock(data.idleTimeMs) },
        ]}
      />
      <Trend samples={samples} />
      <Details key={clientId} data={data} />
    </Frame>
  );
}
