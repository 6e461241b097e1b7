import './setup.css';
import { useEffect, useRef, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { SYSTEM_DEFAULT } from '../../contract/audio-devices';
import { t } from '../../i18n';
import { chooseDevice, listDevices, NO_DEVICES, resolveDevice } from '../../services/audio/devices';
import { deviceOf, type Direction, loadMergedAudioPreferences } from '../../services/audio/preferences';
import {
  firstRealNickname,
  isPlaceholderNickname,
  LONGEST_NICKNAME,
  rememberNickname,
} from '../../services/profiles/nickname';
import { useMainStore } from '../../store';
import { Button, classes, Notice, Spacer, TextField } from '../../ui';
import { Modal } from '../../ui/Modal';
import { useAction } from '../../window/use-action';
import { DeviceSelect } from '../shared/DeviceSelect';
import { ForumLogin } from './ForumLogin';

const STEPS = ['welcome', 'identity', 'audio', 'finish'] as const;
const DIRECTIONS = ['input', 'output'] as const;

type Step = (typeof STEPS)[number];

interface Props {
  /** The user needs what lies below the wizard: it hides, and goes on later where it was. */
  isAside: boolean;
  onFinished(): void;
}

export function SetupWizard({ isAside, onFinished }: Props) {
  const { busy, error, setError, run } = useAction();
  const forum = useMainStore((store) => store.forumIdentity);
  const [step, setStep] = useState<Step>('welcome');
  const [nickname, setNickname] = useState('');
  const [devices, setDevices] = useState(NO_DEVICES);
  const [chosen, setChosen] = useState({ input: SYSTEM_DEFAULT, output: SYSTEM_DEFAULT });
  const page = useRef<HTMLDivElement>(null);
  const place = STEPS.indexOf(step);
  const deviceFor = (direction: Direction) => resolveDevice(devices[direction], chosen[direction]);

  useEffect(() => {
    if (isAside) return;
    async function start() {
      const { name } = await orvaneInvoke('identity:get-active');
      setNickname((typed) => typed || (firstRealNickname(name) ?? ''));
      const preferences = await loadMergedAudioPreferences();
      setChosen({ input: deviceOf(preferences, 'input'), output: deviceOf(preferences, 'output') });
      setDevices(await listDevices());
    }
    start().catch((failure) => setError(errorText(failure)));
  }, [setError, isAside]);

  // Enter leads through all steps; in a list of devices it would open the list.
  useEffect(() => {
    if (isAside) return;
    const form = page.current!.closest('form')!;
    (page.current!.querySelector<HTMLElement>('input') ?? form.querySelector<HTMLElement>('[type=submit]'))?.focus();
  }, [step, isAside]);

  async function applyDevices() {
    for (const direction of DIRECTIONS) await chooseDevice(direction, deviceFor(direction));
  }

  async function finish() {
    rememberNickname(nickname);
    const { id } = await orvaneInvoke('identity:get-active');
    await orvaneInvoke('identity:rename', { id, name: nickname.trim() });
    await applyDevices().catch(() => {});
    onFinished();
  }

  function goTo(next: Step, problem = '') {
    setError(problem);
    setStep(next);
  }

  function next() {
    if (busy) return;
    if (step !== 'welcome' && isPlaceholderNickname(nickname)) goTo('identity', t('setupWizard.nicknameRequired'));
    else if (step === 'audio') void run(() => applyDevices().then(() => goTo('finish')));
    else if (step === 'finish') void run(finish);
    else goTo(STEPS[place + 1]);
  }

  const summary = {
    nickname: nickname.trim(),
    forum: forum?.username ?? t('setupWizard.skipped'),
    input: deviceFor('input').name || t('setupWizard.defaultDevice'),
    output: deviceFor('output').name || t('setupWizard.defaultDevice'),
  };
  if (isAside) return null;
  const finishLabel = busy ? t('setupWizard.saving') : t('setupWizard.finish');

  return (
    <Modal
      className="setup-wizard"
      title={t('setupWizard.title')}
      width={540}
      onSubmit={next}
      footer={
        <>
          <div
            className="setup-dots yorn-row"
            role="img"
            aria-label={t('setupWizard.step', { step: place + 1, count: STEPS.length })}
          >
            {STEPS.map((name, index) => (
              <span key={name} className={classes(index < place && 'is-done', index === place && 'is-current')} />
            ))}
          </div>
          <Spacer />
          <Button disabled={busy || place === 0} onClick={() => goTo(STEPS[place - 1])}>
            {t('setupWizard.back')}
          </Button>
          <Button type="submit" variant="primary" aria-disabled={busy}>
            {step === 'finish' ? finishLabel : t('setupWizard.next')}
          </Button>
        </>
      }
    >
      <div ref={page} className={`setup-page yorn-stack is-${step}`}>
        {step === 'welcome' && <img src="/brand/logo-128.png" alt="" width={88} height={88} />}
        <header aria-live="polite">
          <h3>{t(`setupWizard.${step}Title`)}</h3>
          <p>{t(`setupWizard.${step}Text`)}</p>
        </header>
        {step === 'identity' && (
          <>
            <TextField
              label={t('setupWizard.nickname')}
              placeholder={t('setupWizard.nicknamePlaceholder')}
              maxLength={LONGEST_NICKNAME}
              value={nickname}
              onChange={setNickname}
            />
            <ForumLogin />
          </>
        )}
        {step === 'audio' &&
          DIRECTIONS.map((direction) => (
            <DeviceSelect
              key={direction}
              label={t(`setupWizard.${direction}`)}
              emptyLabel={t('setupWizard.defaultDevice')}
              devices={devices[direction]}
              chosen={chosen[direction]}
              onChoose={(device) => setChosen({ ...chosen, [direction]: device })}
              onRefresh={() => listDevices().then(setDevices)}
            />
          ))}
        {step === 'finish' && (
          <dl className="yorn-card setup-summary">
            {Object.entries(summary).map(([name, value]) => (
              <div key={name}>
                <dt>{t(`setupWizard.${name}`)}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        )}
        <Notice kind="error">{error}</Notice>
      </div>
    </Modal>
  );
}
