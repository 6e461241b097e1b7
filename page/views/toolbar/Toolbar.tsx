import { type ComponentProps, type MouseEvent, useEffect, useState, useSyncExternalStore } from 'react';
import { create } from 'zustand';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import type { VoiceState } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { VideoButtons } from '../../media/VideoButtons';
import { showViewMenu } from '../../menus/small-menus';
import { runViewEntry, viewPreferences } from '../../services/appearance/view-preferences';
import { useDeviceFault } from '../../services/audio/device-faults';
import { setMasterVolume, useMasterVolume } from '../../services/audio/master-volume';
import { isWebAddress } from '../../services/chat-text/links';
import { bindingOf, followBindings } from '../../services/keymap/hotkeys';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { displayBinding } from '../../services/keymap/shown';
import { mainStore, useConnectedId, useMainStore } from '../../store';
import { visitOf } from '../../store/access';
import { fetchesFrom, isSilent, whisperTitle, whyUnheard } from '../../store/voice';
import { pushError } from '../../store/event-log';
import { classes, formatCount, IconButton, onFirstClick, Range, Spacer } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { AwayControl } from '../away/AwayControl';
import { Audience } from './Audience';

function ToolbarButton({
  icon,
  className,
  ...rest
}: Omit<ComponentProps<typeof IconButton>, 'icon'> & { icon: string }) {
  return (
    <IconButton className={classes('toolbar-btn', className)} {...rest}>
      <SpriteIcon id={icon} size={18} />
    </IconButton>
  );
}

function microphoneTitle(
  voice: VoiceState,
  isMuted: boolean,
  elsewhere: string | undefined,
  talkKey: string,
  t: Translate,
): string {
  if (voice.whisperHeld && !isMuted) return whisperTitle(voice.whisperTarget ?? {});
  if (elsewhere) return t('toolbar.micElsewhere', { server: elsewhere });
  if (voice.pushToTalk) return isMuted ? t('toolbar.micMutedPtt') : t('toolbar.micOnPtt', { key: talkKey });
  if (!isMuted) return t('toolbar.micMute');
  return voice.micElsewhereActive ? t('toolbar.micClaim') : t('toolbar.micUnmute');
}

function VoiceButtons({ connected }: { connected: boolean }) {
  const { t } = useI18n();
  const voice = useMainStore((state) => state.voiceState);
  // Also while there is no server: it will hear whoever hasn't muted.
  const isFixed = useMainStore(({ away, activeConnectionId }) => away !== false || !activeConnectionId);
  const recording = useMainStore((state) => state.recording);
  const talkKey = useSyncExternalStore(followBindings, () => bindingOf('ptt'));
  const isMuted = useMainStore(isSilent);
  const elsewhere = useMainStore(fetchesFrom);
  const why = useMainStore(whyUnheard);
  const fault = useDeviceFault('input') || why;
  const isBroken = !isFixed && !isMuted && !elsewhere && fault !== '';
  return (
    <>
      <ToolbarButton
        icon={isBroken ? 'client-hardware_input_muted' : isMuted ? 'client-input_muted' : 'client-activate_microphone'}
        label={isBroken ? fault : microphoneTitle(voice, isMuted, elsewhere?.label, displayBinding(talkKey), t)}
        className={elsewhere && !isMuted ? 'is-claim' : classes('is-silencing', isBroken && 'is-broken')}
        pressed={isMuted}
        disabled={isFixed}
        onClick={onFirstClick(() => mainStore().toggleMuted().catch(pushError))}
      />
      <ToolbarButton
        icon={voice.deafened ? 'client-output_muted' : 'client-volume'}
        label={voice.deafened ? t('toolbar.speakerUnmute') : t('toolbar.speakerMute')}
        className="is-silencing"
        pressed={voice.deafened}
        disabled={isFixed}
        onClick={onFirstClick(() => mainStore().toggleDeafened().catch(pushError))}
      />
      <ToolbarButton
        icon={recording ? 'client-recording_stop' : 'client-recording_start'}
        label={recording ? t('toolbar.recordStop') : t('toolbar.recordStart')}
        pressed={recording}
        disabled={!connected && !recording}
        onClick={() => mainStore().toggleRecording()}
      />
    </>
  );
}

/** Tabs whose channels the user has left all at once. They outlast a toolbar that is hidden meanwhile. */
const useUnsubscribed = create<readonly string[]>(() => []);
const setUnsubscribed = (change: (ids: readonly string[]) => readonly string[]) =>
  useUnsubscribed.setState(change, true);

function SubscriptionButton() {
  const { t } = useI18n();
  const connectionId = useConnectedId();
  const connections = useMainStore((state) => state.connections);
  const unsubscribed = useUnsubscribed();
  // A connection that drops comes back subscribed to everything.
  useEffect(() => {
    setUnsubscribed((ids) => ids.filter((id) => connections.some((tab) => tab.id === id && tab.state === 'connected')));
  }, [connections]);
  const on = !unsubscribed.includes(connectionId ?? '');

  async function toggle(id: string): Promise<void> {
    await orvaneInvoke('connection:subscribe-all-channels', { subscribe: !on, ...visitOf(id) });
    setUnsubscribed((ids) => (on ? [...ids, id] : ids.filter((other) => other !== id)));
  }

  return (
    <ToolbarButton
      icon={on ? 'client-subscribe_to_channel' : 'client-unsubscribe_from_channel_family'}
      label={on ? t('toolbar.unsubscribeAll') : t('toolbar.subscribeAll')}
      disabled={!connectionId}
      onClick={() => toggle(connectionId!).catch(pushError)}
    />
  );
}

function MasterVolume() {
  const { t } = useI18n();
  const volume = useMasterVolume();
  return (
    <label className="toolbar-volume" title={t('toolbar.masterVolume')}>
      <SpriteIcon id="client-volume" size={14} />
      <Range aria-label={t('toolbar.masterVolume')} value={volume} onChange={setMasterVolume} />
      <span aria-hidden>{formatCount(volume)}</span>
    </label>
  );
}

function HostButton() {
  const {
    hostButtonUrl: address,
    hostButtonIconUrl: icon,
    hostButtonTooltip: tooltip,
  } = useMainStore((state) => state.serverInfo) ?? {};
  const connectionId = useConnectedId() ?? '';
  const [failedIcon, setFailedIcon] = useState<string>();
  if (!address || !/^https?:\/\//i.test(address)) return null;
  return (
    <IconButton
      className="toolbar-btn"
      label={tooltip?.trim() || address}
      onClick={() => orvaneSend('app:open-url-preview', address)}
    >
      {icon && icon !== failedIcon && isWebAddress(icon) ? (
        <img
          src={strangersPicture('button', icon, connectionId)}
          alt=""
          width={22}
          height={22}
          onError={() => setFailedIcon(icon)}
        />
      ) : (
        <SpriteIcon id="client-warning_external_link" size={18} />
      )}
    </IconButton>
  );
}

async function onContextMenu(event: MouseEvent): Promise<void> {
  event.preventDefault();
  runViewEntry(await showViewMenu(viewPreferences.read(), event.clientX, event.clientY));
}

export function Toolbar({ showMasterVolume }: { showMasterVolume: boolean }) {
  const { t } = useI18n();
  const connected = useConnectedId() !== null;
  return (
    <div className="toolbar" role="toolbar" aria-label={t('context.view.toolbar')} onContextMenu={onContextMenu}>
      <AwayControl />
      <VoiceButtons connected={connected} />
      <Audience />
      <span className="toolbar-separator" />
      <SubscriptionButton />
      <VideoButtons />
      <Spacer />
      {showMasterVolume && <MasterVolume />}
      {connected && <HostButton />}
    </div>
  );
}
