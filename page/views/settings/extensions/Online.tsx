import { useEffect } from 'react';
import { create } from 'zustand';
import { orvaneInvoke, orvaneOn } from '../../../bridge';
import type { InstalledPlugin, PackCatalogItem } from '../../../contract';
import { t } from '../../../i18n';
import { clamp } from '../../../lib/numbers';
import { downloadTheme } from '../../../services/appearance/themes';
import { useThemes } from '../../../services/appearance/use-themes';
import { useSoundPacks } from '../../../services/sounds/use-sound-packs';
import { downloadSoundPack, listAvailableSoundPacks, playSound } from '../../../store/sounds';
import { Button, EmptyState, formatBytes, matchesSearch, Notice, ProgressBar, SIZE_RULES, Spinner } from '../../../ui';
import { joined } from '../../../ui/texts';
import { useLoader } from '../../../window/use-loader';
import { soundsPage } from '../SoundsPage';
import type { Category, Shown } from './ExtensionsPage';
import { ExtensionRow } from './Installed';
import { PLUGIN_ICON, usePlugins } from './Plugins';
import { THEME_ICON } from './Themes';

const LABELS: Record<string, string> = { theme: 'extensions.themeLabel', plugin: 'extensions.pluginLabel' };
const bare = (text?: string | null) => text?.trim().toLowerCase();

interface Installed {
  catalogId?: string | null;
  name: string;
}

/** By its id in the catalog, or else by its name. */
const isAmong = (item: PackCatalogItem, installed: Installed[]) =>
  installed.some(({ catalogId, name }) => catalogId === item.catalogId || bare(name) === bare(item.name));

/** The catalog knows a plugin's name only, which may be its id with blanks. */
const isInstalledPlugin = (item: PackCatalogItem, plugins: InstalledPlugin[]) =>
  plugins.some(({ id, name }) =>
    [bare(name), bare(id)].some((known) => known === bare(item.name) || known === bare(item.name)?.replace(/\s/g, '')),
  );

async function fetchItem(item: PackCatalogItem, unsupported: string): Promise<void> {
  const { catalogId, downloadUrl, name } = item;
  const request = { catalogId, downloadUrl, imageUrl: item.imageUrl, name };
  if (item.type === 'plugin') await orvaneInvoke('plugins:install-from-url', { catalogId, downloadUrl, name });
  else if (item.type === 'theme') await downloadTheme(request);
  else if (item.type && item.type !== 'soundpack') throw new Error(unsupported);
  else {
    await downloadSoundPack(request);
    await playSound('sound.test');
  }
}

/** How far the downloads are, from 0 to 1, by the items' ids. They go on while another page shows. */
const useDownloads = create<Record<string, number>>(() => ({}));

async function download(item: PackCatalogItem, unsupported: string): Promise<void> {
  useDownloads.setState({ [item.catalogId]: 0 });
  try {
    await fetchItem(item, unsupported);
  } finally {
    useDownloads.setState(({ [item.catalogId]: _, ...others }) => others, true);
  }
}

function useProgress(): Record<string, number> {
  useEffect(
    () =>
      orvaneOn('soundpack:on-download-progress', ({ catalogId, progress }) => {
        if (catalogId in useDownloads.getState()) useDownloads.setState({ [catalogId]: clamp(progress, 0, 1) });
      }),
    [],
  );
  return useDownloads();
}

/** What the catalog offers. Mounted anew for another category. */
export function Online({ category, query, operation: { busy, run } }: Shown & { category: Category }) {
  const catalog = useLoader(() => listAvailableSoundPacks(category === 'all' ? undefined : category));
  const failure = catalog.data === undefined && (catalog.error || t('extensions.catalogLoadFailed'));
  const progress = useProgress();
  const { packs } = useSoundPacks();
  const { themes } = useThemes(() => {});
  const plugins = usePlugins(() => {});

  if (catalog.loading) {
    return (
      <EmptyState icon={<Spinner size={24} />}>
        <span role="status">{t('extensions.catalogLoading')}</span>
      </EmptyState>
    );
  }
  const shown = (catalog.data ?? []).filter(
    ({ type, name }) => (category === 'all' || (type || 'soundpack') === category) && matchesSearch(query, name, type),
  );
  return (
    <>
      <Notice kind="error">{failure}</Notice>
      {shown.length === 0 && !failure && (
        <EmptyState>{t(category === 'theme' ? 'extensions.themeEmpty' : 'extensions.catalogEmpty')}</EmptyState>
      )}
      <ul className="extensions">
        {shown.map((item) => {
          const loading = item.catalogId in progress;
          const imported = packs.filter(({ source }) => source === 'imported');
          const installed =
            item.type === 'plugin'
              ? isInstalledPlugin(item, plugins)
              : isAmong(item, item.type === 'theme' ? themes : imported);
          const size = item.sizeBytes > 0 && formatBytes(item.sizeBytes, SIZE_RULES.download);
          const unsupported = t('extensions.typeNotSupported', { type: item.type });
          return (
            <ExtensionRow
              key={`${item.type}-${item.catalogId}`}
              icon={{ theme: THEME_ICON, plugin: PLUGIN_ICON }[item.type] ?? soundsPage.icon}
              imageUrl={item.imageUrl}
              name={item.name}
              details={joined(t(LABELS[item.type] ?? 'extensions.soundPackLabel'), size)}
            >
              {loading && <ProgressBar label={item.name} value={progress[item.catalogId]} />}
              <Button
                disabled={installed || loading || busy}
                onClick={() => run(item.catalogId, t('extensions.downloadFailed'), () => download(item, unsupported))}
              >
                {t(installed ? 'extensions.installedLabel' : loading ? 'common.loading' : 'extensions.download')}
              </Button>
            </ExtensionRow>
          );
        })}
      </ul>
    </>
  );
}
