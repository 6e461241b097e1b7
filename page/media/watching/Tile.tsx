// One person's pictures: the screen with the camera over it, or one of them.
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { OwnStreamViewers } from '../../contract';
import { useI18n } from '../../i18n';
import { useMediaPanel } from '../../store/media-panel';
import { Button, classes, IconButton, initials, Range } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { type Broadcaster, keyOf, personKey } from './broadcasts';
import { Picture } from '../Picture';
import type { Capture } from '../peer/captures';
import { useSounds } from './ShareSound';
import { shareSound, stop } from '../sharing/sharing';
import { choose, useSharing } from '../sharing/state';
import { explain, leaveAllOf, useWatching, watch, watchAllOf } from './watching';

interface FrameProps {
  name: ReactNode;
  kinds: string;
  isLive: boolean;
  screen?: MediaStream | Capture | null;
  camera?: MediaStream | Capture | null;
  isOwn?: boolean;
  isSpotlit?: boolean;
  onSpotlight?(): void;
  /** Why there is no large picture, whatever there may be beside it. */
  problem?: string;
  /** In place of a picture. */
  children?: ReactNode;
  actions: ReactNode;
}

function useFullscreen(tile: React.RefObject<HTMLElement | null>) {
  const [isFull, setIsFull] = useState(false);
  useEffect(() => {
    const { ownerDocument } = tile.current!;
    const look = () => setIsFull(ownerDocument.fullscreenElement === tile.current);
    ownerDocument.addEventListener('fullscreenchange', look);
    return () => ownerDocument.removeEventListener('fullscreenchange', look);
  }, [tile]);
  const toggle = () => {
    const element = tile.current!;
    const changed = isFull ? element.ownerDocument.exitFullscreen() : element.requestFullscreen();
    changed.catch((error) => console.warn('[channel-video] fullscreen', error));
  };
  return { isFull, toggle };
}

function Frame(props: FrameProps) {
  const { t } = useI18n();
  const { name, kinds, isLive, screen, camera, isOwn, isSpotlit, onSpotlight, problem, children, actions } = props;
  const tile = useRef<HTMLElement>(null);
  const { isFull, toggle } = useFullscreen(tile);
  useEffect(() => {
    if (isSpotlit) tile.current!.scrollIntoView({ block: 'nearest' }); // it has moved to the front
  }, [isSpotlit]);
  const primary = problem ? null : (screen ?? camera);
  const onButton = (target: EventTarget) => (target as Element).closest('button, input') !== null;
  return (
    <figure
      ref={tile}
      className={classes('video-tile', isSpotlit && 'is-spotlit', !primary && 'is-idle')}
      tabIndex={onSpotlight && 0}
      onKeyDown={(event) => event.key === 'Enter' && event.target === event.currentTarget && onSpotlight?.()}
      onClick={(event) => !onButton(event.target) && onSpotlight?.()}
      onDoubleClick={(event) => !onButton(event.target) && primary && toggle()}
    >
      {primary ? (
        <Picture
          stream={primary}
          mirrored={isOwn && !screen}
          waiting={<div className="video-waiting">{children}</div>}
        />
      ) : (
        children
      )}
      {camera && camera !== primary && <Picture className="video-over" stream={camera} mirrored={isOwn} />}
      <figcaption>
        <span className="video-name yorn-row">
          {isLive && <span className="state-dot error" />}
          <strong className="yorn-ellipsis" dir="auto">
            {name}
          </strong>{' '}
          <span className="video-kinds">{kinds}</span>
        </span>
        <span className="video-actions yorn-row">
          {actions}
          {primary && (
            <IconButton
              label={isFull ? t('channelVideo.exitFullscreen') : t('channelVideo.fullscreen')}
              onClick={toggle}
            >
              <SpriteIcon id="client-fullscreen" />
            </IconButton>
          )}
        </span>
      </figcaption>
    </figure>
  );
}

export function useKinds() {
  const { t } = useI18n();
  return ({ screen, camera }: { screen?: unknown; camera?: unknown }) =>
    [screen && t('channelVideo.screen'), camera && t('channelVideo.camera')].filter(Boolean).join(' + ');
}

function ShareVolume({ clientId }: { clientId: number }) {
  const { t } = useI18n();
  const muted = useWatching((state) => state.muted[clientId] ?? false);
  const person = personKey(clientId);
  const volume = Math.round(100 * useWatching((state) => state.volumes[person] ?? 1));
  const { setState } = useWatching;
  return (
    <>
      <IconButton
        label={muted ? t('channelVideo.unmuteShareAudio') : t('channelVideo.muteShareAudio')}
        pressed={muted}
        onClick={() => setState((old) => ({ muted: { ...old.muted, [clientId]: !muted } }))}
      >
        <SpriteIcon id={muted ? 'client-output_muted' : 'client-volume'} />
      </IconButton>
      <Range
        aria-label={t('channelVideo.shareVolume', { percent: volume })}
        value={volume}
        disabled={muted}
        onChange={(percent) => setState((old) => ({ volumes: { ...old.volumes, [person]: percent / 100 } }))}
      />
    </>
  );
}

export interface TileProps {
  of: Broadcaster;
  isSpotlit?: boolean;
  onSpotlight?(): void;
}

export function Tile({ of: broadcaster, ...spotlight }: TileProps) {
  const { t } = useI18n();
  const kinds = useKinds();
  const watched = useWatching((state) => state.watched);
  const { clientId, nickname, screen, camera } = broadcaster;
  const [watchedScreen, watchedCamera] = [screen, camera].map((broadcast) => broadcast && watched[keyOf(broadcast)]);
  const isLive = Boolean(watchedScreen || watchedCamera);
  const name = nickname || t('channelVideo.clientFallback', { id: clientId });
  const { tooLarge: size } = watchedScreen ?? watchedCamera ?? {};
  const problem = size && t('channelVideo.tooLarge', { size });
  const hasSound = useSounds().some((sound) => sound.role === 'share' && sound.clientId === clientId);
  return (
    <Frame
      name={name}
      kinds={kinds(broadcaster)}
      isLive
      screen={watchedScreen?.stream}
      camera={watchedCamera?.stream}
      {...spotlight}
      problem={problem}
      actions={
        <>
          {watchedScreen && hasSound && <ShareVolume clientId={clientId} />}
          {isLive && screen && !watchedScreen && (
            <Button onClick={() => watch(screen).catch(explain)}>{t('channelVideo.watchScreen')}</Button>
          )}
          {isLive ? (
            <Button onClick={() => leaveAllOf(broadcaster)}>{t('channelVideo.stop')}</Button>
          ) : (
            <Button variant="primary" onClick={() => void watchAllOf(broadcaster)}>
              {t('channelVideo.watch')}
            </Button>
          )}
        </>
      }
    >
      <span className="video-initials" aria-hidden>
        {initials(name)}
      </span>
      {isLive && <span role="status">{problem || t('channelVideo.connecting')}</span>}
    </Frame>
  );
}

const namesOf = (viewers: OwnStreamViewers['viewers']) => viewers.map(({ nickname }) => nickname).join(', ');

/** What the others see of the user. */
export function OwnTile() {
  const { t } = useI18n();
  const kinds = useKinds();
  const { screen, camera } = useSharing((state) => state.captures);
  const isSwitching = useSharing((state) => state.isSwitching);
  const hasSound = useSharing((state) => state.hasSound);
  const viewers = useMediaPanel(({ own, viewers }) => (own ? viewers[own] : undefined)) ?? [];
  return (
    <Frame
      name={t('channelVideo.you')}
      kinds={kinds({ screen, camera })}
      isLive
      isOwn
      screen={screen}
      camera={camera}
      actions={
        <>
          <span
            className="video-viewers"
            title={viewers.length > 0 ? t('channelVideo.viewersHint', { names: namesOf(viewers) }) : undefined}
          >
            {t('channelVideo.viewers', { count: viewers.length })}
          </span>
          {screen && (
            <>
              <Button
                disabled={isSwitching}
                title={t('screenShare.screenSwitch')}
                onClick={() => choose('screen', true)}
              >
                {isSwitching ? t('screenShare.switching') : t('screenShare.changeSource')}
              </Button>
              <Button
                disabled={isSwitching}
                title={hasSound ? t('screenShare.audioDisable') : t('screenShare.audioEnable')}
                onClick={() => void shareSound(!hasSound)}
              >
                {hasSound ? t('screenShare.audioOn') : t('screenShare.audioOff')}
              </Button>
              <Button title={t('screenShare.stopScreen')} onClick={() => void stop('screen')}>
                {t('screenShare.screenLabel')} ×
              </Button>
            </>
          )}
          {camera && (
            <Button title={t('screenShare.stopCamera')} onClick={() => void stop('camera')}>
              {t('screenShare.cameraLabel')} ×
            </Button>
          )}
        </>
      }
    />
  );
}
