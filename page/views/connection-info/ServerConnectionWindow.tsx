import { t } from '../../i18n';
import { EmptyState, Spinner, formatMilliseconds } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import { useWindow } from '../../window/use-window';
import { translatedUptime } from '../shared/uptime';
import { writtenBytes, writtenPercent, writtenRate } from './figures';
import { amountRows, Frame, lossTone, pingTone, Tiles, Traffic, Trend } from './parts';
import { useFigures } from './use-figures';

export default function ServerConnectionWindow() {
  useWindow(t('connInfo.server.title'));
  const { call, connected } = useWindowConnection();
  const { data, error, samples } = useFigures(
    'server connection',
    () => call('connection:get-server-connection-info'),
    ({ pingMs, packetLossPercent }) => ({ ping: pingMs, loss: packetLossPercent }),
  );
  if (!connected) return <EmptyState>{t('status.disconnected')}</EmptyState>;
  if (!data) return <EmptyState icon={!error && <Spinner />}>{error || t('common.loading')}</EmptyState>;

  const now = { ping: data.pingMs, loss: data.packetLossPercent };
  return (
    <Frame
      icon="server"
      name={data.name}
      address={data.address}
      pills={[data.version, data.platform]}
      latest={now}
      error={error}
    >
      <Tiles
        tiles={[
          { label: t('connInfo.averagePing'), value: formatMilliseconds(now.ping), tone: pingTone(now) },
          { label: t('connInfo.averageLoss'), value: writtenPercent(now.loss), tone: lossTone(now.loss) },
          { label: t('connInfo.uptime'), value: translatedUptime(data.uptime) || '—' },
        ]}
      />
      <Trend samples={samples} />
      <Traffic
        rows={[
          ...amountRows(data),
          [
            t('connInfo.filetransferBandwidth'),
            writtenRate(data.filetransferBandwidthReceived),
            writtenRate(data.filetransferBandwidthSent),
          ],
          [
            t('connInfo.filetransferBytes'),
            writtenBytes(data.filetransferBytesReceived),
            writtenBytes(data.filetransferBytesSent),
          ],
        ]}
      />
    </Frame>
  );
}
