import './extensions.css';
import { useState } from 'react';
import { t } from '../../../i18n';
import { openThemeFolder, reloadTheme } from '../../../services/appearance/themes';
import { openSoundPackFolder } from '../../../store/sounds';
import { Button, Notice, Row, SearchField, Select, Tabs } from '../../../ui';
import type { Page } from '../page';
import { useOperation } from '../use-operation';
import { Online } from './Online';
import { Plugins } from './Plugins';
import { SoundPacks } from './SoundPacks';
import { Themes } from './Themes';

export type Category = 'all' | 'soundpack' | 'theme' | 'plugin';
const CATEGORIES: [Category, string][] = [
  ['all', 'extensions.all'],
  ['soundpack', 'extensions.soundPacks'],
  ['theme', 'extensions.themes'],
  ['plugin', 'extensions.plugins'],
];
type Tab = 'installed' | 'online';

/** What each kind of extension gets from the page. */
export interface Shown {
  /** What was typed into the search field. */
  query: string;
  operation: ReturnType<typeof useOperation>;
}

/** The button that failed may stand far below. */
const showAtOnce = (notice: Element | null) => notice?.scrollIntoView?.({ block: 'nearest' });

function ExtensionsPage() {
  const [tab, setTab] = useState<Tab>('installed');
  const [category, setCategory] = useState<Category>('all');
  const [query, setQuery] = useState('');
  const [refreshed, setRefreshed] = useState(0);
  const operation = useOperation();
  const shows = (kind: Category) => category === 'all' || category === kind;
  const openFolder = () => (category === 'theme' ? openThemeFolder() : openSoundPackFolder());
  const shown = { query, operation };

  function refresh() {
    setRefreshed(refreshed + 1);
    void operation.run('refresh', t('extensions.themesLoadFailed'), reloadTheme);
  }

  return (
    <>
      <Row className="extensions-bar">
        <Tabs<Tab>
          label={t('settings.page.extensions.title')}
          tabs={[
            { id: 'installed', label: t('extensions.myExtensions') },
            { id: 'online', label: t('extensions.browseOnline') },
          ]}
          value={tab}
          onChange={setTab}
        />
        <span className="yorn-spacer" />
        <Button
          title={t(category === 'theme' ? 'extensions.openThemeFolderTitle' : 'extensions.openFolderTitle')}
          onClick={() => operation.run('open', t('extensions.openFolderFailed'), openFolder)}
        >
          {t('extensions.folder')}
        </Button>
        <Button title={t('extensions.refreshTitle')} onClick={refresh}>
          {t('common.refresh')}
        </Button>
      </Row>
      <Row className="extensions-filter">
        <Select<Category>
          label={t('common.type')}
          value={category}
          options={CATEGORIES.map(([value, label]) => ({ value, label: t(label) }))}
          onChange={setCategory}
        />
        <SearchField label={t('common.search')} value={query} onChange={setQuery} />
      </Row>
      {operation.error && (
        <div ref={showAtOnce}>
          <Notice kind="error">{operation.error}</Notice>
        </div>
      )}
      {tab === 'online' ? (
        <Online key={`${category}-${refreshed}`} category={category} {...shown} />
      ) : (
        <div className="extensions-installed yorn-stack" key={refreshed}>
          {shows('soundpack') && <SoundPacks {...shown} />}
          {shows('theme') && <Themes {...shown} />}
          {shows('plugin') && <Plugins {...shown} />}
        </div>
      )}
    </>
  );
}

export const extensionsPage: Page = {
  id: 'extensions',
  icon: 'M8 3.5a1.8 1.8 0 0 1 3.6 0V5H15a1 1 0 0 1 1 1v3.2h-1.3a1.8 1.8 0 0 0 0 3.6H16V16a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1h3z',
  entries: [
    { label: 'extensions.activeSoundPack' },
    { label: 'extensions.activeTheme' },
    { label: 'extensions.plugins', hint: 'extensions.pluginsHint' },
  ],
  View: ExtensionsPage,
};
