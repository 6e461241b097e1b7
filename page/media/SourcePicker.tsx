// Chooses what to broadcast, before anything is captured for others.
import { useEffect, useRef, useState } from 'react';
import { orvaneInvoke } from '../bridge';
import { errorText } from '../bridge/errors';
import type { VideoSetup } from '../contract';
import { type Translate, useI18n } from '../i18n';
import { mainStore, useMainStore } from '../store';
import { Button, Notice, Radio, Select, Spinner, Switch } from '../ui';
import { Modal } from '../ui/Modal';
import { hideBackground } from './background/background';
import { loadImage, shrinkImage } from './background/image';
import { type Camera, cameraErrorText, closeCamera, isBusyOrMissing, listCameras, openCamera } from './cameras';
import { Picture } from './Picture';
import { type Background, videoPreferences } from './preferences';
import { effectivePreset, isAllowed, limitOf, type Preset, PRESETS, qualityOf } from './quality';
import { start } from './sharing';
import { fetchRights, setStatus, useSharing } from './sharing-state';

const IMAGE_TYPES = 'image/jpeg,image/png,image/webp,image/gif,.jpg,.jpeg,.png,.webp,.gif';

const close = () => useSharing.setState({ picker: null });

function limitText(maxKbps: number | null | undefined, t: Translate): string {
  if (maxKbps == null) return t('screenShare.limitUnknown', { kbps: limitOf(maxKbps) });
  return maxKbps < 0 ? t('screenShare.limitUnlimited') : t('screenShare.limit', { kbps: maxKbps });
}

function presetDetail(preset: Preset, limit: number, t: Translate): string {
  const { height, frameRate: fps, target: kbps } = qualityOf(preset, limit);
  return t('screenShare.presetDetail', { height, fps, kbps });
}

function ScreenPicker({ replacing }: { replacing: boolean }) {
  const { t } = useI18n();
  const { maxKbps } = useSharing((state) => state.rights);
  const [chosen, setChosen] = useState(videoPreferences.preset);
  const [setup, setSetup] = useState<VideoSetup>();
  const limit = limitOf(maxKbps);
  const preset = effectivePreset(chosen, limit);

  useEffect(() => {
    orvaneInvoke('media:get-setup').then(setSetup, (error) => useSharing.setState({ message: errorText(error) }));
    void fetchRights(mainStore().activeConnectionId!).then((rights) => rights && useSharing.setState({ rights }));
  }, []);

  function choose(next: Preset) {
    setChosen(next);
    videoPreferences.storePreset(next);
  }

  return (
    <Modal
      title={replacing ? t('screenShare.screenSwitch') : t('screenShare.chooseScreen')}
      icon="client-share_screen"
      width={520}
      onClose={close}
      onSubmit={() => void start({ slot: 'screen', preset: chosen })}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button type="submit" variant="primary" disabled={!setup || setup.capture === 'none'}>
            {replacing ? t('screenShare.switchBroadcast') : t('screenShare.broadcast')}
          </Button>
        </>
      }
    >
      {!setup && <Spinner label={t('screenShare.loadingSources')} />}
      {setup?.capture === 'picker' && <Notice>{t('screenShare.systemPickerHint')}</Notice>}
      {setup?.capture === 'whole-screen' && <Notice kind="warn">{t('screenShare.wholeScreenHint')}</Notice>}
      {setup?.capture === 'none' && <Notice kind="error">{t('screenShare.noScreenSources')}</Notice>}
      <fieldset className="video-choices">
        <legend className="yorn-field-label">{t('screenShare.quality')}</legend>
        {PRESETS.map((id) => {
          const { target, least } = qualityOf(id, limit);
          return (
            <Radio
              key={id}
              name="quality"
              label={t(`screenShare.preset.${id}`)}
              hint={
                isAllowed(id, limit)
                  ? presetDetail(id, limit, t)
                  : t('screenShare.presetAboveLimit', { kbps: Math.max(target, least) })
              }
              disabled={!isAllowed(id, limit)}
              checked={id === preset}
              onChange={() => choose(id)}
            />
          );
        })}
      </fieldset>
      <p className="yorn-hint">{limitText(maxKbps, t)}</p>
      <Switch
        label={t('screenShare.shareSystemAudio')}
        hint={t('screenShare.noSystemAudio')}
        checked={false}
        disabled
        onChange={() => {}}
      />
    </Modal>
  );
}

interface PreviewProps {
  camera: string;
  background: Background;
  image: string;
  /** Another camera opened, or none: the chosen one is busy or gone. */
  onFallback(opened?: string): void;
}

function CameraPreview({ camera, background, image, onFallback }: PreviewProps) {
  const { t } = useI18n();
  const [stream, setStream] = useState<MediaStream | null>(null);
  const [note, setNote] = useState('');
  const fallback = useRef(onFallback);
  fallback.current = onFallback;
  const isHidden = background === 'blur' || (background === 'image' && image !== '');

  useEffect(() => {
    let isOver = false;
    const isOther = (id: string) => camera !== '' && id !== camera;
    const open = async () => {
      setNote(t('screenShare.loadingSources'));
      const { stream: raw, id } = await openCamera(camera, {
        width: { ideal: isHidden ? 640 : 960, max: 1280 },
        height: { ideal: isHidden ? 360 : 540, max: 720 },
        frameRate: { ideal: 24, max: 30 },
      });
      const bare = { id, stream: raw, stop: () => closeCamera(raw) };
      if (!isHidden || isOver || isOther(id)) return bare;
      setNote(t('screenShare.applyingBackground'));
      try {
        const backdrop = background === 'image' ? await loadImage(image) : undefined;
        return { id, ...(await hideBackground(raw, backdrop)) };
      } catch (error) {
        console.warn('[camera-preview] background effect failed — raw preview', error);
        return bare;
      }
    };
    const opened = open();
    opened.then(
      ({ id, stream: shown }) => {
        if (isOver) return;
        setNote('');
        if (isOther(id)) fallback.current(id);
        else setStream(shown);
      },
      (error) => {
        if (isOver) return;
        setNote(cameraErrorText(error));
        if (isBusyOrMissing(error)) fallback.current();
      },
    );
    return () => {
      isOver = true;
      setStream(null);
      opened.then(
        ({ stop }) => stop(),
        () => {},
      );
    };
  }, [camera, background, image, isHidden, t]);

  return (
    <div className="video-preview">
      {stream && <Picture stream={stream} mirrored />}
      {note && <span role="status">{note}</span>}
    </div>
  );
}

function useCameras() {
  const { t } = useI18n();
  const [cameras, setCameras] = useState<Camera[]>([]);
  const [selected, setSelected] = useState<string>();
  useEffect(() => {
    const find = async () => {
      const before = await listCameras();
      // Names and ids are told only once a camera was opened.
      const opened = await openCamera(
        '',
        {},
        before.map(({ id }) => id),
      );
      closeCamera(opened.stream);
      const found = await listCameras();
      if (found.length === 0) throw new Error(t('screenShare.noCameras'));
      const stored = videoPreferences.camera();
      setCameras(found);
      setSelected([stored, opened.id].find((id) => found.some((camera) => camera.id === id)) ?? found[0].id);
    };
    find().catch((error) => {
      setStatus('camera', 'error');
      useSharing.setState({ picker: null, message: cameraErrorText(error) });
    });
  }, [t]);
  return { cameras, selected, setSelected };
}

function CameraPicker() {
  const { t } = useI18n();
  const { cameras, selected, setSelected } = useCameras();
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

  function fallBack(opened?: string) {
    const tried = [...failed, selected!];
    setFailed(tried);
    const next = cameras.find(({ id }) => id === opened) ?? cameras.find(({ id }) => !tried.includes(id));
    if (!next || next.id === selected) return;
    console.warn(`[camera] ${selected} unavailable — preview ${next.id}`);
    setNotice(t('screenShare.cameraFallbackUsed', { failed: nameOf(selected), camera: next.label }));
    setSelected(next.id);
  }

  async function read(chosen?: File) {
    if (!chosen) return;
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
    void start({ slot: 'camera', camera: selected!, background, image });
  }

  return (
    <Modal
      title={t('screenShare.chooseCamera')}
      icon="client-video_muted"
      width={560}
      onClose={close}
      onSubmit={begin}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button
            type="submit"
            variant="primary"
            disabled={!selected || isReading || (background === 'image' && image === '')}
          >
            {t('screenShare.broadcast')}
          </Button>
        </>
      }
    >
      {selected === undefined ? (
        <Spinner label={t('screenShare.loadingSources')} />
      ) : (
        <>
          <CameraPreview camera={selected} background={background} image={image} onFallback={fallBack} />
          <Select
            label={t('screenShare.cameraLabel')}
            options={cameras.map(({ id, label }) => ({ value: id, label }))}
            value={selected}
            onChange={setSelected}
          />
        </>
      )}
      {notice && <Notice kind="warn">{notice}</Notice>}
      <fieldset className="video-choices">
        <legend className="yorn-field-label">{t('screenShare.background')}</legend>
        <Radio
          name="background"
          label={t('screenShare.bgOff')}
          checked={background === 'off'}
          onChange={() => store('off', image)}
        />
        <Radio
          name="background"
          label={t('screenShare.bgBlur')}
          hint={t('screenShare.backgroundBlurHint')}
          checked={background === 'blur'}
          onChange={() => store('blur', image)}
        />
        <Radio
          name="background"
          label={t('screenShare.bgImage')}
          hint={t('screenShare.backgroundImageHint')}
          checked={background === 'image'}
          onChange={() => store('image', image)}
        />
      </fieldset>
      {background === 'image' && (
        <div className="video-background">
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

export function SourcePicker() {
  const picker = useSharing((state) => state.picker);
  const connected = useMainStore((state) => state.connectionState === 'connected');
  useEffect(() => {
    if (!connected) close();
  }, [connected]);
  if (!picker) return null;
  return picker.slot === 'screen' ? <ScreenPicker replacing={picker.replacing} /> : <CameraPicker />;
}
