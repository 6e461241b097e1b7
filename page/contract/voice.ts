// The voice engine: state, preferences, devices and whispering.
import { z } from 'zod';
import type { Person, Visit } from './calls';
import { bytes, command, count, filled, flag, none, number, ofConnection, positive, text } from './shapes';

export const WhisperTargetSchema = z.object({
  userId: text.optional(),
  nickname: text.optional(),
  clientIds: positive.array().optional(),
  channelIds: positive.array().optional(),
  listId: text.optional(),
  label: text.optional(),
});
export type WhisperTarget = z.infer<typeof WhisperTargetSchema> & Partial<Visit> & { people?: Person[] };

export const VoiceStateSchema = z.object({
  muted: flag,
  deafened: flag,
  inputDeviceId: text,
  outputDeviceId: text,
  voiceActivation: flag.optional(),
  pushToTalk: flag.optional(),
  pttHeld: flag.default(false),
  activationThreshold: number.optional(),
  micElsewhereActive: flag.default(false),
  nativeVoice: flag.default(false),
  whisperTarget: WhisperTargetSchema.nullish(),
  talking: flag.optional(),
  audioError: text.nullish(),
  whisperHeld: flag.optional(),
});
export type VoiceState = z.infer<typeof VoiceStateSchema>;

/** Empty where nothing is wrong. */
const DeviceFaultsSchema = z.object({ input: text, output: text });

export const NativeAudioBackendSchema = z.enum([
  'wasapi',
  'dsound',
  'auto',
  'pulse',
  'alsa',
  'pipewire',
  'miniaudio',
  'coreaudio',
]);
export type NativeAudioBackend = z.infer<typeof NativeAudioBackendSchema>;

export const VoiceActivationModeSchema = z.enum(['volume-gate', 'automatic', 'hybrid']);
export type VoiceActivationMode = z.infer<typeof VoiceActivationModeSchema>;

export const PersistedAudioPreferencesSchema = z.object({
  inputDeviceId: text,
  outputDeviceId: text,
  inputDeviceName: text,
  outputDeviceName: text,
  captureBackend: NativeAudioBackendSchema,
  playbackBackend: NativeAudioBackendSchema,
  masterVolume: number,
  microphoneVolume: number,
  playbackBoost: number.min(100).max(200).default(100),
  voiceActivation: flag,
  pushToTalk: flag,
  activationThreshold: number,
  rnnoise: flag.default(false),
  noiseSuppressionStrength: number.min(0).max(100).default(0),
  autoGain: flag.default(false),
  echoCancellation: flag.default(false),
  voiceActivationMode: VoiceActivationModeSchema.optional(),
});
export type PersistedAudioPreferences = z.infer<typeof PersistedAudioPreferencesSchema>;

export const AudioDevicesSchema = z.object({
  inputs: z.object({ id: text, name: text, driver: text, inputDefault: flag }).array(),
  outputs: z.object({ id: text, name: text, driver: text, outputDefault: flag }).array(),
});

export const SetWhisperListRequestSchema = z.object({
  clientIds: positive.array().default([]),
  channelIds: positive.array().default([]),
});

export const WhisperHoldSchema = z.object({
  id: filled,
  binding: filled,
  targetUids: text.array(),
  targetChannelIds: positive.array(),
  targetCount: count,
  label: text,
  serverKey: text,
});

const PositionSchema = z.object({ x: number, z: number });

/** Whom a plugin has placed has a pose in place of name and place; who was placed by number alone has no name. */
export const SpatialClientSchema = z.object({
  clientId: count,
  nickname: text.nullish(),
  /** To the right and to the back, in metres from the listener, up to 10. */
  uiX: number.optional(),
  uiZ: number.optional(),
  pose: PositionSchema.optional(),
});
export type SpatialClient = z.infer<typeof SpatialClientSchema>;

export const SpatialStateSchema = z.object({
  enabled: flag,
  pluginLocked: flag,
  clients: SpatialClientSchema.array(),
  /** Of the plugin that places the voices. At 0 degrees he looks along z, at 90 along x. */
  listener: PositionSchema.extend({ yawDeg: number }).optional(),
});
export type SpatialState = z.infer<typeof SpatialStateSchema>;

export const SetSpatialStateRequestSchema = z.object({
  enabled: flag.optional(),
  reset: flag.optional(),
  /** Places those who are new, and leaves the others where they are. */
  seed: flag.optional(),
  /** Removes those who are not among the clients. */
  prune: flag.optional(),
  clients: SpatialClientSchema.array().optional(),
  centerAll: flag.optional(),
  arrangeAroundMe: z.object({ radius: number.optional(), angleStep: number.optional() }).optional(),
});

export const voiceCommands = {
  'voice:get-devices': command(none, AudioDevicesSchema),
  'voice:get-state': command(none, VoiceStateSchema),
  'voice:get-device-faults': command(none, DeviceFaultsSchema),
  'voice:set-input-device': command(z.object({ id: text, name: text.optional() }), VoiceStateSchema),
  'voice:set-output-device': command(z.object({ id: text, name: text.optional() }), VoiceStateSchema),
  'voice:set-muted': command(flag),
  'voice:set-deafened': command(flag),
  'voice:set-voice-activation': command(
    z.object({ enabled: flag, pushToTalk: flag.optional(), threshold: number.optional() }),
  ),
  'voice:set-voice-activation-mode': command(VoiceActivationModeSchema),
  'voice:configure-ptt': command(z.object({ enabled: flag, binding: text }), z.object({ backgroundCapable: flag })),
  'voice:set-ptt-held': command(flag),
  /** Something else was let go. Without a word after a release, the engine ends what is held. */
  'voice:hold-goes-on': command(none),
  'voice:set-client-local-audio': command(
    z.object({
      clientId: positive,
      volume: number,
      muted: flag,
      latencyMs: number,
      uniqueId: text.optional(),
      serverKey: text.optional(),
    }),
  ),
  'voice:set-master-volume': command(number),
  'voice:set-playback-boost': command(number),
  'voice:set-microphone-volume': command(number),
  'voice:set-rnnoise': command(flag),
  'voice:set-noise-suppression-strength': command(number),
  'voice:set-auto-gain': command(flag),
  'voice:set-echo-cancellation': command(flag),
  'voice:apply-startup-preferences': command(PersistedAudioPreferencesSchema),
  'voice:set-audio-backends': command(
    z.object({ captureBackend: NativeAudioBackendSchema, playbackBackend: NativeAudioBackendSchema }),
  ),
  'voice:apply-audio-settings': command(
    PersistedAudioPreferencesSchema.partial(),
    PersistedAudioPreferencesSchema.extend({ restarted: flag.optional() }),
  ),
  'voice:get-persisted-audio-preferences': command(none, PersistedAudioPreferencesSchema),
  'voice:play-local-sound': command(
    z.union([z.object({ packId: text, file: text, volume: number }), z.object({ path: text, volume: number })]),
  ),
  'voice:get-spatial-state': command(none, SpatialStateSchema),
  'voice:set-spatial-state': command(SetSpatialStateRequestSchema, SpatialStateSchema),
  'voice:recover-capture-after-media': command(none),
  'voice:start-whisper': command(WhisperTargetSchema.nullable()),
  'voice:stop-whisper': command(none),
  'voice:set-whisper-held': command(flag),
  /** A list's key went down or up. */
  'voice:set-whisper-key': command(z.object({ listId: filled, down: flag })),
  /** The user may still hold them: nobody hears what they are saying until they end the whisper. */
  'voice:lose-whisper-key': command(none),
  'voice:configure-whisper-holds': command(z.object({ holds: WhisperHoldSchema.array() })),
  'voice:configure-hotkey-actions': command(
    z.object({ actions: z.object({ id: text, binding: text }).array() }),
    z.object({ globalCapable: flag }),
  ),
  /** Whether whispers are heard; from people with these unique ids the opposite holds. */
  'voice:set-incoming-whispers': command(z.object({ heard: flag, exceptions: text.array() })),
  'voice:set-whisper-list': command(SetWhisperListRequestSchema),
  'voice:send-frame': command(z.object({ codec: number, data: bytes })),
  'voice:start-mic-level-test': command(
    z.object({ inputDeviceId: text, inputDeviceName: text, isHeard: z.boolean().optional() }),
  ),
  'voice:stop-mic-level-test': command(none),
  'voice:start-recording': command(none),
  'voice:stop-recording': command(
    z.object({ discard: flag.optional(), keep: flag.optional(), recording: text.optional() }).optional(),
    z.object({ empty: flag, data: number.array().optional(), recording: text.optional() }),
  ),
  'voice:is-recording': command(none, z.object({ recording: flag, milliseconds: number.optional() })),
  /** Where the recordings are now that nobody could be asked about when the program last ended. Told once. */
  'voice:take-rescued-recordings': command(none, text.array()),
};

export const voiceEvents = {
  'voice:on-spatial-changed': SpatialStateSchema,
  'voice:on-hotkey-action': z.object({ action: text }),
  'voice:on-frame': z.object({ ...ofConnection, clientId: number, codec: number, data: bytes }),
  'voice:on-state-changed': VoiceStateSchema,
  'voice:on-whisper-error': z.object({ code: text, message: text.optional() }),
  'voice:on-device-faults-changed': DeviceFaultsSchema,
  'voice:on-devices-changed': z.unknown(),
  /** Others hear the user, or the user them, in another way than before: it is shown in whichever window they are. */
  'voice:on-notice': z.object({ level: z.enum(['info', 'warn']), message: text }),
  'voice:on-mic-level': z.object({ level: number.min(0).max(100) }),
};
