export type Season = 'winter' | 'newyear' | 'halloween';

const OVERRIDES = new Map<string | null, Season[]>([
  ['none', []],
  ['winter', ['winter']],
  ['newyear', ['winter', 'newyear']],
  ['halloween', ['halloween']],
]);

export function seasonsOn(date: Date, override: string | null = null): Season[] {
  const day = (date.getMonth() + 1) * 100 + date.getDate();
  const byDate: [Season, boolean][] = [
    ['winter', day >= 1201 || day < 301],
    ['newyear', day === 1231 || day === 101],
    ['halloween', day >= 1024 && day <= 1101],
  ];
  return OVERRIDES.get(override) ?? byDate.filter(([, now]) => now).map(([season]) => season);
}
