// Recording. The file stays in the back end until it is saved: half an hour is too much to pass through the page.
import { orvaneInvoke, orvaneSend } from '../bridge';
import { errorText } from '../bridge/errors';
import { t } from '../i18n';
import { UNTIL_ANSWERED } from '../lib/endings';
import { askConfirm } from '../ui/confirm';
import { get, set } from './access';
import { pushError, pushLocalEvent } from './event-log';
import { playSound } from './sounds';

/** As much as the engine keeps. */
const LONGEST_MS = 30 * 60_000;
let whenFull: ReturnType<typeof setTimeout> | undefined;

let switching = false;
/** The next recording may be over before the user has found a place for the last one. */
const saving = new Set<Promise<void>>();

/** Settles when the user has saved or discarded what was recorded. */
export const recordingSettled = () => Promise.allSettled(saving);
export const isSavingRecording = () => saving.size > 0;

export const recordingSlice = {
  recording: false,

  /** Starts, or stops and asks where to save. Failures go to the log. */
  async toggleRecording(): Promise<void> {
    if (switching) return;
    switching = true;
    try {
      const stopped = await (get().recording ? stop() : start()).finally(() => (switching = false));
      if (stopped?.recording) await saved(stopped.recording);
      else if (stopped !== undefined) pushLocalEvent(t('recording.empty'), 'warn');
    } catch (error) {
      pushError(error);
    }
  },
};

/** The engine records on while the page is loaded anew. */
export async function loadRecordingState(): Promise<void> {
  const state = await orvaneInvoke('voice:is-recording');
  if (!state?.recording) return;
  set({ recording: true });
  endWhenFull(state.milliseconds);
}

export async function tellOfRescuedRecordings(): Promise<void> {
  const paths = await orvaneInvoke('voice:take-rescued-recordings').catch(() => null);
  for (const path of paths ?? []) pushLocalEvent(t('recording.saved', { path }));
}

/** Who went on talking would learn only afterwards that the rest is missing. */
function endWhenFull(recorded = 0): void {
  clearTimeout(whenFull);
  whenFull = setTimeout(() => {
    pushLocalEvent(t('recording.full'), 'warn');
    void get().toggleRecording();
  }, LONGEST_MS - recorded);
}

function announce(recording: boolean): void {
  set({ recording });
  orvaneSend('connection:set-recording', { recording });
  void playSound(recording ? 'recording.started' : 'recording.stopped');
  if (recording) endWhenFull();
  else clearTimeout(whenFull);
}

async function start(): Promise<undefined> {
  await orvaneInvoke('voice:start-recording');
  announce(true);
  pushLocalEvent(t('recording.started'));
}

function stop() {
  return orvaneInvoke('voice:stop-recording', { keep: true }).finally(() => announce(false));
}

async function saved(recording: string): Promise<void> {
  const work = save(recording);
  saving.add(work);
  await work.finally(() => saving.delete(work));
}

async function suggestedPath(): Promise<string> {
  const local = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString();
  const name = `dvk-recording-${local.slice(0, 19).replace(/[-:]/g, '').replace('T', '-')}.wav`;
  const documents = await orvaneInvoke('app:get-path', 'documents').catch(() => null);
  return documents ? `${documents}/Orvane/recordings/${name}` : name;
}

/** Asks again while writing fails: there is no second chance for a recording. */
async function save(recording: string): Promise<void> {
  const dialog = {
    title: t('recording.saveTitle'),
    defaultPath: await suggestedPath(),
    filters: [{ name: t('recording.filterWav'), extensions: ['wav'] }],
  };
  for (;;) {
    const path = await orvaneInvoke('app:show-save-dialog', dialog);
    try {
      if (!path && (await mayDiscard()))
        return void (await orvaneInvoke('voice:stop-recording', { discard: true, recording }).catch(() => {}));
      if (!path) continue;
      await orvaneInvoke('app:write-binary-file', { path, recording });
      return pushLocalEvent(t('recording.saved', { path }));
    } catch (error) {
      pushError(error);
      // The next dialog may lie over the log.
      dialog.title = `${t('recording.saveTitle')} – ${errorText(error)}`;
    }
  }
}

const mayDiscard = () =>
  askConfirm({
    title: t('recording.discardTitle'),
    message: t('recording.discardMessage'),
    confirmLabel: t('recording.discard'),
    danger: true,
    signal: UNTIL_ANSWERED,
  });
