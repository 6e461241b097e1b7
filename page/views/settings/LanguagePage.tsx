import { useI18n } from '../../i18n';
import { LANGUAGES } from '../../i18n/languages';
import { Badge, joined } from '../../ui';
import { entriesOf, type Page } from './page';
import { FieldRow, Group } from './rows';

const ownNameOf = (code: string) => new Intl.DisplayNames([code], { type: 'language' }).of(code) ?? code;

function LanguagePage() {
  const { t, locale, setLocale } = useI18n();
  // Whoever has landed in a language that they can't read looks for their own in its own letters.
  function nameOf({ code, flag }: (typeof LANGUAGES)[number]): string {
    const [here, own] = [t(`settings.language.name.${code}`), ownNameOf(code)];
    return `${flag} ${joined(here, own.toLowerCase() !== here.toLowerCase() && own)}`;
  }
  const current = LANGUAGES.find(({ code }) => code === locale) ?? LANGUAGES[0];
  return (
    <>
      <Group title={t('settings.language.currentTitle')} description={t('settings.language.description')}>
        <FieldRow label={t('settings.language.active')}>{nameOf(current)}</FieldRow>
      </Group>
      <Group title={t('settings.language.packages')} description={t('settings.language.packagesDescription')}>
        <div className="settings-languages">
          {LANGUAGES.map((language) => (
            <button
              key={language.code}
              type="button"
              className="settings-row"
              aria-pressed={language === current}
              onClick={() => setLocale(language.code)}
            >
              <span className="yorn-spacer">{nameOf(language)}</span>
              {language === current && <Badge kind="accent">{t('settings.language.active')}</Badge>}
            </button>
          ))}
        </div>
      </Group>
    </>
  );
}

export const languagePage: Page = {
  id: 'language',
  icon: 'M10 3a7 7 0 1 0 0 14 7 7 0 0 0 0-14zM3.2 10h13.6M10 3c2.6 2.2 2.6 11.8 0 14M10 3c-2.6 2.2-2.6 11.8 0 14',
  entries: [...entriesOf('language', 'currentTitle', 'active'), { label: 'settings.language.packages' }],
  View: LanguagePage,
};
