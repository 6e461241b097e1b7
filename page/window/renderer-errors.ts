import { shell } from '../bridge';
import { keepInSession, keptInSession } from '../lib/outlive';
import { routeOf } from './route';

const RELOADED_KEY = 'orvane.window.autoReloaded';
const HEALTHY_AFTER_MS = 15_000;
let reportsLeft = 20;

type Kind = 'error' | 'rejection' | 'render' | 'ignored';

/** Into the program's log. */
export async function reportError(kind: Kind, message: unknown, stack = ''): Promise<void> {
  if (kind !== 'ignored' && reportsLeft-- <= 0) return;
  try {
    await shell().invoke('app:log-renderer-error', {
      window: routeOf() || 'main',
      kind,
      message: String(message).slice(0, 500),
      stack: stack.slice(0, 1500),
    });
  } catch {
    // Reporting this failure would fail the same way.
  }
}

export function installErrorReporting(): void {
  const stackOf = (cause: unknown) => (cause instanceof Error ? cause.stack : undefined);
  window.addEventListener('error', ({ message, error }) => reportError('error', message, stackOf(error)));
  window.addEventListener('unhandledrejection', ({ reason }) =>
    reportError('rejection', reason instanceof Error ? reason.message : reason, stackOf(reason)),
  );
  setTimeout(() => keepInSession(RELOADED_KEY, undefined), HEALTHY_AFTER_MS);
}

/** A window that fails again soon after such a reload is left as it is. */
export function reloadOnce(): void {
  if (keptInSession(RELOADED_KEY)) return;
  keepInSession(RELOADED_KEY, 1);
  // Without the mark a window could reload for ever.
  if (keptInSession(RELOADED_KEY)) location.reload();
}
