// What both windows of connection figures are made of.
import './connection-info.css';
import type { ReactNode } from 'react';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { closeWindow } from '../../bridge';
import { pushLocalEvent } from '../../store/event-log';
import * as figures from './figures';

interface FrameProps {
  icon: ui.LineIconName;
  name: string;
  address?: string;
  /** Stands in place of an address that is not told. */
  hidden?: string;
  pills?: string[];
  latest?: figures.Sample;
  /** Of the last question. */
  error: string;
  children: ReactNode;
}

const BADGES = { good: 'success', fair: undefined, poor: 'error' } as const;

export function Frame({ icon, name, address, hidden, pills = [], latest, error, children }: FrameProps) {
  const quality = latest && figures.qualityOf(latest);
  return (
    <ui.WindowLayout
      className="connection-info"
      header={
        <div className="connection-head yorn-row">
          <ui.LineIcon name={icon} size={26} />
          <div>
            <h2 className="yorn-ellipsis" dir="auto">
              {name}
            </h2>
            <div className="connection-address yorn-row is-wrapping">
              {address ? <ui.OneLine>{address}</ui.OneLine> : <span className="yorn-hint">{hidden}</span>}
              {address && (
                <ui.CopyButton
                  text={address}
                  label={t('connInfo.copyAddress')}
                  onRefused={() => pushLocalEvent(t('connInfo.copyFailed'), 'error')}
                />
              )}
              {pills.filter(Boolean).map((pill) => (
                <ui.Badge key={pill}>{pill}</ui.Badge>
              ))}
            </div>
          </div>
          <ui.Spacer />
          {quality && <ui.Badge kind={BADGES[quality]}>{t(`connInfo.quality.${quality}`)}</ui.Badge>}
        </div>
      }
      footer={<ui.Button onClick={closeWindow}>{t('common.close')}</ui.Button>}
    >
      {children}
      <ui.Notice kind="error">{latest && error}</ui.Notice>
    </ui.WindowLayout>
  );
}

export interface TileProps {
  label: string;
  value: string;
  note?: string;
  tone?: 'danger' | 'warn' | 'accent';
}

export function Tiles({ tiles }: { tiles: TileProps[] }) {
  return (
    <div className="connection-tiles">
      {tiles.map(({ label, value, note, tone }) => (
        <div key={label} className={ui.classes('yorn-panel', tone && `is-${tone}`)}>
          <span className="yorn-hint">{label}</span>
          <strong className={value.length > 14 ? 'is-long' : undefined}>{value}</strong>
          {note && <span className="yorn-hint">{note}</span>}
        </div>
      ))}
    </div>
  );
}

const TONES = { good: 'accent', fair: 'warn', poor: 'danger' } as const;
export const pingTone = (sample: figures.Sample) => TONES[figures.qualityOf(sample)];
export const lossTone = (loss: number) => (loss >= 5 ? 'danger' : loss >= 1 ? 'warn' : undefined);

export function Trend({ samples }: { samples: figures.Sample[] }) {
  const { width, height } = figures.CHART;
  const scale = figures.pingScale(samples);
  const pings = figures.linePoints(
    samples.map(({ ping }) => ping),
    scale,
  );
  const losses = samples.map(({ loss }) => loss);
  const latest = samples.at(-1);
  return (
    <ui.Card title={t('connInfo.trend')}>
      <div className="connection-chart">
        <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" role="img" aria-label={t('connInfo.trend')}>
          {[0.25, 0.5, 0.75].map((part) => (
            <line key={part} x1={0} x2={width} y1={height * part} y2={height * part} />
          ))}
          {samples.length > 1 && <polygon points={`0,${height} ${pings} ${width},${height}`} />}
          <polyline className="is-ping" points={pings} />
          {losses.some((loss) => loss > 0) && (
            <polyline className="is-loss" points={figures.linePoints(losses, figures.lossScale(samples))} />
          )}
        </svg>
        <span className="yorn-hint connection-scale">{ui.formatMilliseconds(scale)}</span>
        {samples.length < 2 && <span className="yorn-hint connection-waits">{t('common.loading')}</span>}
      </div>
      {latest && (
        <div className="connection-legend">
          <span className="is-ping">
            {t('connInfo.ping')} {ui.formatMilliseconds(latest.ping)}
          </span>
          <span className="is-loss">
            {t('connInfo.packetLoss')} {figures.writtenPercent(latest.loss)}
          </span>
        </div>
      )}
    </ui.Card>
  );
}

export type TrafficRow = [label: string, incoming: string, outgoing: string];

interface Amounts {
  packetsReceived: number;
  packetsSent: number;
  bytesReceived: number;
  bytesSent: number;
  bandwidthReceivedLastSecond: number;
  bandwidthSentLastSecond: number;
  bandwidthReceivedLastMinute: number;
  bandwidthSentLastMinute: number;
}

/** What servers tell of a client and of themselves alike. */
export function amountRows(of: Amounts): TrafficRow[] {
  const { writtenCount, writtenBytes, writtenRate: rate } = figures;
  return [
    [t('connInfo.packets'), writtenCount(of.packetsReceived), writtenCount(of.packetsSent)],
    [t('connInfo.bytes'), writtenBytes(of.bytesReceived), writtenBytes(of.bytesSent)],
    [t('connInfo.lastSecond'), rate(of.bandwidthReceivedLastSecond), rate(of.bandwidthSentLastSecond)],
    [t('connInfo.lastMinute'), rate(of.bandwidthReceivedLastMinute), rate(of.bandwidthSentLastMinute)],
  ];
}

export function Traffic({ rows }: { rows: TrafficRow[] }) {
  return (
    <table className="connection-traffic">
      <thead>
        <tr>
          <td />
          <th scope="col">{t('connInfo.incoming')}</th>
          <th scope="col">{t('connInfo.outgoing')}</th>
        </tr>
      </thead>
      <tbody>
        {rows.map(([label, incoming, outgoing]) => (
          <tr key={label}>
            <th scope="row">{label}</th>
            <td>{incoming}</td>
            <td>{outgoing}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
