interface InitialsRule {
  /** Leaves "[AFK]" out and splits at "_", "." and "-" too. */
  nickname?: boolean;
  /** How many characters a name of one word gives. */
  ofOneWord?: 1 | 2;
}

export function initials(name: string, { nickname = false, ofOneWord = 2 }: InitialsRule = {}): string {
  const plain = (nickname && name.replace(/\[[^[\]]*\]/g, '').trim()) || name;
  const words = plain
    .split(nickname ? /[\s_.-]+/ : /\s+/)
    .filter(Boolean)
    .map((word) => [...word]);
  if (words.length === 0) return '?';
  return (words.length === 1 ? words[0].slice(0, ofOneWord).join('') : words[0][0] + words[1][0]).toUpperCase();
}

interface SizeRule {
  units: readonly string[];
  /** For every unit but the first, which has none. */
  decimals(value: number): number;
  /** A size of 0 means that nobody knows it. */
  zeroIsUnknown?: boolean;
}

export const SIZE_RULES = {
  plain: { units: ['B', 'KB', 'MB'], decimals: () => 1 },
  traffic: { units: ['Bytes', 'KiB', 'MiB', 'GiB', 'TiB'], decimals: () => 2 },
  download: { units: ['B', 'KB', 'MB', 'GB'], decimals: (value) => (value < 10 ? 1 : 0), zeroIsUnknown: true },
  file: { units: ['B', 'KiB', 'MiB', 'GiB', 'TiB'], decimals: (value) => (value < 10 ? 2 : 1), zeroIsUnknown: true },
} satisfies Record<string, SizeRule>;

export function formatBytes(bytes: number, { units, decimals, zeroIsUnknown }: SizeRule = SIZE_RULES.plain): string {
  if (!Number.isFinite(bytes) || bytes < 0 || (bytes === 0 && zeroIsUnknown)) return '—';
  let unit = 0;
  let value = bytes;
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return `${value.toFixed(unit === 0 ? 0 : decimals(value))} ${units[unit]}`;
}
