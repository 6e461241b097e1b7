// Voice within the page, where the program's own engine does without.
import { orvaneOn, orvaneSend } from '../../bridge';
import { DEFAULT_CLIENT_AUDIO } from '../../services/audio/client-audio';
import { levelOf, thresholdOf } from '../../services/audio/level';
import { findSink } from '../../services/audio/output-routing';
import { mainStore, useMainStore } from '../../store';
import { IncomingVoice } from './incoming';
import { captureVoice } from './microphone';
import { loadOpus } from './opus';

const OPUS_VOICE = 4;
const OPUS_MUSIC = 5;
const SILENT_MS = 30_000;

/** Bytes come as a list, or as a record with one. */
function bytesOf(data: unknown): Uint8Array {
  return new Uint8Array((data as { data?: number[] }).data ?? (data as number[]));
}

function isHeldBack(samples: Float32Array): boolean {
  const { muted, micElsewhereActive, pushToTalk, pttHeld, voiceActivation, activationThreshold } =
    mainStore().voiceState;
  if ((muted && !micElsewhereActive) || (pushToTalk && !pttHeld)) return true;
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
  return Boolean(voiceActivation) && levelOf(Math.sqrt(power)) < thresholdOf(activationThreshold ?? 50);
}

export async function startVoiceInPage(): Promise<() => void> {
  const newCodec = await loadOpus();
  const encoder = newCodec();
  const context: AudioContext & { setSinkId?(id: string): Promise<void> } = new AudioContext({
    sampleRate: 48_000,
    latencyHint: 'interactive',
  });
  const voices = new Map<string, IncomingVoice>();
  let capturing: { device: string; stop(): void } | undefined;
  let output: string | undefined;

  const send = (samples: Float32Array) =>
    isHeldBack(samples) || orvaneSend('voice:send-frame', { codec: OPUS_VOICE, data: encoder.encode(samples) });

  function follow(): void {
    const { connectionState, voiceState, activeConnectionId, clientAudio } = mainStore();
    for (const [key, voice] of voices) {
      const [connectionId, clientId] = key.split('/');
      if (connectionId === activeConnectionId) voice.apply(clientAudio[Number(clientId)] ?? DEFAULT_CLIENT_AUDIO);
    }
    const device = connectionState === 'connected' ? voiceState.inputDeviceId : undefined;
    if (capturing?.device !== device) {
      capturing?.stop();
      capturing = device === undefined ? undefined : { device, stop: captureVoice(context, send) };
    }
    if (output !== voiceState.outputDeviceId) {
      output = voiceState.outputDeviceId;
      void findSink().then((sink) => context.setSinkId?.(sink));
    }
  }

  function voiceOf(connectionId: string | undefined, clientId: number): IncomingVoice {
    const key = `${connectionId}/${clientId}`;
    const known = voices.get(key);
    if (known) return known;
    const voice = new IncomingVoice(context, newCodec());
    voices.set(key, voice);
    follow();
    return voice;
  }

  const stops = [
    useMainStore.subscribe(follow),
    orvaneOn('voice:on-frame', ({ connectionId, clientId, codec, data }) => {
      if (!clientId || ![OPUS_VOICE, OPUS_MUSIC].includes(codec) || mainStore().voiceState.deafened) return;
      voiceOf(connectionId, clientId).receive(bytesOf(data));
    }),
  ];
  const sweeping = setInterval(() => {
    for (const [key, voice] of voices) {
      if (performance.now() - voice.lastPacketAt < SILENT_MS) continue;
      voice.close();
      voices.delete(key);
    }
  }, SILENT_MS);
  void context.resume();
  follow();

  return () => {
    stops.forEach((stop) => stop());
    clearInterval(sweeping);
    capturing?.stop();
    voices.forEach((voice) => voice.close());
    encoder.free();
    void context.close();
  };
}
