import { errorText } from '../../../bridge/errors';
import type { Theme } from '../../../contract';
import { t } from '../../../i18n';
import {
  createThemeFromTemplate,
  deleteTheme,
  importTheme,
  openThemeFolder,
  setActiveTheme,
} from '../../../services/appearance/themes';
import { UNTIL_ANSWERED } from '../../../lib/endings';
import { useThemes } from '../../../services/appearance/use-themes';
import { Button, EmptyState, joined, matchesSearch, Row, Select } from '../../../ui';
import { confirmRemoval } from '../../../ui/confirm';
import { prompt } from '../../../window/prompt';
import { Group } from '../rows';
import type { Shown } from './ExtensionsPage';
import { ExtensionRow, UninstallButton } from './Installed';

export const THEME_ICON =
  'M10 3a7 7 0 1 0 0 14c1.2 0 1.6-.9 1.2-1.8-.5-1.1.2-2.2 1.4-2.2H14a3 3 0 0 0 3-3c0-4-3.1-7-7-7zM6.5 9.5h.01M9 6.5h.01M12.5 6.8h.01';

export function Themes({ query, operation: { busy, run, setError } }: Shown) {
  const { themes, active } = useThemes((failure) => setError(errorText(failure) || t('extensions.themesLoadFailed')));
  const shown = themes.filter(({ name, id }) => matchesSearch(query, name, id));

  const choose = (id: string) =>
    id
      ? run('theme-activate', t('extensions.themeActivateFailed'), () => setActiveTheme(id))
      : run('theme-deactivate', t('extensions.themeDeactivateFailed'), () => setActiveTheme(id));

  async function create() {
    const name = await prompt({
      title: t('extensions.themeCreateTitle'),
      label: t('extensions.themeCreatePrompt'),
      initialValue: t('extensions.themeCreateDefault'),
      allowEmpty: true,
      signal: UNTIL_ANSWERED,
    });
    if (name === null) return;
    await run('theme-create', t('extensions.themeCreateFailed'), () => createThemeFromTemplate(name.trim()));
  }

  async function remove({ id, name }: Theme) {
    if (!(await confirmRemoval(t('extensions.confirmUninstallTheme', { name }), UNTIL_ANSWERED))) return;
    await run(id, t('extensions.uninstallFailed'), () => deleteTheme(id));
  }

  return (
    <Group title={t('extensions.themes')}>
      <Select
        label={t('extensions.activeTheme')}
        hint={t('extensions.themesHint')}
        value={active}
        disabled={busy}
        options={[
          { value: '', label: t('extensions.themeDefault') },
          ...themes.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={choose}
      />
      <Row className="is-wrapping">
        {active && (
          <Button disabled={busy} onClick={() => choose('')}>
            {t('common.deactivate')}
          </Button>
        )}
        <Button disabled={busy} onClick={create}>
          {t('extensions.themeCreateFromTemplate')}
        </Button>
        <Button disabled={busy} onClick={() => run('theme-import', t('extensions.themeImportFailed'), importTheme)}>
          {t('extensions.importAction')}
        </Button>
      </Row>
      {query.trim() && shown.length === 0 && <EmptyState>{t('extensions.emptyInstalled')}</EmptyState>}
      <ul className="extensions">
        {shown.map((theme) => (
          <ExtensionRow
            key={theme.id}
            icon={THEME_ICON}
            name={theme.name}
            details={joined(t('extensions.themeLabel'), theme.version && `v${theme.version}`, theme.colorScheme)}
            active={theme.id === active}
          >
            <Button
              variant="quiet"
              onClick={() => run('open', t('extensions.openFolderFailed'), () => openThemeFolder(theme.id))}
            >
              {t('extensions.openThemeFolder')}
            </Button>
            <UninstallButton busy={busy} onClick={() => void remove(theme)} />
            <Button disabled={busy} onClick={() => choose(theme.id === active ? '' : theme.id)}>
              {t(theme.id === active ? 'common.deactivate' : 'extensions.activate')}
            </Button>
          </ExtensionRow>
        ))}
      </ul>
    </Group>
  );
}
