export const DEFAULT_PORT = '9987';

/** An IPv6 host keeps its brackets, or gets them, so that a port can follow it. The port is empty when none is named. */
export function splitAddress(address: string): { host: string; port: string } {
  const text = address.trim();
  const parts = /^(\[[^\]]*\]|[^:]*)(?::([^:]*))?$/.exec(text);
  return parts ? { host: parts[1], port: parts[2] ?? '' } : { host: `[${text}]`, port: '' };
}

const placeOf = (address: string) => {
  const { host, port } = splitAddress(address.toLowerCase());
  return `${host}:${port || DEFAULT_PORT}`;
};
export const isSameAddress = (one: string, other: string) => placeOf(one) === placeOf(other);

/** Names a server across connections, for what is stored about it. Empty without a server. */
export function serverKeyOf(server?: { uniqueId?: string | null; address: string } | null): string {
  if (server?.uniqueId?.trim()) return `uid:${server.uniqueId.trim()}`;
  return server?.address.trim() ? `addr:${server.address.trim().toLowerCase()}` : '';
}
