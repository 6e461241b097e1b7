// The back end fails with a text, so failures are told apart by their words.

export const PRIVILEGE_KEY_INVALID_ERROR = 'privilege-key-invalid';
export const NATIVE_CAPTURE_SOURCE_GONE_ERROR = 'native-capture-source-gone';
export const RTC_NOT_OWNER_ERROR = 'rtc-not-owner';
export const VIDEO_BROADCAST_GONE_ERROR = 'video-broadcast-gone';

export function errorText(error: unknown): string {
  const message = typeof error === 'object' ? (error as Partial<Error> | null)?.message : error;
  const whole = String(message ?? '').trim();
  return whole.replace(/^Error invoking remote method '[^']*':\s*(Error:)?/, '').trim() || whole;
}

const containing = (code: string) => (error: unknown) => errorText(error).includes(code);
const idOf = (error: unknown) => Number((error as { id?: unknown } | null)?.id);

export const isPrivilegeKeyInvalidError = containing(PRIVILEGE_KEY_INVALID_ERROR);
export const isRtcNotOwnerError = containing(RTC_NOT_OWNER_ERROR);
export const isVideoBroadcastGoneError = containing(VIDEO_BROADCAST_GONE_ERROR);

/** Servers answer a list without rows with an error. */
export function isEmptyResultError(error: unknown): boolean {
  return /empty result|id=1281/i.test(errorText(error));
}

export function isMissingPermissionError(error: unknown): boolean {
  return (
    idOf(error) === 2568 ||
    /insufficient client permissions|unzureichende client-berechtigungen/i.test(errorText(error))
  );
}

export interface ChannelSwitchError {
  kind: 'max_clients' | 'password' | 'permissions' | 'other';
  message: string;
}

export function classifyChannelSwitchError(error: unknown): ChannelSwitchError {
  const text = errorText(error);
  if (idOf(error) === 777 || /maxclient|max clients|maximum.*client/i.test(text)) {
    return { kind: 'max_clients', message: 'Maximale Client-Anzahl im Channel erreicht' };
  }
  if ([781, 520].includes(idOf(error)) || /channel.*password|(invalid|wrong|bad) password|passwort/i.test(text)) {
    const wrong = /invalid|wrong|falsch|bad/i.test(text);
    return { kind: 'password', message: wrong ? 'Channel-Passwort ist falsch' : 'Channel-Passwort erforderlich' };
  }
  if (isMissingPermissionError(error)) return { kind: 'permissions', message: 'Unzureichende Client-Berechtigungen' };
  return { kind: 'other', message: text || 'Channel-Wechsel fehlgeschlagen' };
}
