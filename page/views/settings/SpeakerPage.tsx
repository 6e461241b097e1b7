import { useI18n } from '../../i18n';
import { useStoredFlag } from '../../lib/settings';
import { setMasterVolume } from '../../services/audio/master-volume';
import { audioKey } from '../../services/audio/preferences';
import { DEFAULT_SOUND_VOLUME, playSound } from '../../store/sounds';
import { Button, Row, formatNumber, formatPercent, withUnit } from '../../ui';
import { ApplyBar, DeviceGroup, sliderSender, useDeviceList } from './audio-rows';
import { entriesOf, type Page } from './page';
import { Group, NumberInput, RadioRows, SliderRow, SwitchRow } from './rows';

const SWITCHES = {
  autoVolume: true,
  ownMicClicks: false,
  force3dPositions: false,
  otherMicClicks: false,
  comfortNoise: false,
};
const COMFORT_NOISE = { setting: 'audio.comfortNoiseDb', fallback: -60, min: -80, max: -20, step: 1 };

/** Of an amplitude. The volumes of single clients have another scale. */
export function decibels(percent: number): string {
  return percent > 0 ? withUnit(formatNumber(20 * Math.log10(percent / 100), 1), 'dB') : '-∞ dB';
}

const sendPlaybackBoost = sliderSender('voice:set-playback-boost');

function SpeakerPage() {
  const { t } = useI18n();
  const quietToLoud: [string, string] = [t('settings.audio.quiet'), t('settings.audio.loud')];
  const withoutNoise = !useStoredFlag(audioKey('comfortNoise'), false);
  const noiseLabel = t('settings.audio.comfortNoiseLevel');
  return (
    <>
      <DeviceGroup direction="output" {...useDeviceList()} />
      <Group title={t('settings.audio.volumeTitle')}>
        <SliderRow
          setting="audio.masterVolume"
          fallback={70}
          label={t('settings.audio.voiceVolume')}
          format={decibels}
          ends={quietToLoud}
          onChange={setMasterVolume}
        />
        <SliderRow
          setting="audio.playbackBoost"
          fallback={100}
          min={100}
          max={200}
          step={5}
          label={t('settings.audio.playbackBoost')}
          hint={t('settings.audio.playbackBoostHint')}
          format={(boost) => `${formatPercent(boost)} (${decibels(boost)})`}
          ends={[formatPercent(100), formatPercent(200)]}
          onChange={sendPlaybackBoost}
        />
        <SliderRow
          setting="audio.soundpackVolume"
          fallback={DEFAULT_SOUND_VOLUME}
          label={t('settings.audio.soundPackVolume')}
          format={decibels}
          ends={quietToLoud}
        />
        <Row>
          <Button onClick={() => playSound('sound.test')}>{t('settings.audio.playTestTone')}</Button>
        </Row>
      </Group>
      <Group title={t('settings.audio.options')} description={t('settings.storedOnly')}>
        {Object.entries(SWITCHES).map(([name, fallback]) => (
          <SwitchRow key={name} setting={`audio.${name}`} fallback={fallback} label={t(`settings.audio.${name}`)} />
        ))}
        <Row className="settings-nested">
          <SliderRow {...COMFORT_NOISE} label={noiseLabel} format={(level) => `${level} dB`} disabled={withoutNoise} />
          <NumberInput {...COMFORT_NOISE} label={noiseLabel} unit="dB" whenEmpty={-60} disabled={withoutNoise} />
        </Row>
      </Group>
      <Group title={t('settings.audio.monoExtension')} description={t('settings.storedOnly')}>
        <RadioRows
          setting="audio.monoSoundMode"
          choices={{
            stereo: ['settings.audio.monoStereo'],
            center: ['settings.audio.monoCenter'],
            surround: ['settings.audio.monoSurround'],
          }}
        />
      </Group>
      <ApplyBar />
    </>
  );
}

export const speakerPage: Page = {
  id: 'speaker',
  icon: 'M3 7.5h3L10 4v12l-4-3.5H3zM13 7.5a3.5 3.5 0 0 1 0 5M15 5a7 7 0 0 1 0 10',
  entries: [
    ...entriesOf('audio', 'deviceTitle', 'playbackMode', 'playbackDevice'),
    ...entriesOf(
      'audio',
      'volumeTitle',
      'voiceVolume',
      ['playbackBoost', 'playbackBoostHint'],
      'soundPackVolume',
      'playTestTone',
    ),
    ...entriesOf('audio', 'options', ...Object.keys(SWITCHES)),
    ...entriesOf('audio', 'monoExtension', 'monoStereo', 'monoCenter', 'monoSurround'),
  ],
  View: SpeakerPage,
};
