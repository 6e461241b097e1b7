import { type RefObject, useEffect } from 'react';
import { type Translate, useI18n } from '../../i18n';
import { Card, EmptyState, Marked, matchesSearch } from '../../ui';
import { type Page, plainLabel } from './page';
import { PageHeader, PageIcon } from './rows';

export interface Hit {
  page: Page;
  label: string;
  hint: string;
  group: string;
}

const ICON = 'M9 15A6 6 0 1 0 9 3a6 6 0 0 0 0 12zM13.5 13.5L17 17';
const LABELS = '.yorn-choice-label, .yorn-field-label, .yorn-card-title, .settings-row-label, .yorn-btn';
const ROWS = '.settings-row, .yorn-choice, .yorn-field, .yorn-btn, .settings-group';
const JUMP_AFTER_MS = 120;
const MARKED_MS = 2200;

export const titleOf = (page: Page, t: Translate) => t(`settings.page.${page.id}.title`);

export function searchPage(page: Page, query: string, t: Translate): Hit[] {
  return page.entries
    .map(({ label, hint, group }) => ({
      page,
      label: plainLabel(t(label)),
      hint: hint ? t(hint) : '',
      group: group ? plainLabel(t(group)) : '',
    }))
    .filter(({ label, hint, group }) => matchesSearch(query, titleOf(page, t), label, hint, group));
}

export function SearchResults({ query, hits, onChoose }: { query: string; hits: Hit[]; onChoose(hit: Hit): void }) {
  const { t } = useI18n();
  const pages = [...new Set(hits.map((hit) => hit.page))];
  return (
    <>
      <PageHeader icon={ICON} title={t('settings.search.title')}>
        <span role="status">{t('settings.search.summary', { count: hits.length, query })}</span>
      </PageHeader>
      {hits.length === 0 && <EmptyState>{t('settings.search.empty')}</EmptyState>}
      {pages.map((page) => (
        <Card
          key={page.id}
          className="settings-list"
          title={
            <>
              <PageIcon path={page.icon} size={18} /> {titleOf(page, t)}
            </>
          }
        >
          {hits
            .filter((hit) => hit.page === page)
            .map((hit, index) => (
              <button key={index} type="button" className="settings-row" onClick={() => onChoose(hit)}>
                <span className="settings-row-label">
                  <Marked text={hit.label} search={query} />
                  <span className="yorn-hint">
                    <Marked text={hit.hint || hit.group} search={query} />
                  </span>
                </span>
                {hit.hint && <span className="yorn-hint">{hit.group}</span>}
              </button>
            ))}
        </Card>
      ))}
    </>
  );
}

/** The row with that label; else one whose label goes on a little, as with a unit. */
export function rowLabelled(content: HTMLElement, label: string): HTMLElement | null | undefined {
  const wanted = label.toLowerCase();
  const labels = [...content.querySelectorAll(LABELS)];
  const textOf = (element: Element) => plainLabel(element.textContent ?? '').toLowerCase();
  const found =
    labels.find((element) => textOf(element) === wanted) ??
    labels.find((element) => textOf(element).startsWith(wanted) && textOf(element).length <= wanted.length + 12);
  return found?.closest<HTMLElement>(ROWS);
}

/** Shows where a hit is, and takes the keyboard there. A row that is folded away stands for itself by its group. */
export function useJumpTo(hit: Hit | null, content: RefObject<HTMLElement>): void {
  useEffect(() => {
    if (!hit) return;
    let row: HTMLElement | null | undefined;
    const unmark = () => row?.classList.remove('is-search-hit');
    let timer = setTimeout(() => {
      row = rowLabelled(content.current!, hit.label) ?? rowLabelled(content.current!, hit.group);
      if (!row) return;
      row.scrollIntoView?.({ block: 'center' });
      row.classList.add('is-search-hit');
      (row.querySelector<HTMLElement>(':is(input, select, button):enabled') ?? row).focus({ preventScroll: true });
      timer = setTimeout(unmark, MARKED_MS);
    }, JUMP_AFTER_MS);
    return () => {
      clearTimeout(timer);
      unmark();
    };
  }, [hit, content]);
}
