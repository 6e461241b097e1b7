// What the updater window shows, by what the back end tells it.
import type { UpdaterFinish, UpdaterLog, UpdaterProgress, UpdaterStatus } from '../../contract';
import { t } from '../../i18n';

export interface Line {
  type: 'info' | 'error';
  text: string;
}

export interface State {
  status?: UpdaterStatus;
  /** "execute" while an update is under way, and after it has failed. */
  view: 'info' | 'execute';
  progress: UpdaterProgress;
  failed: boolean;
  busy: boolean;
  installed: boolean;
  log: Line[];
  showsDetails: boolean;
}

export const START: State = {
  view: 'info',
  progress: { message: '', progress: 0 },
  failed: false,
  busy: false,
  installed: false,
  log: [],
  showsDetails: false,
};

const installing = (): UpdaterProgress => ({ message: t('updater.progressInstalling'), progress: 1 });

const WORKING = ['downloading', 'ready', 'installing'];
export const isWorking = ({ status }: State) => WORKING.includes(status?.phase ?? '');

export function withStatus(state: State, status: UpdaterStatus): State {
  if (WORKING.includes(status.phase)) {
    const progress = status.phase === 'installing' ? installing() : state.progress;
    return { ...state, status, progress, view: 'execute', failed: false, busy: true };
  }
  if (status.phase === 'error')
    return state.view === 'execute' ? { ...state, status, failed: true, busy: false } : { ...state, status };
  // What was asked before the update began must not lead away from it.
  return { ...state, status, view: state.busy ? state.view : 'info' };
}

export const withProgress = (state: State, progress: UpdaterProgress): State => ({ ...state, progress, failed: false });

export function withLog(state: State, { type, message }: UpdaterLog): State {
  const stamp = new Date().toTimeString().slice(0, 8);
  const lines = message.split(/\r?\n/).map((text) => ({ type, text: `<${stamp}> ${text}` }));
  return { ...state, log: [...state.log, ...lines] };
}

function withFailure(state: State, message: string, error: string | undefined): State {
  const detail = t('updater.failedDetail', { error: error || t('updater.unknownError') });
  const failed = { ...state, busy: false, failed: true, progress: { message, progress: 1 }, showsDetails: true };
  return withLog(failed, { type: 'error', message: detail });
}

export function withFinish(state: State, { ok, error }: UpdaterFinish): State {
  if (!ok) return withFailure(state, t('updater.failed'), error);
  return { ...state, failed: false, installed: true, progress: installing() };
}

export const withRefusal = (state: State, error: string) => withFailure(state, error || t('updater.failed'), error);

export const begun = (state: State): State => ({
  ...START,
  status: state.status,
  view: 'execute',
  busy: true,
  progress: { message: t('updater.progressDownloading'), progress: 0 },
});

/** The restart waits as long as the user has something to finish first. */
export const withAnswer = (state: State): State => ({ ...state, busy: !state.installed });

/** In place of an answer that never came. */
export const unreachable = ({ status }: State): UpdaterStatus => ({
  phase: 'error',
  currentVersion: status?.currentVersion ?? '',
  currentTimestamp: status?.currentTimestamp ?? 0,
  channel: status?.channel ?? 'beta',
  canUpdate: false,
  releaseChannelEnabled: status?.releaseChannelEnabled ?? true,
  message: t('updater.apiUnreachable'),
});
