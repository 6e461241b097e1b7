import './bot.css';
import { type KeyboardEvent, memo, type MouseEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { orvaneInvoke } from '../../bridge';
import type { BotInfo, BotPlayerAction } from '../../contract';
import { t, type Translate, useI18n } from '../../i18n';
import { positiveInteger } from '../../services/tree/nodes';
import { useNow } from '../../services/chat/time-stamps';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { showPlaylistMenu } from '../../menus/small-menus';
import { mainStore, useMainStore } from '../../store';
import { named } from '../../store/bot';
import { serverLeft } from '../../store/endings';
import { BOT_CHANGED } from '../../store/told';
import * as ui from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useVisibleRows } from '../../ui/visible-rows';
import { openDialog } from '../../window/dialogs';
import { copyText } from '../../window/prompt';
import { onTold } from '../../window/tell';
import { usePolling } from '../../window/use-polling';
import { VolumeSlider } from '../shared/VolumeSlider';
import { ReleaseSlider } from './ReleaseSlider';
import { clock, readableSource, songSubtitle, songTitle, sourceText } from './songs';

const REFRESH_MS = 5000;
const SONG_HEIGHT = 42;
const STATES = ['sleeping', 'loading', 'playing', 'paused', 'stopped'];
const [LOADING, PLAYING] = [1, 2];

const reportTo = (work: Promise<unknown>) => work.catch(mainStore().pushError);

/** The player of a music bot, in place of a client's details. */
export function BotCard({ bot }: { bot: BotInfo }) {
  const connectionId = useMainStore((store) => store.activeConnectionId) ?? undefined;
  usePolling(`bot ${connectionId} ${bot.id}`, () => mainStore().refreshBot(), REFRESH_MS);
  useEffect(() => onTold(BOT_CHANGED, () => void reportTo(mainStore().refreshBot())), []);

  async function remove() {
    const who = named(bot);
    if (!(await confirmRemoval(t('musicBot.deleteConfirm', { name: bot.name }), serverLeft()))) return;
    await orvaneInvoke('bot:delete', who);
  }

  return (
    <article className="bot-card info-card yorn-stack music-bot-panel">
      <div className="bot-actions yorn-row is-wrapping">
        <ui.OneLine>
          {t('musicBot.title')} <b>{bot.name}</b>
        </ui.OneLine>
        <ui.Button onClick={() => openDialog('bot-manage', named(bot))}>{t('musicBot.manageBot')}</ui.Button>
        <ui.Button onClick={() => openDialog('bot-add-song', named(bot))}>{t('musicBot.addSong')}</ui.Button>
        <ui.Button variant="danger" onClick={() => reportTo(remove())}>
          {t('common.delete')}
        </ui.Button>
      </div>
      <Player bot={bot} />
      <div className="bot-volumes">
        <LocalVolume clientId={bot.clientId} />
        <div className="yorn-field">
          <span className="yorn-field-label">{t('musicBot.remoteVolume')}</span>
          <ReleaseSlider
            key={bot.id}
            label={t('musicBot.remoteVolume')}
            value={bot.volume}
            max={200}
            valueText={ui.formatPercent}
            onRelease={(volume) => reportTo(mainStore().setBotVolume(volume))}
          />
        </div>
      </div>
      <Playlist bot={bot} />
    </article>
  );
}

/** The server is asked every few seconds; in between, the music goes on. */
function usePosition(bot: BotInfo): number {
  const now = useNow(1000);
  const toldAt = useMemo(() => Date.now(), [bot]);
  const passed = bot.playerState === PLAYING ? Math.max(0, now - toldAt) : 0;
  return Math.min(bot.replayIndex + passed, bot.maxIndex > 0 ? bot.maxIndex : Infinity);
}

function SongPicture({ address, otherwise }: { address?: string; otherwise: ReactNode }) {
  const connectionId = useMainStore((store) => store.activeConnectionId) ?? '';
  const [failed, setFailed] = useState<string>();
  if (!address || address === failed) return otherwise;
  const source = strangersPicture('song', address, connectionId);
  return <img src={source} alt="" loading="lazy" draggable={false} onError={() => setFailed(address)} />;
}

function Player({ bot }: { bot: BotInfo }) {
  const position = usePosition(bot);
  const [step, setStep] = useState('10');
  const song = bot.playlist.find(({ id }) => id === bot.currentTrackId);
  const isLive = !bot.seekable || bot.maxIndex <= 0;
  const isTurning = bot.playerState === PLAYING || bot.playerState === LOADING;
  const source = song?.description || bot.currentTrackUrl || bot.name;
  const seconds = Math.min(positiveInteger(step) ?? 10, 120);

  const act = (icon: ui.LineIconName, key: string, action: BotPlayerAction['action']) => (
    <ui.IconButton label={t(key)} onClick={() => reportTo(mainStore().controlBot(action))}>
      <ui.LineIcon name={icon} size={18} />
    </ui.IconButton>
  );
  const jump = (icon: ui.LineIconName, key: string, by: number) => (
    <ui.IconButton
      label={t(key, { seconds })}
      onClick={() => reportTo(mainStore().seekBot(Math.max(0, position + by * 1000)))}
    >
      <ui.LineIcon name={icon} size={18} />
    </ui.IconButton>
  );

  return (
    <section className="bot-player player-deck yorn-row">
      <div className={ui.classes('bot-cover', isTurning && 'is-turning')}>
        <SongPicture address={bot.thumbnailUrl} otherwise={<span>{t('musicBot.ffmpegStreamBadge')}</span>} />
      </div>
      <div className="bot-now yorn-stack">
        <span className="bot-state">
          {STATES[bot.playerState] ? t(`musicBot.state.${STATES[bot.playerState]}`) : bot.state}
        </span>
        <h2 className="yorn-ellipsis" dir="auto">
          {ui.lineOf(bot.currentTrack || song?.title || t('musicBot.noTrackLoaded'))}
        </h2>
        <ui.OneLine>{sourceText(source, t('musicBot.stream'))}</ui.OneLine>
        {isLive ? (
          <span className="bot-live">
            {bot.playerState === PLAYING && <i aria-hidden />}
            {t('musicBot.liveTime', { time: clock(position) })}
          </span>
        ) : (
          <ReleaseSlider
            label={t('musicBot.position')}
            value={position}
            max={Math.max(bot.maxIndex, 1)}
            valueText={(value) => `${clock(value)} / ${clock(bot.maxIndex)}`}
            onRelease={(chosen) => reportTo(mainStore().seekBot(chosen))}
          />
        )}
        <div className="bot-buttons yorn-row is-wrapping">
          {act('previous', 'musicBot.previousTitle', 'previous')}
          {!isLive && jump('rewind', 'musicBot.rewind', -seconds)}
          {act('play', 'musicBot.play', 'play')}
          {act('pause', 'musicBot.pause', 'pause')}
          {act('stop', 'musicBot.stop', 'stop')}
          {!isLive && jump('forward', 'musicBot.forward', seconds)}
          {act('next', 'musicBot.nextTitle', 'next')}
          {!isLive && (
            <label>
              <input
                className="yorn-input"
                type="number"
                min={1}
                max={120}
                aria-label={t('musicBot.seekStep')}
                value={step}
                onChange={(event) => setStep(event.target.value)}
              />{' '}
              s
            </label>
          )}
        </div>
      </div>
    </section>
  );
}

function LocalVolume({ clientId }: { clientId: number }) {
  const percent = useMainStore((store) => store.clientAudio[clientId]?.volume) ?? 100;
  return (
    <VolumeSlider
      label={t('musicBot.localVolume')}
      percent={percent}
      onChange={(volume) => mainStore().setClientLocalAudio(clientId, { volume })}
    />
  );
}

/** Playlists have thousands of songs, so only those in sight are drawn, and the one that the Tab key stops at. */
function Playlist({ bot: { id, playlist: songs, currentTrackId, playerState } }: { bot: BotInfo }) {
  const { t } = useI18n();
  const list = useRef<HTMLOListElement>(null);
  const [reached, setReached] = useState<number>();
  const placeOf = (song?: number) => songs.findIndex((known) => known.id === song);
  const current = placeOf(currentTrackId);
  const stop = Math.max(placeOf(reached), reached === undefined ? current : 0, 0);
  const visible = useVisibleRows(list, songs.length, SONG_HEIGHT, '.info-panel');
  const drawn = visible.includes(stop) || songs.length === 0 ? visible : [...visible, stop];

  /** The arrow keys lead from song to song. */
  function moveFocus(event: KeyboardEvent<HTMLOListElement>): void {
    const next = ui.indexAfterKey(event, stop, songs.length);
    if (next === undefined) return;
    event.preventDefault();
    flushSync(() => setReached(songs[next].id));
    list.current!.querySelector<HTMLElement>('[tabindex="0"]')!.focus();
  }

  return (
    <section className="bot-playlist">
      <h3>
        {t('musicBot.playlist')} <small>{t('musicBot.trackCount', { count: songs.length })}</small>
      </h3>
      {songs.length === 0 && (
        <div className="yorn-empty">
          {t('musicBot.playlistEmpty')}
          <ui.Button onClick={() => mainStore().selectNode(id, 'bot', false)}>{t('common.refresh')}</ui.Button>
        </div>
      )}
      <ol ref={list} style={{ height: songs.length * SONG_HEIGHT }} onKeyDown={moveFocus}>
        {drawn.map((index) => (
          <SongRow
            key={songs[index].id}
            song={songs[index]}
            place={index + 1}
            count={songs.length}
            isStop={index === stop}
            isCurrent={index === current}
            isPlaying={index === current && playerState === PLAYING}
            onReached={setReached}
            t={t}
          />
        ))}
      </ol>
    </section>
  );
}

interface SongProps {
  song: BotInfo['playlist'][number];
  place: number;
  /** Of all songs, for screen readers: most aren't there. */
  count: number;
  /** The Tab key stops here. */
  isStop: boolean;
  isCurrent: boolean;
  isPlaying: boolean;
  onReached(song: number): void;
  t: Translate;
}

const SongRow = memo(({ song, place, count, isStop, isCurrent, isPlaying, onReached, t }: SongProps) => {
  const words = { ffmpeg: t('musicBot.ffmpegStream'), live: t('musicBot.liveStream'), stream: t('musicBot.stream') };
  const [title, subtitle] = [songTitle(song, words.stream), songSubtitle(song, words)];
  const play = () => reportTo(mainStore().selectBotTrack(song.id));

  async function showMenu(event: MouseEvent) {
    event.preventDefault();
    const act: Record<string, () => unknown> = {
      'playlist.play': play,
      'playlist.copyUrl': () => song.url && copyText(t('musicBot.address'), song.url),
      'playlist.delete': () => reportTo(mainStore().removeBotSong(song.id)),
    };
    const chosen = await showPlaylistMenu(isCurrent, event.clientX, event.clientY, serverLeft());
    if (chosen) await act[chosen]?.();
  }

  return (
    <li
      className={ui.classes('bot-song yorn-choosable music-playlist-item', isCurrent && 'is-current')}
      style={{ top: (place - 1) * SONG_HEIGHT, height: SONG_HEIGHT }}
      tabIndex={isStop ? 0 : -1}
      aria-current={isCurrent}
      aria-posinset={place}
      aria-setsize={count}
      title={`${title}\n${readableSource(song.url) || subtitle}`}
      onFocus={() => onReached(song.id)}
      onDoubleClick={play}
      onKeyDown={(event) => event.key === 'Enter' && play()}
      onContextMenu={showMenu}
    >
      <span className="bot-place">{isPlaying ? <SpriteIcon id="client-player_on" size={12} /> : place}</span>
      <SongPicture address={song.thumbnailUrl} otherwise={<SpriteIcon id="client-music" />} />
      <ui.TwoLines name={title}>{subtitle}</ui.TwoLines>
      <span className="bot-place">{song.duration > 0 ? clock(song.duration) : t('musicBot.live')}</span>
    </li>
  );
});
