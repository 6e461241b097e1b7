// The back end fails with a text in the user's language. What it means is told by the server's number, by a code in
// the text, or by words that come from elsewhere.

const PRIVILEGE_KEY_INVALID_ERROR = 'privilege-key-invalid';
const BANS_OWN_ADDRESS_ERROR = 'bans-own-address';
const RTC_NOT_OWNER_ERROR = 'rtc-not-owner';
const VIDEO_BROADCAST_GONE_ERROR = 'video-broadcast-gone';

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

/** Too many questions in a short time. The back end has waited already, as long as the server wanted. */
export const isFloodingError = (error: unknown) => idOf(error) === 524;

export const isPrivilegeKeyInvalidError = containing(PRIVILEGE_KEY_INVALID_ERROR);
export const isOwnAddressError = containing(BANS_OWN_ADDRESS_ERROR);
export const isRtcNotOwnerError = containing(RTC_NOT_OWNER_ERROR);
export const isVideoBroadcastGoneError = containing(VIDEO_BROADCAST_GONE_ERROR);

/** Servers answer a list without rows with an error. */
export function isEmptyResultError(error: unknown): boolean {
  return [1281, 2563].includes(idOf(error)) || /empty result|sql empty|id=1281/i.test(errorText(error));
}

export function isMissingPermissionError(error: unknown): boolean {
  return (
    idOf(error) === 2568 ||
    /insufficient client permissions|unzureichende client-berechtigungen/i.test(errorText(error))
  );
}

interface ChannelSwitchError {
  kind: 'max_clients' | 'password' | 'permissions' | 'other';
  /** The key of the text that tells it; none when the error's own says more. */
  key?: string;
}

export function classifyChannelSwitchError(error: unknown): ChannelSwitchError {
  const text = errorText(error);
  if (idOf(error) === 777 || /maxclient|max clients|maximum.*client/i.test(text)) {
    return { kind: 'max_clients', key: 'event.channelFull' };
  }
  const isRefusedPassword = [781, 520].includes(idOf(error));
  if (isRefusedPassword || /channel.*password|(invalid|wrong|bad) password|passwort/i.test(text)) {
    const isWrong = isRefusedPassword || /invalid|wrong|falsch|bad/i.test(text);
    return { kind: 'password', key: isWrong ? 'channelPassword.wrong' : 'channelPassword.needed' };
  }
  if (isMissingPermissionError(error)) return { kind: 'permissions', key: 'event.missingPermissions' };
  return { kind: 'other', key: text ? undefined : 'event.channelSwitchFailed' };
}
