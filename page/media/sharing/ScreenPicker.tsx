// Says what of the screen will be shared, and how well, before anything is captured.
import { type ReactNode, useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import type { VideoSetup } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { here } from '../../store/access';
import { FormButtons, Notice, Radio, Spinner, Switch } from '../../ui';
import { Modal } from '../../ui/Modal';
import { videoPreferences } from './preferences';
import { effectivePreset, isAllowed, limitOf, PRESETS, qualityOf } from './quality';
import { start } from './sharing';
import { closePicker, complain, fetchRights, useSharing } from './state';

function limitText(maxKbps: number | null | undefined, t: Translate): string {
  if (maxKbps == null) return t('screenShare.limitUnknown', { kbps: limitOf(maxKbps) });
  return maxKbps < 0 ? t('screenShare.limitUnlimited') : t('screenShare.limit', { kbps: maxKbps });
}

export function ScreenPicker({ replacing, notice }: { replacing: boolean; notice: ReactNode }) {
  const { t } = useI18n();
  const { maxKbps } = useSharing((state) => state.rights);
  const chosen = videoPreferences.usePreset();
  const withSound = videoPreferences.useWithSound();
  const [setup, setSetup] = useState<VideoSetup>();
  const limit = limitOf(maxKbps);
  const preset = effectivePreset(chosen, limit);
  const way = setup?.capture ?? 'none';

  useEffect(() => {
    orvaneInvoke('media:get-setup').then(setSetup, (error) => complain(errorText(error)));
    void fetchRights(here()).then((rights) => rights && useSharing.setState({ rights }));
  }, []);

  return (
    <Modal
      title={replacing ? t('screenShare.screenSwitch') : t('screenShare.chooseScreen')}
      icon="client-share_screen"
      width={520}
      onClose={closePicker}
      onSubmit={() => way !== 'none' && void start({ slot: 'screen', way, preset: chosen, withSound })}
      footer={
        <FormButtons
          label={replacing ? t('screenShare.switchBroadcast') : t('screenShare.broadcast')}
          ready={way !== 'none'}
          onCancel={closePicker}
        />
      }
    >
      {notice}
      {!setup && <Spinner label={t('screenShare.loadingSources')} />}
      {setup?.capture === 'picker' && <Notice>{t('screenShare.systemPickerHint')}</Notice>}
      {setup?.capture === 'whole-screen' && <Notice kind="warn">{t('screenShare.wholeScreenHint')}</Notice>}
      {setup?.capture === 'none' && <Notice kind="error">{t('screenShare.noScreenSources')}</Notice>}
      <fieldset className="video-choices">
        <legend className="yorn-field-label">{t('screenShare.quality')}</legend>
        {PRESETS.map((id) => {
          const { height, frameRate: fps, target: kbps, least } = qualityOf(id, limit);
          return (
            <Radio
              key={id}
              name="quality"
              label={t(`screenShare.preset.${id}`)}
              hint={
                isAllowed(id, limit)
                  ? t('screenShare.presetDetail', { height, fps, kbps })
                  : t('screenShare.presetAboveLimit', { kbps: Math.max(kbps, least) })
              }
              disabled={!isAllowed(id, limit)}
              checked={id === preset}
              onChange={() => videoPreferences.storePreset(id)}
            />
          );
        })}
      </fieldset>
      <p className="yorn-hint">{limitText(maxKbps, t)}</p>
      <Switch
        label={t('screenShare.shareSystemAudio')}
        hint={t('screenShare.shareSystemAudioHint')}
        checked={withSound}
        onChange={videoPreferences.storeWithSound}
      />
    </Modal>
  );
}
