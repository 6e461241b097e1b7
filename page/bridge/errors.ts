// The back end fails with a text in the user's language. What it means is told by the server's number, or by a code in
// place of the text.

const PRIVILEGE_KEY_INVALID_ERROR = 'privilege-key-invalid';
const BANS_OWN_ADDRESS_ERROR = 'bans-own-address';
const RTC_NOT_OWNER_ERROR = 'rtc-not-owner';
const VIDEO_BROADCAST_GONE_ERROR = 'video-broadcast-gone';
const TAKEN_BACK_ERROR = 'taken-back';
const IMPORT_CANCELLED_ERROR = 'Import abgebrochen'; // in every language

export function errorText(error: unknown): string {
  const message = typeof error === 'object' ? (error as Partial<Error> | null)?.message : error;
  const whole = String(message ?? '').trim();
  return whole.replace(/^Error invoking remote method '[^']*':\s*(Error:)?/, '').trim() || whole;
}

const containing = (code: string) => (error: unknown) => errorText(error).includes(code);
const idOf = (error: unknown) => Number((error as { id?: unknown } | null)?.id);

/** The server has said no; else it has said nothing. */
export const isRefusal = (error: unknown) => idOf(error) > 0;

/** The server is too old for it, or has it switched off. */
export const isUnknownCommandError = (error: unknown) => idOf(error) === 256;

export const isTakenFileNameError = (error: unknown) => idOf(error) === 2050;

/** Too many questions in a short time. The back end has waited already, as long as the server wanted. */
export const isFloodingError = (error: unknown) => idOf(error) === 524;

export const isPrivilegeKeyInvalidError = containing(PRIVILEGE_KEY_INVALID_ERROR);
export const isOwnAddressError = containing(BANS_OWN_ADDRESS_ERROR);
export const isRtcNotOwnerError = containing(RTC_NOT_OWNER_ERROR);
export const isVideoBroadcastGoneError = containing(VIDEO_BROADCAST_GONE_ERROR);
/** The user has closed the file dialog. */
export const isImportCancelledError = containing(IMPORT_CANCELLED_ERROR);

/** Its form was closed before the server had it. */
export const isTakenBackError = containing(TAKEN_BACK_ERROR);

/** Servers answer a list without rows with an error. */
export const isEmptyResultError = (error: unknown) => [1281, 2563].includes(idOf(error));

export const isMissingPermissionError = (error: unknown) => idOf(error) === 2568;

interface ChannelSwitchError {
  kind: 'max_clients' | 'password' | 'permissions' | 'other';
  /** The key of the text that tells it; none when the error's own says more. */
  key?: string;
}

export function classifyChannelSwitchError(error: unknown): ChannelSwitchError {
  if (idOf(error) === 777) return { kind: 'max_clients', key: 'event.channelFull' };
  if ([781, 520].includes(idOf(error))) return { kind: 'password', key: 'channelPassword.wrong' };
  if (isMissingPermissionError(error)) return { kind: 'permissions', key: 'event.missingPermissions' };
  return { kind: 'other', key: errorText(error) ? undefined : 'event.channelSwitchFailed' };
}
