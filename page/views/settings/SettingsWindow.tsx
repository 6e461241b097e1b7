import './settings.css';
import { useEffect, useRef, useState } from 'react';
import { orvaneFollow } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { writeSetting } from '../../lib/settings';
import { takeForumIdentity } from '../../store/forum';
import { Badge, matchesSearch, Notice, SearchField } from '../../ui';
import { applyPersistedAudioSettings } from '../../voice-control/start-audio';
import { useWindow } from '../../window/use-window';
import type { Page } from './page';
import { ACTIVE_PAGE_KEY, NAVIGATION, pageFor, PAGES } from './pages';
import { PageHeader, PageIcon } from './rows';
import { type Hit, searchPage, SearchResults, titleOf, useJumpTo } from './search';

/** Fetches what the pages stand on, and answers the text of a failure. */
function useStartUp(): string {
  const [error, setError] = useState('');
  useEffect(() => {
    void applyPersistedAudioSettings();
    return orvaneFollow('forum:on-identity-changed', ['forum:get-identity'], takeForumIdentity, (failure) => {
      if (/^(error)?$/i.test(errorText(failure))) console.warn('[settings] init failed', failure);
      else setError(errorText(failure));
    });
  }, []);

  // For themes.
  useEffect(() => {
    const marked = [document.documentElement, document.body];
    marked.forEach((element) => element.classList.add('settings-window-page'));
    return () => marked.forEach((element) => element.classList.remove('settings-window-page'));
  }, []);
  return error;
}

export default function SettingsWindow() {
  const { t } = useI18n();
  useWindow(t('settings.windowTitle'));
  const error = useStartUp();
  const [page, setPage] = useState(() => pageFor(location.hash));
  const [typed, setTyped] = useState('');
  const [target, setTarget] = useState<Hit | null>(null);
  const content = useRef<HTMLDivElement>(null);
  useJumpTo(target, content);

  function show(next: Page, hit: Hit | null = null) {
    writeSetting(ACTIVE_PAGE_KEY, next.id);
    // Else the menu couldn't lead back to the page that the window was opened with: the hash would not change.
    history.replaceState(null, '', `#settings?page=${next.id}`);
    setPage(next);
    setTyped('');
    setTarget(hit);
  }

  function search(text: string) {
    setTyped(text);
    setTarget(null);
  }

  useEffect(() => {
    const follow = () => show(pageFor(location.hash));
    window.addEventListener('hashchange', follow);
    return () => window.removeEventListener('hashchange', follow);
  }, []);

  const query = typed.trim();
  const hits = query ? PAGES.flatMap((each) => searchPage(each, query, t)) : [];
  return (
    <div className="settings-window">
      <nav className="settings-nav yorn-stack" aria-label={t('settings.windowTitle')}>
        <SearchField label={t('settings.search.placeholder')} value={typed} onChange={search} />
        <Navigation current={query ? null : page} query={query} hits={hits} onChoose={show} />
      </nav>
      <div className="settings-content" key={query ? '' : page.id} ref={content}>
        <div className="settings-page yorn-stack">
          {query ? (
            <SearchResults query={query} hits={hits} onChoose={(hit) => show(hit.page, hit)} />
          ) : (
            <>
              <PageHeader icon={page.icon} title={titleOf(page, t)}>
                {t(`settings.page.${page.id}.description`)}
              </PageHeader>
              <page.View />
            </>
          )}
          <Notice kind="error">{error}</Notice>
        </div>
      </div>
    </div>
  );
}

interface NavigationProps {
  current: Page | null;
  query: string;
  hits: Hit[];
  onChoose(page: Page): void;
}

function Navigation({ current, query, hits, onChoose }: NavigationProps) {
  const { t } = useI18n();
  const labelOf = (page: Page) => t(`settings.nav.${page.id}`);
  const hitsOn = (page: Page) => hits.filter((hit) => hit.page === page).length;
  const isFound = (page: Page) =>
    hitsOn(page) > 0 ||
    matchesSearch(query, labelOf(page), titleOf(page, t), t(`settings.page.${page.id}.description`));
  const groups = Object.entries(NAVIGATION)
    .map(([title, pages]) => ({ title: t(title), pages: pages.filter(isFound) }))
    .filter(({ pages }) => pages.length > 0);

  if (groups.length === 0) return <p className="yorn-hint">{t('settings.navEmpty')}</p>;
  return groups.map(({ title, pages }) => (
    <div key={title} role="group" aria-label={title}>
      <div className="settings-caption">{title}</div>
      {pages.map((page) => (
        <button
          key={page.id}
          type="button"
          className="settings-nav-item"
          aria-current={page === current ? 'page' : undefined}
          onClick={() => onChoose(page)}
        >
          <PageIcon path={page.icon} size={18} />
          <span className="yorn-ellipsis yorn-spacer">{labelOf(page)}</span>
          {hitsOn(page) > 0 && <Badge kind="accent">{hitsOn(page)}</Badge>}
        </button>
      ))}
    </div>
  ));
}
