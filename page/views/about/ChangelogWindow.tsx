import './about.css';
import { useState } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { t, useI18n } from '../../i18n';
import { Badge, Button, Card, EmptyState, Segmented, Spinner, WindowLayout } from '../../ui';
import { useLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { type Kind, KINDS, parseChangelog, type Release, shownDate } from './changelog';

const FILTERS = ['all', 'added', 'changed', 'fixed'] as const;
type Filter = (typeof FILTERS)[number];

function ReleaseCard({ release, filter, installed }: { release: Release; filter: Filter; installed: boolean }) {
  const kinds: readonly Kind[] = filter === 'all' ? KINDS : [filter];
  const shown = kinds
    .map((kind) => ({ kind, texts: release.entries.filter((entry) => entry.kind === kind).map(({ text }) => text) }))
    .filter(({ texts }) => texts.length > 0);
  return (
    <Card
      className="changelog-release"
      title={
        <>
          {t('infoWindows.changelog.version', { version: release.version })}
          {release.date && <span className="yorn-hint">{shownDate(release.date)}</span>}
          {installed && <Badge kind="success">{t('infoWindows.changelog.installed')}</Badge>}
        </>
      }
    >
      {shown.length === 0 && (
        <span className="yorn-hint">
          {filter === 'all' ? t('infoWindows.changelog.noEntries') : t('infoWindows.changelog.noneOfKind')}
        </span>
      )}
      {shown.map(({ kind, texts }) => (
        <section key={kind}>
          <h3>{t(`infoWindows.changelog.kind.${kind}`)}</h3>
          <ul>
            {texts.map((text, index) => (
              <li key={index}>{text}</li>
            ))}
          </ul>
        </section>
      ))}
    </Card>
  );
}

export default function ChangelogWindow() {
  const { t, locale } = useI18n();
  useWindow(t('infoWindows.changelog.title'));
  const [filter, setFilter] = useState<Filter>('all');
  const language = locale === 'de' ? 'de' : 'en';
  const { data, error } = useLoader(
    async () => parseChangelog(await orvaneInvoke('app:get-changelog', language)),
    [language],
  );
  const { data: about } = useLoader(() => orvaneInvoke('app:get-about-info'));

  const state = error ? (
    <EmptyState>{t('infoWindows.changelog.failed')}</EmptyState>
  ) : !data ? (
    <EmptyState icon={<Spinner />}>{t('infoWindows.changelog.loading')}</EmptyState>
  ) : data.length === 0 ? (
    <EmptyState>{t('infoWindows.changelog.empty')}</EmptyState>
  ) : null;
  return (
    <WindowLayout
      header={
        <div className="about-head yorn-row is-wrapping">
          <h2>{t('infoWindows.changelog.heading')}</h2>
          <span className="yorn-hint">{t('infoWindows.changelog.lead')}</span>
          <Segmented
            label={t('infoWindows.changelog.filter')}
            value={filter}
            onChange={setFilter}
            options={FILTERS.map((value) => ({ value, label: t(`infoWindows.changelog.filter.${value}`) }))}
          />
        </div>
      }
      footer={<Button onClick={closeWindow}>{t('common.close')}</Button>}
    >
      {state ??
        data!.map((release) => (
          <ReleaseCard
            key={release.version}
            release={release}
            filter={filter}
            installed={release.version === about?.version}
          />
        ))}
    </WindowLayout>
  );
}
