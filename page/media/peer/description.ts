// Session descriptions as plain data: what the other side said, and what we say. Codecs, order and feedback are what
// voice servers expect.
import { type MediaDescription, parse, type SessionDescription, write } from 'sdp-transform';
import { t } from '../../i18n';

export type Kind = 'audio' | 'video';
export type Direction = 'sendrecv' | 'sendonly' | 'recvonly' | 'inactive';

/** How the transport below is known to the other side. */
export interface Credentials {
  ufrag: string;
  password: string;
  /** SHA-256, lower case, without colons. */
  fingerprint: string;
}

interface OwnSection {
  mid: string;
  kind: Kind;
  direction: Direction;
  /** What it sends; 0 for nothing. */
  ssrc: number;
  refused: boolean;
}

export interface RemoteSection extends OwnSection {
  /** Codec names in upper case, by payload type. */
  codecs: Record<number, string>;
  /** The payload type in which we send: stereo, VP8 or else H.264. */
  sent?: number;
}

export interface RemoteDescription {
  sections: RemoteSection[];
  ufrag: string;
  password: string;
  fingerprintType: string;
  fingerprint: string;
  setup: string;
  feedbackExtension: number;
  candidates: string[];
}

const TRANSPORT_SEQUENCE = 'http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01';
const OPUS = 'minptime=1;maxptime=20;useinbandfec=1;usedtx=1';
const AUDIO_FEEDBACK = ['transport-cc', 'nack', 'goog-remb'];
const VIDEO_FEEDBACK = ['nack', 'nack pli', 'ccm fir', 'transport-cc'];

const CODECS = {
  audio: [
    { payload: 111, codec: 'opus', rate: 48000, encoding: 2, config: `${OPUS};stereo=0;sprop-stereo=0` },
    { payload: 112, codec: 'opus', rate: 48000, encoding: 2, config: `${OPUS};stereo=1;sprop-stereo=1` },
  ],
  video: [
    { payload: 120, codec: 'VP8', rate: 90000, encoding: undefined, config: '' },
    {
      payload: 126,
      codec: 'H264',
      rate: 90000,
      encoding: undefined,
      config: 'level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42001f;max-fr=30',
    },
  ],
};

export const sends = (direction: Direction) => direction === 'sendrecv' || direction === 'sendonly';
export const receives = (direction: Direction) => direction === 'sendrecv' || direction === 'recvonly';

export function directionOf(send: boolean, receive: boolean): Direction {
  if (send) return receive ? 'sendrecv' : 'sendonly';
  return receive ? 'recvonly' : 'inactive';
}

function ssrcOf({ ssrcs = [] }: MediaDescription): number {
  return Number((ssrcs.find((line) => line.attribute === 'cname') ?? ssrcs[0])?.id ?? 0);
}

function sectionOf(media: MediaDescription, session: SessionDescription, index: number): RemoteSection | undefined {
  const kind = media.type;
  if (kind !== 'audio' && kind !== 'video') return undefined;
  const known = media.port === 0 ? [] : media.rtp.filter(({ codec }) => CODECS[kind].some((own) => isSame(own, codec)));
  return {
    mid: String(media.mid ?? index),
    kind,
    direction: known.length > 0 ? (media.direction ?? session.direction ?? 'sendrecv') : 'inactive',
    ssrc: ssrcOf(media),
    refused: known.length === 0,
    codecs: Object.fromEntries(known.map(({ payload, codec }) => [payload, codec.toUpperCase()])),
    sent: sentIn(known, media),
  };
}

function sentIn(known: MediaDescription['rtp'], { fmtp }: MediaDescription): number | undefined {
  const isStereo = ({ payload }: { payload: number }) =>
    fmtp.some((line) => line.payload === payload && /\bstereo=1/.test(line.config));
  const inOrder = [
    ...known.filter(isStereo),
    ...known.filter(({ codec }) => isSame({ codec: 'VP8' }, codec)),
    ...known,
  ];
  return inOrder[0]?.payload;
}

const isSame = (own: { codec: string }, codec: string) => own.codec.toUpperCase() === codec.toUpperCase();

/** What we accept, whatever numbers the other side gives its codecs. */
export const OWN_CODECS = Object.fromEntries(
  [...CODECS.audio, ...CODECS.video].map(({ payload, codec }) => [payload, codec.toUpperCase()]),
);

/** With all sections that a connection may have, and room to spare. Each line costs the page time. */
const LONGEST_DESCRIPTION = 300_000;

/** Throws, in the user's words, when the text names no way to a transport. */
export function readDescription(text: string): RemoteDescription {
  if (text.length > LONGEST_DESCRIPTION) throw new Error(t('screenShare.descriptionTooLong'));
  const session = parse(
    text.replace(/\n[\r\n]+/g, '\n').replaceAll('profile-level-id=4325407', 'profile-level-id=4d0028'),
  );
  const first = session.media.find((media) => media.port !== 0) ?? session.media[0];
  const fingerprint = first?.fingerprint ?? session.fingerprint;
  const [ufrag, password] = [first?.iceUfrag ?? session.iceUfrag, first?.icePwd ?? session.icePwd];
  if (!fingerprint || ufrag === undefined || password === undefined) {
    throw new Error(t('screenShare.descriptionIncomplete'));
  }
  return {
    sections: session.media.flatMap((media, index) => sectionOf(media, session, index) ?? []),
    ufrag: String(ufrag),
    password: String(password),
    fingerprintType: fingerprint.type.toLowerCase(),
    fingerprint: fingerprint.hash.replaceAll(':', '').toLowerCase(),
    setup: first.setup ?? session.setup ?? 'actpass',
    feedbackExtension:
      session.media.flatMap((media) => media.ext ?? []).find(({ uri }) => uri === TRANSPORT_SEQUENCE)?.value ?? 0,
    candidates: session.media.flatMap((media) =>
      (media.candidates ?? []).map(
        (c) => `candidate:${c.foundation} ${c.component} ${c.transport} ${c.priority} ${c.ip} ${c.port} typ ${c.type}`,
      ),
    ),
  };
}

interface OwnDescription {
  sections: OwnSection[];
  setup: 'actpass' | 'active' | 'passive';
  /** Counts the descriptions of one session. */
  version: number;
}

function ownMedia(
  { mid, kind, direction, ssrc, refused }: OwnSection,
  own: Credentials,
  setup: string,
): MediaDescription {
  // The only sound that is sent is that of programs: in stereo, unlike a voice.
  const codecs = kind === 'audio' && sends(direction) ? CODECS.audio.toReversed() : CODECS[kind];
  const feedback = kind === 'audio' ? AUDIO_FEEDBACK : VIDEO_FEEDBACK;
  return {
    type: kind,
    port: refused ? 0 : 9,
    protocol: 'UDP/TLS/RTP/SAVPF',
    payloads: codecs.map(({ payload }) => payload).join(' '),
    connection: { version: 4, ip: '0.0.0.0' },
    mid,
    direction,
    rtp: codecs.map(({ payload, codec, rate, encoding }) => ({ payload, codec, rate, encoding })),
    fmtp: codecs.filter(({ config }) => config).map(({ payload, config }) => ({ payload, config })),
    rtcpFb: codecs.flatMap(({ payload }) =>
      feedback.map((words) => ({ payload, type: words.split(' ')[0], subtype: words.split(' ')[1] })),
    ),
    ext: [{ value: 3, uri: TRANSPORT_SEQUENCE }],
    setup,
    rtcpMux: 'rtcp-mux',
    iceUfrag: own.ufrag,
    icePwd: own.password,
    iceOptions: 'trickle',
    fingerprint: { type: 'sha-256', hash: own.fingerprint.toUpperCase().match(/../g)!.join(':') },
    ...(sends(direction) && {
      msid: [{ id: '-', appdata: `track-${ssrc}` }],
      ssrcs: [{ id: ssrc, attribute: 'cname', value: `yorn-${own.ufrag}` }],
    }),
  };
}

export function writeDescription(description: OwnDescription, own: Credentials): string {
  return write({
    version: 0,
    origin: {
      username: '-',
      sessionId: 1,
      sessionVersion: description.version,
      netType: 'IN',
      ipVer: 4,
      address: '127.0.0.1',
    },
    name: '-',
    timing: { start: 0, stop: 0 },
    groups: [{ type: 'BUNDLE', mids: description.sections.flatMap((s) => (s.refused ? [] : s.mid)).join(' ') }],
    media: description.sections.map((section) => ownMedia(section, own, description.setup)),
  });
}
