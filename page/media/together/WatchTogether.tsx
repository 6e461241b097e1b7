import { type FormEvent, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { orvaneInvoke } from '../../bridge';
import type { ConnectionTabInfo, FoundVideo, VideoSetup, Visit } from '../../contract';
import { useI18n } from '../../i18n';
import { usePopoutWindow } from '../../services/appearance/popout';
import { useNow } from '../../services/chat/time-stamps';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { useMainStore } from '../../store';
import { here, isShown, tabOf, titleOn } from '../../store/access';
import { useMediaPanel } from '../../store/media-panel';
import { Button, Checkbox, EmptyState, formatClock, Notice, TextField } from '../../ui';
import { drawInto } from '../../ui/page-document';
import { Avatar } from '../../views/shared/Avatar';
import { useMovingPictures } from '../shown';
import { embedUrl, videoIdOf } from './links';
import { isJoinable, isSame, type Person, type Room, timeOf, useRoomsAt } from './rooms';
import {
  attachPlayer,
  audience,
  follow,
  hostVideo,
  runSession,
  setGuestControl,
  stopWatching,
  useSession,
} from './session';

/** One for each film: what the page of the one before still says must not be taken for the next player's words. */
function PlayerFrame({ player, videoId }: { player: string; videoId: string }) {
  const { t } = useI18n();
  const frame = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    frame.current!.scrollIntoView({ block: 'nearest' }); // it may have been chosen among results further down
    return attachPlayer(frame.current!);
  }, []);
  return (
    <iframe
      ref={frame}
      className="watch-player"
      title={t('watchTogether.title')}
      src={embedUrl(player, videoId)}
      allow="autoplay; encrypted-media; picture-in-picture"
      referrerPolicy="strict-origin-when-cross-origin"
      allowFullScreen
    />
  );
}

/** The server of the film, while the user looks at another one. */
function elsewhere(connections: ConnectionTabInfo[]): ConnectionTabInfo | undefined {
  const { at } = useSession.getState();
  return at && !isShown(at) ? connections.find(({ id }) => id === at.connectionId) : undefined;
}

function NowPlaying({ player }: { player: string }) {
  const { t } = useI18n();
  const { videoId, host, status, guestControl, isPlayerSilent, isHostSilent, isConnectionLost } = useSession();
  const server = useMainStore(({ connections }) => elsewhere(connections)?.label);
  return (
    <>
      <PlayerFrame key={videoId} player={player} videoId={videoId!} />
      {isPlayerSilent && <Notice kind="error">{t('watchTogether.playerSilent')}</Notice>}
      {isConnectionLost && <Notice>{t('watchTogether.connectionLost')}</Notice>}
      {isHostSilent && <Notice>{t('watchTogether.hostSilent', { name: host!.name })}</Notice>}
      <div className="watch-status yorn-row">
        <span>
          {status === 'playing' ? t('watchTogether.playing') : t('watchTogether.paused')} ·{' '}
          {host ? t('watchTogether.following', { name: host.name }) : t('watchTogether.yourVideo')}
          {server && ` · ${server}`}
        </span>
        <Button variant="danger" onClick={stopWatching}>
          {t('watchTogether.stop')}
        </Button>
      </div>
      {host ? (
        <p className="yorn-hint">
          {t(host.guestControl ? 'watchTogether.guestCanControl' : 'watchTogether.guestNoControl')}
        </p>
      ) : (
        <Checkbox
          label={t('watchTogether.guestControl')}
          hint={t('watchTogether.guestControlHint')}
          checked={guestControl}
          onChange={setGuestControl}
        />
      )}
    </>
  );
}

function Results({ thumbnails, results }: { thumbnails: string; results: FoundVideo[] }) {
  const { t } = useI18n();
  const list = useRef<HTMLElement>(null);
  useEffect(() => list.current!.scrollIntoView(), [results]);
  return (
    <section ref={list} aria-label={t('watchTogether.results')}>
      {results.length === 0 && <EmptyState>{t('watchTogether.noResults')}</EmptyState>}
      {results.length > 0 && <h2>{t('watchTogether.results')}</h2>}
      <ul className="watch-results">
        {results.map(({ videoId, title, duration, channel, views, published }) => (
          <li key={videoId}>
            <button type="button" onClick={() => hostVideo(videoId)}>
              <span className="watch-thumbnail">
                {thumbnails && (
                  <img
                    src={strangersPicture('film', `${thumbnails}/vi/${videoId}/mqdefault.jpg`)}
                    alt=""
                    loading="lazy"
                  />
                )}
                <span>{duration}</span>
              </span>
              <strong>{title}</strong>
              <span className="yorn-hint">{[channel, views, published].filter(Boolean).join(' · ')}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

function People({ room }: { room: Room | undefined }) {
  const { t } = useI18n();
  const now = useNow(1000);
  const own = useSession((session) => session.own);
  const people: Person[] = room ? [room, ...room.followers] : [];
  return (
    <section>
      <h2>
        {t('watchTogether.inRoom')} <span className="side-panel-badge">{people.length}</span>
      </h2>
      {people.length === 0 && <p className="yorn-hint">{t('watchTogether.roomEmpty')}</p>}
      <ul className="watch-people">
        {people.map((person) => (
          <li key={`${person.clientId}:${person.uniqueId}`}>
            <Avatar name={person.name} uniqueId={person.uniqueId} />
            <span>
              {person.name} {own && isSame(own, person) && `(${t('watchTogether.you')})`}{' '}
              {person === room && <em>{t('watchTogether.host')}</em>}
            </span>
            <span className="yorn-hint">
              {person.status === 'playing' ? t('watchTogether.playing') : t('watchTogether.paused')}{' '}
              {formatClock(timeOf(person, now))}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}

function OtherRooms({ rooms, at }: { rooms: Room[]; at: Visit }) {
  const { t } = useI18n();
  return (
    <section>
      <h2>
        {t('watchTogether.available')} <span className="side-panel-badge">{rooms.length}</span>
      </h2>
      {rooms.length === 0 && <p className="yorn-hint">{t('watchTogether.empty')}</p>}
      {rooms.map((room) => (
        <RoomTile key={`${room.clientId}:${room.uniqueId}`} room={room} onJoin={() => follow(room, at)} />
      ))}
    </section>
  );
}

function RoomTile({ room, onJoin }: { room: Room; onJoin(): void }) {
  const { t } = useI18n();
  const names = room.followers.map(({ name }) => name).join(', ');
  return (
    <div className="watch-room yorn-row">
      <span>
        <strong>{t('watchTogether.tileLabel', { name: room.name })}</strong>
        <span className="yorn-hint">
          {room.followers.length} {t('watchTogether.followers')} · {names || t('watchTogether.noFollowers')}
        </span>
      </span>
      <Button onClick={onJoin}>{t('watchTogether.join')}</Button>
    </div>
  );
}

function Content({ setup }: { setup: VideoSetup }) {
  const { t } = useI18n();
  useMovingPictures();
  useEffect(runSession, []);
  const { videoId, own, host, error, ending } = useSession();
  const at = audience();
  const rooms = useRoomsAt(at);
  const [query, setQuery] = useState('');
  const [results, setResults] = useState<FoundVideo[]>();
  const [isSearching, setIsSearching] = useState(false);
  // That nothing was found doesn't matter any more once a video has begun.
  useEffect(() => setResults((found) => (found?.length ? found : undefined)), [videoId]);
  const isOwn = (room: Room) => own !== null && isSame(room, own);
  const shown = host ?? own;
  const room = (shown && rooms.find((known) => isJoinable(known) && isSame(known, shown))) ?? host ?? undefined;

  async function begin(event: FormEvent) {
    event.preventDefault();
    useSession.setState({ error: '' });
    const id = videoIdOf(query);
    if (id) return hostVideo(id);
    setIsSearching(true);
    try {
      const answer = await orvaneInvoke('media:watch-together-search', query.trim());
      setResults(Array.isArray(answer) ? answer : []);
    } catch {
      setResults([]);
      useSession.setState({ error: t('watchTogether.searchFailed') });
    } finally {
      setIsSearching(false);
    }
  }

  return (
    <div className="watch-window">
      <main>
        <form className="watch-search yorn-row" onSubmit={begin}>
          <TextField label={t('watchTogether.searchPlaceholder')} value={query} onChange={setQuery} autoFocus />
          <Button type="submit" variant="primary" disabled={isSearching || !query.trim()}>
            {isSearching
              ? t('watchTogether.searching')
              : videoIdOf(query)
                ? t('watchTogether.start')
                : t('watchTogether.search')}
          </Button>
        </form>
        <Notice kind="error">{error}</Notice>
        {ending && !videoId && <Notice>{ending}</Notice>}
        {videoId && setup.player && <NowPlaying player={setup.player} />}
        {videoId && !setup.player && <Notice kind="error">{t('watchTogether.noPlayer')}</Notice>}
        {results && <Results thumbnails={setup.thumbnails} results={results} />}
        {!videoId && !results && (
          <EmptyState title={t('watchTogether.emptyTitle')}>{t('watchTogether.emptyHint')}</EmptyState>
        )}
      </main>
      <aside>
        <People room={room} />
        <OtherRooms rooms={rooms.filter((other) => other !== room && !isOwn(other) && isJoinable(other))} at={at} />
      </aside>
    </div>
  );
}

/** The window, and in the side panel a tile for each room. */
export function WatchTogether() {
  const { t } = useI18n();
  const isWanted = useMediaPanel((panel) => panel.watchTogetherOpenRequested);
  const isConnected = useMainStore((state) => state.connectionState === 'connected');
  const dock = useMediaPanel((panel) => panel.slot);
  const tiles = useRoomsAt().filter(isJoinable);
  const hasNews = useSession(({ videoId, ending }) => videoId !== null || ending !== '');
  const [isOpen, setIsOpen] = useState(false);
  const [setup, setSetup] = useState<VideoSetup>();
  useSession(({ at, home }) => at ?? home);
  const title = useMainStore(() => titleOn(tabOf(audience().connectionId), t('watchTogether.title')));
  const root = usePopoutWindow('orvane-watch-together', isOpen, () => setIsOpen(false), title);

  useEffect(() => {
    if (!isWanted) return;
    useMediaPanel.getState().consumeWatchTogetherOpenRequest();
    useSession.setState({ home: here() });
    setIsOpen(true);
    void orvaneInvoke('media:get-setup').then(setSetup);
  }, [isWanted]);
  // A film goes on while its user looks at another server.
  useEffect(() => {
    if (!isConnected && !hasNews) setIsOpen(false);
  }, [isConnected, hasNews]);

  const join = (room: Room) => {
    useMediaPanel.getState().requestWatchTogether();
    follow(room);
  };
  return (
    <>
      {dock &&
        tiles.length > 0 &&
        createPortal(
          <div className="watch-rooms">
            {tiles.map((room) => (
              <RoomTile key={`${room.clientId}:${room.uniqueId}`} room={room} onJoin={() => join(room)} />
            ))}
          </div>,
          dock,
        )}
      {root && setup && drawInto(root, <Content setup={setup} />)}
    </>
  );
}
