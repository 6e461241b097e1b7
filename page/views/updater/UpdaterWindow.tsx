import './updater.css';
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { closeWindow, holdWindowOpen, orvaneInvoke, orvaneOn } from '../../bridge';
import { errorText } from '../../bridge/errors';
import type { UpdaterStatus } from '../../contract';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { openDialog } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { useWindow } from '../../window/use-window';
import * as updater from './state';

const NEAR_END = 50;
const ICONS = { checking: 'refresh', upToDate: 'check', unavailable: 'alert', error: 'alert' } as const;

function useTexts(status: UpdaterStatus | undefined): [title: string, body: string] {
  const message = status?.message ?? '';
  switch (status?.phase ?? 'checking') {
    case 'checking':
      return [t('updater.checkingTitle'), t('updater.checkingBody')];
    case 'upToDate':
      return [t('updater.upToDateTitle'), t('updater.upToDateBody')];
    case 'error':
      return [t('updater.failed'), message || t('updater.unavailableBody')];
    case 'unavailable':
      return [t('updater.unavailableTitle'), message || t('updater.unavailableBody')];
    default:
      if (status!.canUpdate === false) return [t('updater.availableTitle'), message || t('updater.devBuildBlocked')];
      return [t('updater.availableTitle'), t('updater.availableBody', { version: status!.latestVersion })];
  }
}

function Version({
  label,
  version,
  timestamp,
  isNew,
}: {
  label: string;
  version: string;
  timestamp?: number | null;
  isNew?: boolean;
}) {
  return (
    <div className={ui.classes('yorn-panel', isNew && 'is-new')}>
      <span className="yorn-hint">{label}</span>
      <strong>{version}</strong>
      {timestamp ? <span className="yorn-hint">{ui.formatDate(timestamp, 'date')}</span> : null}
    </div>
  );
}

function Info({ state, onChannel }: { state: updater.State; onChannel(channel: 'beta' | 'release'): void }) {
  const { status, busy } = state;
  const [title, body] = useTexts(status);
  const checking = !status || status.phase === 'checking';
  const releaseEnabled = status?.releaseChannelEnabled !== false;
  const channel = releaseEnabled && status?.channel === 'release' ? 'release' : 'beta';
  const phase = status?.phase ?? 'checking';
  return (
    <>
      <div className="updater-head yorn-row">
        <img src="/brand/logo-128.png" alt={t('updater.logoAlt')} width={56} height={56} draggable={false} />
        <div>
          <h2>Orvane Yorn</h2>
          <span className="yorn-hint">{t('infoWindows.updater.subtitle')}</span>
        </div>
      </div>
      <ui.Card role="status">
        <div className="updater-status yorn-row">
          {checking ? (
            <ui.Spinner size={22} />
          ) : (
            <ui.LineIcon name={phase in ICONS ? ICONS[phase as keyof typeof ICONS] : 'download'} size={22} />
          )}
          <ui.TwoLines name={title}>{body}</ui.TwoLines>
        </div>
      </ui.Card>
      <div className="updater-versions">
        <Version
          label={t('updater.installedVersion')}
          version={status?.currentVersion || '…'}
          timestamp={status?.currentTimestamp}
        />
        <Version
          label={t('updater.latestVersion')}
          version={status?.latestVersion || (checking ? '…' : '–')}
          timestamp={status?.latestTimestamp}
          isNew={phase === 'available'}
        />
      </div>
      <ui.Card title={t('updater.channelTitle')}>
        <span className="yorn-hint">
          {releaseEnabled ? t('infoWindows.updater.channelHint') : t('updater.channelHint')}
        </span>
        {(['beta', 'release'] as const).map((one) => (
          <ui.Radio
            key={one}
            name="channel"
            label={one === 'beta' ? t('common.beta') : t('common.release')}
            disabled={busy || checking || (one === 'release' && !releaseEnabled)}
            checked={one === channel}
            onChange={() => onChannel(one)}
          />
        ))}
      </ui.Card>
      <ui.Button variant="quiet" onClick={() => openDialog('changelog')}>
        {t('infoWindows.updater.openChangelog')}
      </ui.Button>
    </>
  );
}

function Log({ lines }: { lines: updater.Line[] }) {
  const box = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    if (isAtEnd.current) box.current!.scrollTop = box.current!.scrollHeight;
  }, [lines]);
  return (
    <div
      ref={box}
      className="updater-log"
      role="log"
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
        (isAtEnd.current = scrollHeight - scrollTop - clientHeight <= NEAR_END)
      }
    >
      {lines.map(({ type, text }, index) => (
        <div key={index} className={`is-${type}`}>
          {text}
        </div>
      ))}
    </div>
  );
}

/** As the back end calls them. */
const STAGES = ['Download', 'Install'];

function Execute({ state, onToggle }: { state: updater.State; onToggle(): void }) {
  const { failed, progress, log, showsDetails, status } = state;
  const percent = Math.round(Math.min(Math.max(progress.progress, 0), 1) * 100);
  const stage = STAGES.includes(progress.message) ? t(`updater.stage.${progress.message}`) : progress.message;
  const title = failed ? t('updater.failed') : stage || t('updater.preparing');
  const lines: updater.Line[] =
    log.length > 0 ? log : [{ type: 'error', text: status?.message || t('updater.unknownError') }];
  return (
    <>
      <div className="updater-progress yorn-row">
        <h2>{title}</h2>
        <span>{ui.formatPercent(percent)}</span>
      </div>
      <div className={ui.classes(failed && 'updater-failed')}>
        <ui.ProgressBar label={title} value={progress.progress} />
      </div>
      <span className="yorn-hint">{failed ? t('updater.errorBody') : t('updater.willRestart')}</span>
      {(failed || showsDetails || log.length > 0) && (
        <ui.Button variant="quiet" aria-expanded={showsDetails} onClick={onToggle}>
          {showsDetails ? t('updater.hideDetails') : t('updater.showDetails')}
        </ui.Button>
      )}
      {showsDetails && <Log lines={lines} />}
    </>
  );
}

export default function UpdaterWindow() {
  const [state, setState] = useState(updater.START);

  const refresh = useCallback(async () => {
    try {
      const status = await orvaneInvoke('updater:refresh');
      setState((old) => updater.withStatus(old, status));
    } catch (error) {
      console.warn('Updater refresh failed:', error);
      setState((old) => updater.withStatus(old, updater.unreachable(old)));
    }
  }, []);

  useEffect(() => {
    const stops = [
      orvaneOn('updater:on-status', (status) => setState((old) => updater.withStatus(old, status))),
      orvaneOn('updater:on-progress', (progress) => setState((old) => updater.withProgress(old, progress))),
      orvaneOn('updater:on-log', (entry) => setState((old) => updater.withLog(old, entry))),
      orvaneOn('updater:on-finish', (finish) => setState((old) => updater.withFinish(old, finish))),
    ];
    void refresh();
    return () => stops.forEach((stop) => stop());
  }, [refresh]);

  // An action, since the check disables the radio buttons and would take the focus from them.
  const { run } = useAction();
  const chooseChannel = (channel: 'beta' | 'release') =>
    run(async () => {
      try {
        await orvaneInvoke('updater:set-channel', channel);
        await refresh();
      } catch (error) {
        console.warn('Update channel change failed:', error);
      }
    });

  function retry() {
    setState(({ status }) => ({ ...updater.START, status }));
    void refresh();
  }

  async function update() {
    setState(updater.begun);
    const letGo = holdWindowOpen();
    try {
      await orvaneInvoke('updater:download');
      setState(updater.withAnswer);
    } catch (error) {
      console.warn('Download/apply failed:', error);
      setState((old) => updater.withRefusal(old, errorText(error)));
    } finally {
      letGo();
    }
  }

  const { status, view, busy, failed } = state;
  const canRetry =
    !busy && (status?.phase === 'error' || status?.phase === 'unavailable' || (view === 'execute' && failed));
  const isAvailable = status?.phase === 'available';
  const canUpdate = isAvailable && status.canUpdate !== false && !busy;
  const mustStay = (busy || updater.isWorking(state)) && !failed;
  const close = () => mustStay || closeWindow();
  useWindow(t('menu.help.checkUpdates'), close);
  return (
    <ui.WindowLayout
      footer={
        <>
          <ui.Button disabled={mustStay} onClick={close}>
            {mustStay ? t('updater.pleaseWait') : t('updater.close')}
          </ui.Button>
          {(canRetry || isAvailable || view === 'execute') && (
            <ui.Button variant="primary" disabled={!canRetry && !canUpdate} onClick={canRetry ? retry : update}>
              {canRetry ? t('updater.retry') : busy ? t('updater.loading') : t('updater.updateNow')}
            </ui.Button>
          )}
        </>
      }
    >
      {view === 'info' ? (
        <Info state={state} onChannel={chooseChannel} />
      ) : (
        <Execute state={state} onToggle={() => setState((old) => ({ ...old, showsDetails: !old.showsDetails }))} />
      )}
    </ui.WindowLayout>
  );
}
