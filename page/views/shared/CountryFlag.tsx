import './shared.css';
import { useI18n } from '../../i18n';
import { flagUrl } from '../../ui/flags';

const regionNames = new Map<string, Intl.DisplayNames>();

export function countryName(code: string, locale: string): string {
  try {
    if (!regionNames.has(locale)) regionNames.set(locale, new Intl.DisplayNames(locale, { type: 'region' }));
    return regionNames.get(locale)!.of(code.toUpperCase()) ?? code;
  } catch {
    // Servers also send codes such as "T1", for which the look-up throws.
    return code;
  }
}

export function CountryFlag({ code }: { code: string }) {
  const { intlLocale } = useI18n();
  const picture = flagUrl(code);
  if (!picture) return null;
  const name = countryName(code, intlLocale);
  return (
    <img className="tree-country" src={picture} alt={name} title={name} width={14} height={14} draggable={false} />
  );
}
