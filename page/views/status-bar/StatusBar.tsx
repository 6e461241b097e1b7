import './status-bar.css';
import type { MouseEvent } from 'react';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import type { StatusBarDisplayPreferences } from '../../contract';
import { t, type Translate, useI18n } from '../../i18n';
import { showStatusBarMenu } from '../../menus/small-menus';
import { useStatusBarPreferences } from '../../services/appearance/view-preferences';
import { useDeviceFault } from '../../services/audio/device-faults';
import { clientIdOf, nicknameOf, ownNode } from '../../services/tree/nodes';
import { useConnectedId, useMainStore } from '../../store';
import { usePing } from '../../window/ping';
import { useLoader } from '../../window/use-loader';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { NewsTicker } from './NewsTicker';
import { formatMilliseconds, joined, OneLine } from '../../ui';

/** Until the tree has come, only the status text knows the nickname. */
function nicknameIn(statusText: string, t: Translate): string {
  const [before, after] = t('status.connectedAs', { nickname: '\0' }).split('\0');
  const fits = statusText.startsWith(before) && statusText.endsWith(after);
  return fits ? statusText.slice(before.length, statusText.length - after.length) : '';
}

function qualityIcon(ping: number | null): string {
  return ping === null
    ? 'client-ping_calculating'
    : `client-ping_${1 + [50, 100, 200].filter((limit) => ping < limit).length}`;
}

function Connected({ shown }: { shown: StatusBarDisplayPreferences }) {
  const { t } = useI18n();
  const own = useMainStore((state) => ownNode(state.tree));
  const statusText = useMainStore((state) => state.statusText);
  const server = useMainStore(({ serverInfo }) => serverInfo?.serverNickname || serverInfo?.address);
  const load = () => orvaneInvoke('identity:get-active');
  const { data: identity } = useLoader(load, [useConnectedId()], { when: shown.identity });
  const ping = usePing(own && (shown.ping || shown.connectionQuality) ? clientIdOf(own) : undefined);

  const nickname = own ? nicknameOf(own) : nicknameIn(statusText, t);
  const connectedAs = nickname ? t('statusBar.connectedAs', { nickname }) : t('status.connected');
  const items = [
    shown.nickname && nickname && connectedAs,
    shown.identity && identity?.uniqueId,
    shown.ping && ping !== null && formatMilliseconds(ping),
    shown.serverAddress && server,
  ];
  return (
    <>
      <SpriteIcon id="client-server_green" size={14} />
      <OneLine>{joined(...items) || connectedAs}</OneLine>
      {shown.connectionQuality && (
        <SpriteIcon id={qualityIcon(ping)} size={14} title={t('statusBar.connectionQuality')} />
      )}
    </>
  );
}

/** Without it somebody whose sound server is gone would only notice that nobody answers. */
function AudioTrouble() {
  const error = useMainStore((store) => store.voiceState.audioError);
  const page = useDeviceFault('output') === error ? 'speaker' : 'microphone';
  if (!error) return null;
  return (
    <button
      type="button"
      className="status-audio"
      title={t('menu.self.audioSettings')}
      onClick={() => orvaneSend('app:open-settings-window', { page })}
    >
      <SpriteIcon id="client-warning" size={14} />
      <span className="yorn-ellipsis" dir="auto" role="alert">
        {t('status.audioFailed', { error })}
      </span>
    </button>
  );
}

export function StatusBar() {
  const [shown, update] = useStatusBarPreferences();
  const state = useMainStore((store) => store.connectionState);
  const statusText = useMainStore((store) => store.statusText);
  const texts = {
    connecting: statusText || t('status.connecting'),
    reconnecting: t('status.reconnecting'),
    error: statusText || t('status.connectionFailed'),
    disconnected: t('status.disconnected'),
  };

  async function onContextMenu(event: MouseEvent): Promise<void> {
    event.preventDefault();
    const chosen = await showStatusBarMenu(shown, event.clientX, event.clientY);
    const name = chosen?.slice('status.toggle.'.length) as keyof StatusBarDisplayPreferences | undefined;
    if (name) update({ [name]: !shown[name] });
  }

  return (
    <footer className="status-bar" onContextMenu={onContextMenu}>
      <AudioTrouble />
      <NewsTicker />
      <div className={`status-connection is-${state}`} role="group" aria-label={t('statusBar.title')} tabIndex={0}>
        {state === 'connected' ? <Connected shown={shown} /> : texts[state]}
      </div>
    </footer>
  );
}
