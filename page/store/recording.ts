// Recording. The file stays in the back end until it is saved: half an hour is too much to pass through the page.
import { orvaneInvoke, orvaneSend } from '../bridge';
import { t } from '../i18n';
import { get, set } from './access';
import { pushError, pushLocalEvent } from './event-log';
import { playSound } from './sounds';

let switching = false;

export const recordingSlice = {
  recording: false,
  setRecording: (recording: boolean): void => set({ recording }),

  /** Starts, or stops and asks where to save. Failures go to the log. */
  async toggleRecording(): Promise<void> {
    if (switching) return;
    switching = true;
    try {
      const stopped = await (get().recording ? stop() : start()).finally(() => (switching = false));
      if (stopped?.recording) await save({ recording: stopped.recording });
      else if (stopped?.data?.length) await save({ data: Uint8Array.from(stopped.data) });
      else if (stopped !== undefined) pushLocalEvent(t('recording.empty'), 'warn');
    } catch (error) {
      pushError(error);
    }
  },
};

/** The engine records on while the page is loaded anew. */
export async function loadRecordingState(): Promise<void> {
  if ((await orvaneInvoke('voice:is-recording'))?.recording) set({ recording: true });
}

function announce(recording: boolean): void {
  set({ recording });
  orvaneSend('connection:set-recording', { recording });
  void playSound(recording ? 'recording.started' : 'recording.stopped');
}

async function start(): Promise<undefined> {
  await orvaneInvoke('voice:start-recording');
  announce(true);
  pushLocalEvent(t('recording.started'));
}

function stop() {
  return orvaneInvoke('voice:stop-recording', { keep: true }).finally(() => announce(false));
}

async function suggestedPath(): Promise<string> {
  const local = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString();
  const name = `dvk-recording-${local.slice(0, 19).replace(/[-:]/g, '').replace('T', '-')}.wav`;
  const documents = await orvaneInvoke('app:get-path', 'documents').catch(() => null);
  return documents ? `${documents}/Orvane/recordings/${name}` : name;
}

/** Asks again while writing fails: there is no second chance for a recording. */
async function save(content: { recording: string } | { data: Uint8Array }): Promise<void> {
  const dialog = {
    title: t('recording.saveTitle'),
    defaultPath: await suggestedPath(),
    filters: [{ name: t('recording.filterWav'), extensions: ['wav'] }],
  };
  for (let path; (path = await orvaneInvoke('app:show-save-dialog', dialog));) {
    try {
      await orvaneInvoke('app:write-binary-file', { path, ...content });
      return pushLocalEvent(t('recording.saved', { path }));
    } catch (error) {
      pushError(error);
    }
  }
}
