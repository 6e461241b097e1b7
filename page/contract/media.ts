// Video broadcasts, their signalling, and watching together.
import { z } from 'zod';
import { command, count, filled, flag, none, number, ofConnection, positive, text } from './shapes';

export const MediaSourceSchema = z.object({
  id: text,
  label: text,
  kind: z.enum(['camera', 'screen', 'window']),
  thumbnail: text.optional(),
  icon: text.optional(),
});

export const ScreenBroadcastSchema = z.object({
  ssrc: count,
  maxBitrate: count.default(4000000),
  keyframeInterval: count.default(5000),
  audioSsrc: count.default(0),
  /** For whose people it was chosen; refused when the user is in another one by now. */
  channel: count.optional(),
  connectionId: filled.optional(),
});

export const AudioBroadcastSchema = z.object({ ssrc: count, connectionId: filled.optional() });

export const VideoStopSchema = z.object({
  mode: z.enum(['screen', 'camera']).optional(),
  connectionId: filled.optional(),
});

export const VideoBroadcastModeSchema = z.enum(['screen', 'camera']);

export const VideoBroadcastConfigureSchema = z.object({
  mode: VideoBroadcastModeSchema,
  bitrate: count,
  connectionId: filled.optional(),
});

export const LocalBroadcastEndedReasonSchema = z.enum(['permission', 'failed', 'stopped']);

export const RtcSessionDescriptionSchema = z.object({
  mode: z.enum(['offer', 'answer']),
  sdp: filled,
  connectionId: filled.optional(),
});
export type RtcSessionDescription = z.infer<typeof RtcSessionDescriptionSchema>;

export const RtcIceCandidateSchema = z.object({
  mediaLine: count.optional(),
  candidate: text.optional(),
  connectionId: filled.optional(),
});
export type RtcIceCandidate = z.infer<typeof RtcIceCandidateSchema>;

export const RtcStreamAssignmentSchema = z.object({
  streamid: text.optional(),
  streamId: count.optional(),
  sclid: text.optional(),
  clientId: count.optional(),
  media: text.optional(),
});
export type RtcStreamAssignment = z.infer<typeof RtcStreamAssignmentSchema>;

export const RtcStreamStateSchema = RtcStreamAssignmentSchema.extend({ state: text.optional() });

export const RtcSessionResetSchema = z.object({ connectionId: filled.optional() });

export const VideoBroadcastTypeSchema = z.union([z.literal(0), z.literal(1)]);
export type VideoBroadcastType = z.infer<typeof VideoBroadcastTypeSchema>;

export const ChannelVideoBroadcastSchema = z.object({
  clientId: positive,
  broadcastId: count,
  type: VideoBroadcastTypeSchema,
  nickname: text.optional(),
});
export type ChannelVideoBroadcast = z.infer<typeof ChannelVideoBroadcastSchema>;

export const VideoBroadcastJoinSchema = z.object({
  broadcastId: count,
  type: VideoBroadcastTypeSchema,
  connectionId: filled.optional(),
});

export const OwnStreamViewersSchema = z.object({ viewers: z.object({ clientId: positive, nickname: text }).array() });
export type OwnStreamViewers = z.infer<typeof OwnStreamViewersSchema>;

export const ChannelVideoWindowModeSchema = z.object({
  action: z.enum([
    'toggle-maximize',
    'toggle-fullscreen',
    'maximize',
    'unmaximize',
    'enter-fullscreen',
    'exit-fullscreen',
    'focus',
    'get',
  ]),
});

export const WatchTogetherMessageSchema = z.object({
  type: z.enum(['update-status', 'player-closed', 'control']),
  payload: z
    .object({
      videoUrl: text.max(2048).optional(),
      followingId: count.optional(),
      followingUniqueId: text.max(128).optional(),
      status: z.object({ status: z.enum(['playing', 'paused']), time: number.min(0).optional() }).optional(),
      guestControl: flag.optional(),
    })
    .default({}),
});
export type WatchTogetherMessage = z.infer<typeof WatchTogetherMessageSchema>;

export const WatcherSchema = z.object({ clientId: positive, clientUniqueId: text, clientName: text });
export type Watcher = z.infer<typeof WatcherSchema>;

export const WatchTogetherNotifySchema = WatcherSchema.extend({
  message: WatchTogetherMessageSchema,
  timestamp: number,
});
export type WatchTogetherNotify = z.infer<typeof WatchTogetherNotifySchema>;

export const VideoWindowStateSchema = z.object({ ok: flag.optional(), maximized: flag, fullscreen: flag });
export type VideoWindowState = z.infer<typeof VideoWindowStateSchema>;

/** How to reach the program's video thread. */
export const VideoRoadSchema = z.object({
  address: filled,
  /** The only own address to use; "" for all of them. */
  localAddress: text,
  /** Without a graphics card the page paints all videos itself. */
  paintsDirectly: flag,
  stunAddress: text.optional(),
  stunPort: number.optional(),
});
export type VideoRoad = z.infer<typeof VideoRoadSchema>;

export const VideoSetupSchema = z.object({
  /** The desktop's own picker, the whole screen without one, or no capture at all. */
  capture: z.enum(['picker', 'whole-screen', 'none']),
  /** Addresses of the video service; "" where none is set up. */
  player: text,
  thumbnails: text,
});
export type VideoSetup = z.infer<typeof VideoSetupSchema>;

export const VideoPermissionsSchema = z.object({ camera: flag, maxKbps: number.nullable(), screen: flag });

export const StartedBroadcastSchema = z.object({ ok: flag, ssrc: count, bitrate: count });

export const FoundVideoSchema = z.object({
  videoId: text,
  title: text,
  duration: text,
  channel: text,
  views: text,
  published: text,
});
export type FoundVideo = z.infer<typeof FoundVideoSchema>;

export const mediaCommands = {
  'media:open-road': command(z.object({ connectionId: filled.optional() }), VideoRoadSchema),
  'media:set-shown': command(z.object({ shown: flag })),
  'media:get-setup': command(none, VideoSetupSchema),
  'media:list-sources': command(z.object({ thumbnails: flag }), MediaSourceSchema.array()),
  'media:prefer-desktop-source': command(
    z.object({ sourceId: text.nullable(), includeAudio: flag, loopbackOnly: flag }),
  ),
  'media:start-camera': command(ScreenBroadcastSchema, StartedBroadcastSchema),
  'media:start-screen-share': command(ScreenBroadcastSchema, StartedBroadcastSchema),
  'media:start-audio-share': command(AudioBroadcastSchema),
  'media:stop-stream': command(VideoStopSchema),
  'media:rtc-description': command(RtcSessionDescriptionSchema),
  'media:rtc-ice-candidate': command(RtcIceCandidateSchema),
  'media:rtc-session-reset': command(RtcSessionResetSchema),
  'media:list-broadcasts': command(none, ChannelVideoBroadcastSchema.array()),
  'media:join-broadcast': command(VideoBroadcastJoinSchema),
  'media:leave-broadcast': command(VideoBroadcastJoinSchema),
  'media:request-broadcasts': command(none),
  'media:get-video-permissions': command(
    z.object({ connectionId: filled.optional() }).optional(),
    VideoPermissionsSchema,
  ),
  'media:configure-broadcast': command(
    VideoBroadcastConfigureSchema,
    z.object({ ok: flag, bitrate: number.optional(), reason: text.optional(), message: text.optional() }),
  ),
  /** Answers as whom the others have heard it. */
  'media:watch-together-send': command(WatchTogetherMessageSchema.extend(ofConnection), WatcherSchema),
  'media:watch-together-search': command(text, FoundVideoSchema.array()),
  'media:native-capture-start': command(
    z.object({ sourceId: text, maxWidth: number, maxHeight: number, fps: number, audio: flag }),
    z.object({ id: number, audio: flag, width: number, height: number }),
  ),
  'media:native-capture-stop': command(z.object({ id: number, audioOnly: flag.optional() })),
  'app:set-channel-video-window-mode': command(ChannelVideoWindowModeSchema, VideoWindowStateSchema),
};

export const mediaEvents = {
  'connection:on-own-stream-viewers-changed': OwnStreamViewersSchema.extend(ofConnection),
  'media:on-rtc-description': RtcSessionDescriptionSchema.extend(ofConnection),
  'media:on-rtc-ice-candidate': RtcIceCandidateSchema,
  'media:on-rtc-stream-assignment': RtcStreamAssignmentSchema,
  'media:on-rtc-stream-state': RtcStreamStateSchema,
  'media:on-broadcasts': z.union([
    ChannelVideoBroadcastSchema.array(),
    z.object({ ...ofConnection, broadcasts: ChannelVideoBroadcastSchema.array() }),
  ]),
  'media:on-local-broadcast-ended': z.object({
    ...ofConnection,
    mode: VideoBroadcastModeSchema,
    reason: LocalBroadcastEndedReasonSchema,
    message: text,
  }),
  'media:on-watch-together': WatchTogetherNotifySchema.extend(ofConnection),
  'media:on-native-capture-ended': z.object({ id: number, reason: text.optional() }),
  'app:on-channel-video-window-state-changed': VideoWindowStateSchema,
};

export const CHANNEL_VIDEO_POPOUT_FRAME = 'orvane-channel-video';
export const WATCH_TOGETHER_POPOUT_FRAME = 'orvane-watch-together';
