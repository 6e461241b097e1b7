const FOLDER = '../../node_modules/flag-icons/flags/4x3';
const FLAGS = import.meta.glob<string>('../../node_modules/flag-icons/flags/4x3/??.svg', {
  query: '?no-inline',
  import: 'default',
  eager: true,
});

/** The picture for a two-letter country code. Servers also send codes that name no country. */
export function flagUrl(code: string): string | undefined {
  return FLAGS[`${FOLDER}/${code.toLowerCase()}.svg`];
}
