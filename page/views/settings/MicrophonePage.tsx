import { Fragment } from 'react';
import { orvaneSend } from '../../bridge';
import type { VoiceActivationMode } from '../../contract';
import { useI18n } from '../../i18n';
import { orderedSender } from '../../lib/ordered-sender';
import { useStoredFlag, useStoredNumber, writeSetting } from '../../lib/settings';
import { thresholdOf } from '../../services/audio/level';
import { audioKey } from '../../services/audio/preferences';
import { mainStore } from '../../store';
import { Radio, Row, Select, Stack, formatPercent } from '../../ui';
import { HotkeyRow } from './HotkeyRow';
import { MicrophoneTest } from './MicrophoneTest';
import { ApplyBar, DeviceGroup, sliderSender, useDeviceList } from './audio-rows';
import { entriesOf, type Page } from './page';
import { Group, NumberInput, SliderRow, SwitchRow, useStoredChoice } from './rows';

const ACTIVATIONS = [
  { name: 'pushToTalk', voiceActivation: false, pushToTalk: true, Details: PushToTalkDetails },
  { name: 'continuous', voiceActivation: false, pushToTalk: false, Details: null },
  { name: 'voiceActivation', voiceActivation: true, pushToTalk: false, Details: VoiceActivationDetails },
];
const MODE_TEXTS: Record<VoiceActivationMode, string> = {
  'volume-gate': 'VolumeGate',
  automatic: 'Automatic',
  hybrid: 'Hybrid',
};
const MODES = Object.keys(MODE_TEXTS) as VoiceActivationMode[];

const FILTERS = { autoGain: 'voice:set-auto-gain', echoCancellation: 'voice:set-echo-cancellation' } as const;

const useMode = () => useStoredChoice('audio.voiceActivationMode', MODES);

const sendMicrophoneVolume = sliderSender('voice:set-microphone-volume');
const sendNoiseSuppression = sliderSender('voice:set-noise-suppression-strength');
const sendVoiceMode = orderedSender((mode: [boolean, boolean, number]) => mainStore().setVoiceMode(...mode));

function setVoiceMode(voiceActivation: boolean, pushToTalk: boolean, threshold: number) {
  // The marker follows the pointer at once, also while an earlier value is under way.
  writeSetting(audioKey('activationThreshold'), threshold);
  sendVoiceMode([voiceActivation, pushToTalk, threshold]).catch(() => {});
}

function setNoiseSuppression(strength: number) {
  writeSetting(audioKey('rnnoise'), strength > 0);
  sendNoiseSuppression(strength);
}

function PushToTalkDetails() {
  const { t } = useI18n();
  const label = t('settings.audio.pttReleaseDelay');
  return (
    <Stack className="settings-nested">
      <HotkeyRow action="ptt" label={t('settings.audio.hotkey')} />
      <Row>
        <SwitchRow setting="audio.pttDelay" fallback label={label} hint={t('settings.storedOnly')} />
        <NumberInput
          setting="audio.pttDelaySec"
          fallback={0.3}
          min={0}
          max={2}
          step={0.1}
          label={label}
          unit="s"
          disabled={!useStoredFlag(audioKey('pttDelay'), true)}
        />
      </Row>
    </Stack>
  );
}

function VoiceActivationDetails() {
  const { t } = useI18n();
  const mode = useMode();
  return (
    <Select
      className="settings-nested"
      label={t('settings.audio.mode')}
      hint={t(`settings.audio.vadModeHint${MODE_TEXTS[mode]}`)}
      options={MODES.map((value) => ({ value, label: t(`settings.audio.vadMode${MODE_TEXTS[value]}`) }))}
      value={mode}
      onChange={(chosen) => {
        writeSetting(audioKey('voiceActivationMode'), chosen);
        orvaneSend('voice:set-voice-activation-mode', chosen);
      }}
    />
  );
}

function MicrophonePage() {
  const { t } = useI18n();
  const deviceList = useDeviceList();
  const pushToTalk = useStoredFlag(audioKey('pushToTalk'), false);
  const voiceActivation = useStoredFlag(audioKey('voiceActivation'), true) && !pushToTalk;
  const threshold = thresholdOf(useStoredNumber(audioKey('activationThreshold'), 50));
  const usesThreshold = useMode() !== 'automatic' && voiceActivation;
  return (
    <>
      <DeviceGroup direction="input" {...deviceList} />
      <Group title={t('settings.audio.activation')}>
        {ACTIVATIONS.map(({ name, Details, ...flags }) => {
          const isChosen = flags.pushToTalk === pushToTalk && flags.voiceActivation === voiceActivation;
          return (
            <Fragment key={name}>
              <Radio
                name="activation"
                label={t(`settings.audio.${name}`)}
                hint={t(`settings.audio.${name}Hint`)}
                checked={isChosen}
                onChange={() => setVoiceMode(flags.voiceActivation, flags.pushToTalk, threshold)}
              />
              {isChosen && Details && <Details />}
            </Fragment>
          );
        })}
      </Group>
      <MicrophoneTest
        devices={deviceList.devices}
        threshold={threshold}
        onThreshold={usesThreshold ? (value) => setVoiceMode(true, false, value) : undefined}
      />
      <Group title={t('settings.audio.dsp')}>
        <SliderRow
          setting="audio.microphoneVolume"
          fallback={100}
          max={300}
          label={t('settings.audio.micVolume')}
          format={formatPercent}
          onChange={sendMicrophoneVolume}
        />
        <SliderRow
          setting="audio.noiseSuppressionStrength"
          fallback={0}
          label={t('settings.audio.noiseSuppressionStrength')}
          format={formatPercent}
          onChange={setNoiseSuppression}
        />
        {Object.entries(FILTERS).map(([name, channel]) => (
          <SwitchRow
            key={name}
            setting={`audio.${name}`}
            fallback={false}
            label={t(`settings.audio.${name}`)}
            hint={t(`settings.audio.${name}Hint`)}
            onChange={(on) => orvaneSend(channel, on)}
          />
        ))}
      </Group>
      <ApplyBar />
    </>
  );
}

export const microphonePage: Page = {
  id: 'microphone',
  icon: 'M7.5 5a2.5 2.5 0 0 1 5 0v4.5a2.5 2.5 0 0 1-5 0zM4.5 9.5a5.5 5.5 0 0 0 11 0M10 15v2.5',
  entries: [
    ...entriesOf('audio', 'deviceTitle', 'captureMode', 'captureDevice'),
    ...entriesOf(
      'audio',
      'activation',
      ...ACTIVATIONS.map(({ name }): [string, string] => [name, `${name}Hint`]),
      'hotkey',
      'pttReleaseDelay',
      'mode',
    ),
    ...entriesOf('audio', 'testTitle', 'threshold', ['micMonitor', 'micMonitorHint']),
    ...entriesOf(
      'audio',
      'dsp',
      'micVolume',
      'noiseSuppressionStrength',
      ...Object.keys(FILTERS).map((name): [string, string] => [name, `${name}Hint`]),
    ),
  ],
  View: MicrophonePage,
};
