// The broadcasts of the active connection: in the side panel's dock, else above the panels, or in a window of their own.
import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { orvaneFollow, orvaneInvoke } from '../../bridge';
import type { VideoWindowState } from '../../contract';
import { useI18n } from '../../i18n';
import { useBlankPopout } from '../../services/appearance/popout';
import { useMediaPanel } from '../../store/media-panel';
import { Button, classes, EmptyState, IconButton, Notice } from '../../ui';
import { drawInto } from '../../ui/page-document';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { type Broadcaster, keyOf, useBroadcasters } from './broadcasts';
import { OwnTile, Tile, useKinds } from './Tile';
import { leaveAllOf, useWatching, watchAllOf } from './watching';

const isWatched = ({ screen, camera }: Broadcaster, watched: object) =>
  [screen, camera].some((broadcast) => broadcast && keyOf(broadcast) in watched);

function Chips({ all }: { all: Broadcaster[] }) {
  const { t } = useI18n();
  const kinds = useKinds();
  const watched = useWatching((state) => state.watched);
  // Whoever is about to press one finds it in its place: while the pointer is there, one that has ended leaves a gap.
  const [isAimedAt, setAimedAt] = useState(false);
  const shown = useRef(new Map<number, Broadcaster>());
  shown.current = new Map([...(isAimedAt ? shown.current : []), ...all.map((one) => [one.clientId, one] as const)]);
  return (
    <div className="video-chip-places" onMouseEnter={() => setAimedAt(true)} onMouseLeave={() => setAimedAt(false)}>
      {[...shown.current.values()].map((broadcaster) => {
        const { clientId, nickname, screen } = broadcaster;
        const on = isWatched(broadcaster, watched);
        return (
          <Button
            key={clientId}
            title={on ? t('channelVideo.stop') : t('channelVideo.watch')}
            aria-pressed={on}
            style={{ visibility: all.includes(broadcaster) ? undefined : 'hidden' }}
            onClick={() => (on ? leaveAllOf(broadcaster) : void watchAllOf(broadcaster))}
          >
            <SpriteIcon id={screen ? 'client-share_screen' : 'client-video_muted'} />
            {nickname || t('channelVideo.clientFallback', { id: clientId })} · {kinds(broadcaster)}
          </Button>
        );
      })}
    </div>
  );
}

function WatchingError() {
  const error = useWatching((state) => state.error);
  const dismiss = () => useWatching.setState({ error: '' });
  return (
    <Notice kind="error" onDismiss={dismiss}>
      {error}
    </Notice>
  );
}

/** Tiles in a grid; a click puts one in front. */
function Stage({ all, own }: { all: Broadcaster[]; own: boolean }) {
  const { t } = useI18n();
  const [spotlight, setSpotlight] = useState<number>();
  const hasFront = all.some(({ clientId }) => clientId === spotlight);
  const count = all.length + Number(own);
  if (count === 0) {
    return (
      <EmptyState icon={<SpriteIcon id="client-player_off" size={32} />}>{t('channelVideo.emptyHint')}</EmptyState>
    );
  }
  return (
    <div
      className={classes('video-dock-grid', count > 4 ? 'count-many' : `count-${count}`, hasFront && 'has-spotlight')}
      onKeyDown={(event) => event.key === 'Escape' && setSpotlight(undefined)}
    >
      {own && <OwnTile />}
      {all.map((broadcaster) => (
        <Tile
          key={broadcaster.clientId}
          of={broadcaster}
          isSpotlit={broadcaster.clientId === spotlight}
          onSpotlight={() => setSpotlight((old) => (old === broadcaster.clientId ? undefined : broadcaster.clientId))}
        />
      ))}
    </div>
  );
}

function PopoutContent({ all }: { all: Broadcaster[] }) {
  const { t } = useI18n();
  const [state, setState] = useState<VideoWindowState>({ maximized: false, fullscreen: false });
  const take = (next: VideoWindowState | null) => next?.ok && setState(next);
  useEffect(
    () =>
      orvaneFollow(
        'app:on-channel-video-window-state-changed',
        ['app:set-channel-video-window-mode', { action: 'get' }],
        take,
      ),
    [],
  );
  const isLarge = state.maximized || state.fullscreen;
  const toggle = () => {
    const action = state.fullscreen ? 'exit-fullscreen' : 'toggle-maximize';
    orvaneInvoke('app:set-channel-video-window-mode', { action }).then(take, () => {});
  };
  return (
    <div className="video-window yorn-stack">
      <header>
        <div>
          <h1>{t('channelVideo.windowTitle')}</h1>
          <p className="yorn-hint">{t('channelVideo.windowSubtitle')}</p>
        </div>
        <Button onClick={toggle}>{isLarge ? t('channelVideo.restore') : t('channelVideo.maximize')}</Button>
      </header>
      <Stage all={all} own={false} />
      <WatchingError />
    </div>
  );
}

export function ChannelVideo() {
  const { t } = useI18n();
  const all = useBroadcasters();
  const dock = useMediaPanel((panel) => panel.slot);
  const watched = useWatching((state) => state.watched);
  const own = useMediaPanel((panel) => panel.own !== null);
  const [expanded, setExpanded] = useState(true);
  const popout = useBlankPopout();

  const open = () => {
    if (!popout.root) return popout.open();
    orvaneInvoke('app:set-channel-video-window-mode', { action: 'focus' }).catch(() => {});
  };
  const popoutButton = all.length > 0 && (
    <IconButton label={t('channelVideo.popout')} onClick={open}>
      <SpriteIcon id="client-channel_popout" />
    </IconButton>
  );
  // Inline, the panels below keep their room: only what is watched has a tile.
  const inline = all.filter((broadcaster) => isWatched(broadcaster, watched));
  const shown = popout.root ? [] : dock ? all : inline;
  const content = (
    <section className={dock ? 'video-dock' : 'video-inline'} aria-label={t('channelVideo.title')}>
      <div className="video-chips yorn-row is-wrapping">
        {popout.root && <span>{t('channelVideo.popoutActive')}</span>}
        {(!dock || popout.root) && <Chips all={all} />}
        {!dock && !popout.root && inline.length > 0 && (
          <Button onClick={() => setExpanded(!expanded)}>
            {expanded ? t('channelVideo.collapsePreview') : t('channelVideo.expandPreview')}
          </Button>
        )}
        {popoutButton}
      </div>
      {(dock || expanded) && (own || shown.length > 0) && <Stage all={shown} own={own} />}
      {!popout.root && <WatchingError />}
    </section>
  );
  return (
    <>
      {(all.length > 0 || own) && (dock ? createPortal(content, dock) : content)}
      {popout.root && drawInto(popout.root, <PopoutContent all={all} />)}
    </>
  );
}
