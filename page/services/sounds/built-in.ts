// The packs that come with the program; their files are in resources/soundpacks.

export interface SoundPackInfo {
  id: string;
  name: string;
  source: 'bundled' | 'imported';
  author?: string | null;
  version?: string | null;
  catalogId?: string | null;
  imageUrl?: string | null;
  /** File names by event. */
  files: Record<string, string | undefined>;
}

const MALE_FILES = {
  away_activated: 'away_activated.wav',
  away_deactivated: 'away_deactivated.wav',
  'channel.created': 'channel_created.wav',
  'channel.deleted': 'channel_deleted.wav',
  'channel.edited': 'channel_edited.wav',
  'channel.edited.self': 'your_channel_was_edited.wav',
  'channel.joined': 'channel_switched.wav',
  'channel.kicked': 'you_kicked_channel.wav',
  'channel.moved': 'channel_moved.wav',
  'connection.banned': 'you_were_banned.wav',
  'connection.connected': 'connected.wav',
  'connection.disconnected': 'disconnected.wav',
  'connection.disconnected.timeout': 'connection_lost.wav',
  'connection.refused': 'error.wav',
  'error.insufficient_permissions': 'insufficient_permissions.wav',
  'group.channel.changed': 'channelgroup_changed.wav',
  'group.channel.changed.self': 'channelgroup_changed.wav',
  'group.server.assigned': 'servergroup_assigned.wav',
  'group.server.assigned.self': 'servergroup_assigned.wav',
  'group.server.revoked': 'servergroup_revoked.wav',
  'group.server.revoked.self': 'servergroup_revoked.wav',
  'microphone.activated': 'mic_activated.wav',
  'microphone.muted': 'mic_muted.wav',
  'recording.active': 'neutral_recording_active_currentchannel.wav',
  'recording.started': 'neutral_recording_started_currentchannel.wav',
  'recording.stopped': 'neutral_recording_stopped_currentchannel.wav',
  'server.edited': 'you_edited_server.wav',
  'server.edited.self': 'you_edited_server.wav',
  'server.kicked': 'you_kicked_server.wav',
  'sound.activated': 'sound_resumed.wav',
  'sound.muted': 'sound_muted.wav',
  'sound.test': 'testsound.wav',
  'user.banned': 'you_were_banned.wav',
  'user.joined': 'neutral_switched_tocurrentchannel.wav',
  'user.joined.connect': 'neutral_connection_connected_currentchannel.wav',
  'user.joined.kicked': 'neutral_kicked_channel_tocurrentchannel.wav',
  'user.joined.moved': 'neutral_moved_tocurrentchannel.wav',
  'user.moved': 'neutral_moved_tocurrentchannel.wav',
  'user.left': 'neutral_switched_awayfromcurrentchannel.wav',
  'user.left.banned': 'neutral_banned_server_currentchannel.wav',
  'user.left.disconnect': 'neutral_connection_disconnected_currentchannel.wav',
  'user.left.kicked.channel': 'neutral_kicked_channel_awayfromcurrentchannel.wav',
  'user.left.kicked.server': 'neutral_kicked_server_currentchannel.wav',
  'user.left.moved': 'neutral_moved_awayfromcurrentchannel.wav',
  'user.left.timeout': 'neutral_connection_connectionlost_currentchannel.wav',
  'user.moved.self': 'you_were_moved.wav',
  'user.poked.self': 'you_were_poked.wav',
};

const FEMALE_FILES = {
  ...MALE_FILES,
  'sound.test': '3d_test.wav',
  'message.received': 'chat_message_inbound.wav',
  'message.sent': 'chat_message_outbound.wav',
};

/** The packs know the same events, but for these. */
const SPEECH_EVENTS = [
  ...Object.keys(FEMALE_FILES).filter((event) => !/^(microphone|sound)\.(activated|muted)$/.test(event)),
  'sound.egg',
  'whisper.received',
];

const bundled = (id: string, name: string, author: string, files: SoundPackInfo['files']): SoundPackInfo => ({
  id,
  name,
  author,
  version: '1.0',
  source: 'bundled',
  files,
});

export const DEFAULT_PACK = bundled(
  'speech',
  'Speech',
  'DozEvaza',
  Object.fromEntries(SPEECH_EVENTS.map((event) => [event, `${event}.wav`])),
);

export const SOUNDPACKS = [
  DEFAULT_PACK,
  bundled('speech_male', 'Speech (Male)', 'DivaRizer Idevizi ZorA', MALE_FILES),
  bundled('speech_female', 'Speech (Female)', 'DivaRizer Idevizi ZorA', FEMALE_FILES),
];
