// Shows the camera's picture to its user alone, before others see it.
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { errorText } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { here } from '../../store/access';
import { Button, FormButtons, Notice, Radio, Select, Spinner } from '../../ui';
import { Modal } from '../../ui/Modal';
import { type Camera, findCameras } from '../peer/captures';
import { shrinkImage } from './background/image';
import { CameraPreview } from './CameraPreview';
import { cameraErrorText } from './cameras';
import type { Share } from './capturing';
import { type Background, videoPreferences } from './preferences';
import { start } from './sharing';
import { closePicker, complain, setStatus } from './state';

const IMAGE_TYPES = 'image/jpeg,image/png,image/webp,image/gif,.jpg,.jpeg,.png,.webp,.gif';
const BACKGROUNDS = [
  ['off', 'screenShare.bgOff'],
  ['blur', 'screenShare.bgBlur', 'screenShare.backgroundBlurHint'],
  ['image', 'screenShare.bgImage', 'screenShare.backgroundImageHint'],
] as const;

function useCameras() {
  const { t } = useI18n();
  const [cameras, setCameras] = useState<Camera[]>([]);
  const [selected, setSelected] = useState<string>();
  useEffect(() => {
    const over = new AbortController();
    const take = (found: Camera[]) => {
      if (found.length === 0) throw new Error(t('screenShare.noCameras'));
      const stored = videoPreferences.camera();
      setCameras(found);
      setSelected((found.find(({ id }) => id === stored) ?? found[0]).id);
    };
    findCameras(here(), over.signal)
      .then(take)
      .catch((error) => {
        if (over.signal.aborted) return;
        setStatus('camera', 'error');
        closePicker();
        complain(cameraErrorText(error));
      });
    return () => over.abort();
  }, [t]);
  return { cameras, selected, setSelected };
}

export function CameraPicker({ notice: about }: { notice: ReactNode }) {
  const { t } = useI18n();
  const { cameras, selected, setSelected } = useCameras();
  const [share, setShare] = useState<Share>();
  const [failed, setFailed] = useState<string[]>([]);
  const [notice, setNotice] = useState('');
  const [background, setBackground] = useState(videoPreferences.background);
  const [image, setImage] = useState(videoPreferences.image);
  const [isReading, setIsReading] = useState(false);
  const file = useRef<HTMLInputElement>(null);
  const nameOf = (id?: string) => cameras.find((camera) => camera.id === id)?.label ?? '';

  function store(mode: Background, picture: string) {
    setBackground(mode);
    setImage(picture);
    videoPreferences.storeBackground(mode, picture);
  }

  function fallBack() {
    const tried = [...failed, selected!];
    setFailed(tried);
    const next = cameras.find(({ id }) => !tried.includes(id));
    if (!next) return;
    console.warn(`[camera] ${selected} unavailable — preview ${next.id}`);
    setNotice(t('screenShare.cameraFallbackUsed', { failed: nameOf(selected), camera: next.label }));
    setSelected(next.id);
  }

  async function read(chosen?: File) {
    if (!chosen) return;
    setNotice('');
    setIsReading(true);
    try {
      store('image', await shrinkImage(chosen));
    } catch (error) {
      setNotice(errorText(error));
    } finally {
      setIsReading(false);
    }
  }

  function begin() {
    videoPreferences.storeCamera(selected!);
    void start({ slot: 'camera', share: share! });
  }

  return (
    <Modal
      title={t('screenShare.chooseCamera')}
      icon="client-video_muted"
      width={560}
      onClose={closePicker}
      onSubmit={begin}
      footer={
        <FormButtons
          label={t('screenShare.broadcast')}
          ready={Boolean(share) && !isReading && (background !== 'image' || image !== '')}
          onCancel={closePicker}
        />
      }
    >
      {about}
      {selected === undefined ? (
        <div className="video-preview">
          <Spinner label={t('screenShare.loadingSources')} />
        </div>
      ) : (
        <CameraPreview {...{ camera: selected, background, image, share }} onShare={setShare} onFailure={fallBack} />
      )}
      <Select
        label={t('screenShare.cameraLabel')}
        options={cameras.map(({ id, label }) => ({ value: id, label }))}
        value={selected ?? ''}
        disabled={selected === undefined}
        onChange={setSelected}
      />
      <Notice kind="warn">{notice}</Notice>
      <fieldset className="video-choices">
        <legend className="yorn-field-label">{t('screenShare.background')}</legend>
        {BACKGROUNDS.map(([choice, label, hint]) => (
          <Radio
            key={choice}
            name="background"
            label={t(label)}
            hint={hint && t(hint)}
            checked={background === choice}
            onChange={() => store(choice, image)}
          />
        ))}
      </fieldset>
      {background === 'image' && (
        <div className="video-background yorn-row">
          {image ? <img src={image} alt="" /> : <span className="yorn-hint">{t('screenShare.noImage')}</span>}
          <input ref={file} type="file" accept={IMAGE_TYPES} hidden onChange={(e) => void read(e.target.files?.[0])} />
          <Button disabled={isReading} onClick={() => file.current?.click()}>
            {isReading ? t('common.loading') : image ? t('screenShare.changeImage') : t('screenShare.chooseImage')}
          </Button>
          {image && <Button onClick={() => store('off', '')}>{t('common.remove')}</Button>}
        </div>
      )}
    </Modal>
  );
}
