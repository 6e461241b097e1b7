import './bookmarks.css';
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { closeWindow } from '../../bridge';
import type { Bookmark } from '../../contract';
import { useI18n } from '../../i18n';
import { mainStore, useMainStore, useStartedStore } from '../../store';
import {
  Badge,
  Button,
  EmptyState,
  List,
  MasterDetail,
  matchesSearch,
  onFirstClick,
  SearchField,
  Spacer,
  Spinner,
  TwoLines,
} from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useDialogParams } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { useEscapeClosesWindow } from '../../window/use-window';
import { BookmarkEditor } from './BookmarkEditor';
import { canBeSaved, type Draft, draftOf, newDraft, recordOf } from './draft';
import { exportBookmarks, importBookmarks, takeOverBookmarks } from './transfer';

/** What the editor shows: a stored bookmark or, with the id null, a new one; and what was typed since. */
interface Editing {
  id: string | null;
  typed?: Partial<Draft>;
}

export default function BookmarkWindow() {
  const { t } = useI18n();
  if (!useStartedStore()) return <EmptyState icon={<Spinner />}>{t('common.loading')}</EmptyState>;
  return <BookmarkManager />;
}

function BookmarkManager() {
  const { t } = useI18n();
  const bookmarks = useMainStore((store) => store.bookmarks);
  const opened = useDialogParams('favorites');
  const forum = useMainStore((store) => store.forumIdentity);
  const isConnecting = useMainStore((store) => store.connectionState === 'connecting');
  const [search, setSearch] = useState('');
  const [editing, setEditing] = useState<Editing>({ id: opened.focus ?? '' });
  const labelField = useRef<HTMLInputElement>(null);
  const { run } = useAction();
  useEscapeClosesWindow();

  useEffect(() => {
    if (mainStore().bookmarks.some(({ id }) => id === opened.focus)) setEditing({ id: opened.focus! });
  }, [opened]);

  const selected = editing.id === null ? undefined : (bookmarks.find(({ id }) => id === editing.id) ?? bookmarks.at(0));
  const shownId = selected?.id ?? null;
  const typed = editing.id === shownId ? editing.typed : undefined;
  const draft = { ...(selected ? draftOf(selected, forum) : newDraft(t('bookmarks.newFavorite'), forum)), ...typed };

  /** The action may answer what to report. */
  const act = (action: () => Promise<string | void>) => () =>
    run(async () => {
      const { pushLocalEvent, pushError } = mainStore();
      const report = await action().catch(pushError);
      if (report) pushLocalEvent(report);
    });

  async function store(): Promise<Bookmark> {
    await mainStore().saveBookmark(recordOf(draft, selected, forum));
    // A new one is added at the end, maybe under another label.
    const stored = mainStore().bookmarks;
    const bookmark = stored.find(({ id }) => id === shownId) ?? stored.at(-1)!;
    setEditing({ id: bookmark.id });
    return bookmark;
  }

  const save = act(async () => {
    if (!canBeSaved(draft)) return;
    const { label } = await store();
    return selected ? t('bookmarks.saved', { label }) : t('bookmarks.created', { label });
  });

  const connect = (bookmark: Bookmark, newTab = false) =>
    act(async () => {
      // The window closes, and what was typed in it is meant for this connection.
      const meant = typed && bookmark.id === shownId && canBeSaved(draft) ? await store() : bookmark;
      if (await mainStore().connectBookmark(meant, { newTab })) await closeWindow();
    })();

  function startNew() {
    flushSync(() => setEditing({ id: null }));
    setSearch('');
    labelField.current?.focus();
    labelField.current?.select();
  }

  return (
    <MasterDetail
      heading={t('bookmarks.yourServers')}
      count={bookmarks.length}
      onSubmit={save}
      side={
        <>
          <SearchField label={t('bookmarks.search')} value={search} onChange={setSearch} />
          <List
            label={t('bookmarks.yourServers')}
            items={bookmarks.filter(({ label, address, nickname }) => matchesSearch(search, label, address, nickname))}
            idOf={({ id }) => id}
            selectedId={shownId}
            onSelect={({ id }) => id !== shownId && setEditing({ id })}
            onOpen={(bookmark) => connect(bookmark)}
            empty={bookmarks.length > 0 ? t('bookmarks.noMatches') : t('bookmarks.empty')}
          >
            {({ label, address, connectOnStartup }) => (
              <>
                <SpriteIcon id="client-bookmark" />
                <TwoLines name={label}>{address}</TwoLines>
                {connectOnStartup && <Badge kind="success">{t('bookmarks.autoConnect')}</Badge>}
              </>
            )}
          </List>
          {!selected && (
            <div className="yorn-list-row selected">
              <SpriteIcon id="client-bookmark_add" />
              <TwoLines name={draft.label.trim() || t('bookmarks.newFavorite')}>{t('bookmarks.notSaved')}</TwoLines>
            </div>
          )}
          <div className="yorn-master-buttons">
            <Button onClick={startNew}>{t('common.new')}</Button>
            <Button onClick={act(importBookmarks)}>{t('common.import')}</Button>
            <Button onClick={act(exportBookmarks)}>{t('common.export')}</Button>
            <Button onClick={act(takeOverBookmarks)}>{t('bookmarks.legacyImport')}</Button>
          </div>
        </>
      }
      footer={
        <>
          {selected ? (
            <>
              <Button disabled={isConnecting} onClick={() => connect(selected)}>
                <SpriteIcon id="client-connect" /> {t('bookmarks.connect')}
              </Button>
              <Button title={t('bookmarks.newTabTitle')} onClick={() => connect(selected, true)}>
                {t('bookmarks.newTab')}
              </Button>
            </>
          ) : (
            <span className="yorn-hint">{t('bookmarks.draftHint')}</span>
          )}
          <Spacer />
          <Button disabled={!selected} onClick={onFirstClick(act(() => mainStore().deleteBookmark(shownId!)))}>
            {t('common.delete')}
          </Button>
          <Button onClick={closeWindow}>{t('common.close')}</Button>
          <Button type="submit" variant="primary" disabled={!canBeSaved(draft)}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <BookmarkEditor
        draft={draft}
        labelField={labelField}
        onChange={(patch) => setEditing({ id: shownId, typed: { ...typed, ...patch } })}
      />
    </MasterDetail>
  );
}
