import './info.css';
import { useDeferredValue, useEffect, useState } from 'react';
import type { ChannelInfo, ServerInfo } from '../../contract';
import { t } from '../../i18n';
import { channelNameIn, channelNumberOf, SERVER_NODE } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { EmptyState, IconButton, formatCount } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { BotCard } from '../bot/BotCard';
import { foreignText } from '../chat-text/open-link';
import { WebImages } from '../chat-text/Previews';
import { ClientCard } from './ClientCard';
import { Chips, CopyButton, InfoCard, OthersText, Property, Ticking } from './parts';
import { GoBack } from '../shared/GoBack';
import { translatedUptime } from '../shared/uptime';
import { translatedCodec, translatedWord } from './words';

const SLOW_MS = 3000;

/** The details of what is selected in the tree. */
export function InfoPanel() {
  return (
    <section className="info-panel info-panel-shell" aria-label={t('infoPanel.title')} tabIndex={0} {...foreignText}>
      <SelectedCard />
    </section>
  );
}

function SelectedCard() {
  const state = useMainStore((store) => store.connectionState);
  const selected = useMainStore((store) => store.selectedNodeId);
  // With a new connection, the tree and the log are drawn before the server's details.
  const server = useDeferredValue(useMainStore((store) => store.serverInfo));
  const channel = useMainStore((store) => store.channelInfo);
  const client = useMainStore((store) => store.userInfo);
  const bot = useMainStore((store) => store.botInfo);

  if (state === 'disconnected') return <EmptyState>{t('status.disconnected')}</EmptyState>;
  if (state === 'error') return <EmptyState>{t('status.connectionFailed')}</EmptyState>;
  if (channel) return <ChannelCard channel={channel} />;
  if (bot) return <BotCard key={bot.id} bot={bot} />;
  if (client) return <ClientCard key={client.id} client={client} />;
  if (selected && selected !== SERVER_NODE) return <EmptyState>{t('common.loading')}</EmptyState>;
  // Until a server has accepted us, it has no name.
  if (server?.name) return <ServerCard server={server} />;
  return state === 'connected' ? <EmptyState>{t('common.loading')}</EmptyState> : <Connecting />;
}

/** A silent server takes its time, and whoever left another one for it need not wait. */
function Connecting() {
  const tab = useMainStore((store) => store.connections.find(({ id }) => id === store.activeConnectionId));
  const [slowVisit, setSlowVisit] = useState<number>();
  useEffect(() => {
    const timer = setTimeout(() => setSlowVisit(tab?.visit), SLOW_MS);
    return () => clearTimeout(timer);
  }, [tab?.visit]);
  return (
    <EmptyState>
      {t('status.connecting')}
      {slowVisit === tab?.visit && <GoBack tab={tab} />}
    </EmptyState>
  );
}

function ServerUptime({ toTheMinute = false }) {
  const uptime = useMainStore((store) => store.serverUptime);
  return <Ticking text={translatedUptime(uptime, toTheMinute)} />;
}

function ServerCard({ server }: { server: Omit<ServerInfo, 'onlineSince'> }) {
  const { currentClients: current, maxClients: max, uniqueId } = server;
  const tellsUptime = useMainStore((store) => store.serverUptime !== '');
  return (
    <InfoCard
      of={server}
      facts={[
        [t('infoPanel.server'), server.name],
        // Of two places that change each second, the web view would lay out and paint all that lies between.
        [t('infoPanel.onlineSince'), <ServerUptime key="uptime" toTheMinute />],
      ]}
      picture={<SpriteIcon id="client-server_green" size={26} />}
      name={server.name}
      actions={
        <IconButton label={t('infoPanel.refresh')} onClick={() => mainStore().selectNode(SERVER_NODE, 'server', false)}>
          <SpriteIcon id="client-refresh" />
        </IconButton>
      }
      side={
        <Property label={t('infoPanel.utilization')}>
          <span className="info-gauge" aria-hidden>
            <span style={{ width: `${Math.min(100, (current / (max || 1)) * 100)}%` }} />
          </span>
          <div>{t('infoPanel.clientsCount', { current, max })}</div>
          <div>{t('infoPanel.channelsCount', { count: server.channelCount })}</div>
        </Property>
      }
    >
      <Property label={t('infoPanel.address')}>{server.serverNickname || server.address}</Property>
      <Property label={t('infoPanel.uniqueId')}>
        {uniqueId && (
          <CopyButton value={uniqueId} title={t('infoPanel.copyUniqueId')} prompt={t('infoPanel.copyUniqueIdPrompt')} />
        )}
      </Property>
      <Property label={t('infoPanel.version')}>{server.version}</Property>
      <Property label={t('infoPanel.onlineSince')}>{tellsUptime && <ServerUptime />}</Property>
      <Property label={t('infoPanel.clients')}>{`${formatCount(current)} / ${formatCount(max)}`}</Property>
      <Property label={t('infoPanel.channels')}>{formatCount(server.channelCount)}</Property>
      <Property label={t('infoPanel.platform')}>{translatedWord(server.platform ?? '')}</Property>
    </InfoCard>
  );
}

function ChannelCard({ channel }: { channel: ChannelInfo }) {
  const description = useMainStore(({ channelDescriptionPreview: preview, activeConnectionId: active }) =>
    preview?.channelId === channel.id && (preview.connectionId ?? active) === active
      ? preview.text
      : channel.description,
  );
  const number = channelNumberOf(channel.id);
  const name = useMainStore(({ tree }) => (number && channelNameIn(tree, number)) || channel.name);
  const most = channel.maxClients === 'unlimited' ? t('infoPanel.unlimited') : channel.maxClients;
  return (
    <InfoCard
      of={channel}
      facts={[
        [t('infoPanel.channel'), name],
        [t('infoPanel.moderated'), channel.moderated ? t('common.yes') : t('common.no'), channel.moderated],
      ]}
      picture={<SpriteIcon id="client-channel_green_subscribed" size={26} />}
      name={name}
      role={translatedCodec(channel.codec)}
    >
      <Property label={t('infoPanel.channelId')}>
        {number && (
          <CopyButton
            value={`${number}`}
            title={t('infoPanel.copyChannelId')}
            prompt={t('infoPanel.copyChannelIdPrompt')}
          />
        )}
      </Property>
      <Property label={t('infoPanel.audioCodec')}>{translatedCodec(channel.codec)}</Property>
      <Property label={t('infoPanel.clients')}>{`${channel.currentClients} / ${most}`}</Property>
      <Chips label={t('infoPanel.properties')} texts={channel.properties.map(translatedWord)} />
      <Property label={t('infoPanel.topic')} otherwise={t('infoPanel.noTopic')}>
        {channel.topic}
      </Property>
      <Property label={t('infoPanel.description')} otherwise={t('infoPanel.noDescription')}>
        {description && (
          <>
            <OthersText key={channel.id} text={description} />
            <WebImages text={description} />
          </>
        )}
      </Property>
    </InfoCard>
  );
}
