import './bookmarks.css';
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { closeWindow, leaveWindow } from '../../bridge';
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
import { draftIn, draftPlace, useForm } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { useEscapeClosesWindow } from '../../window/use-window';
import { BookmarkEditor } from './BookmarkEditor';
import { canBeSaved, type Draft, draftOf, newDraft, recordOf } from './draft';
import { exportBookmarks, importBookmarks, takeOverBookmarks } from './transfer';

/** What was typed and not saved, by the bookmark's id; "" is the new one. */
type Typed = Record<string, Partial<Draft> | undefined>;

const NEW = '';
const PLACE = draftPlace(null, 'bookmarks');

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
  const [editedId, edit] = useState(opened.focus);
  const [allTyped, setTyped] = useForm<Typed>(PLACE, {});
  const drop = (id: string) => setTyped(({ [id]: _, ...rest }) => rest);
  const labelField = useRef<HTMLInputElement>(null);
  const { run } = useAction();
  const hasConnected = useRef(false);
  useEscapeClosesWindow();

  useEffect(() => {
    if (opened.focus) edit(opened.focus);
  }, [opened]);

  const selected = editedId === NEW ? undefined : (bookmarks.find(({ id }) => id === editedId) ?? bookmarks.at(0));
  const shownId = selected?.id ?? NEW;
  const typed = allTyped[shownId];
  const newTyped = allTyped[NEW];
  const blank = newDraft(t('bookmarks.newFavorite'), forum);
  const draft = { ...(selected ? draftOf(selected, forum) : blank), ...typed };

  /** The action may answer what to report. */
  const act = (action: () => Promise<string | void>) => () =>
    run(async () => {
      const { pushLocalEvent, pushError } = mainStore();
      const report = await action().catch(pushError);
      if (report) pushLocalEvent(report);
    });

  /** As it is when its turn comes. */
  const storedNow = () => mainStore().bookmarks.find(({ id }) => id === shownId);

  async function store(): Promise<Bookmark> {
    const { connectOnStartup = false } = storedNow() ?? draft;
    await mainStore().saveBookmark(recordOf({ ...draft, connectOnStartup }, selected, forum));
    // A new one is added at the end, maybe under another label.
    const stored = mainStore().bookmarks;
    const bookmark = stored.find(({ id }) => id === shownId) ?? stored.at(-1)!;
    drop(shownId);
    edit(bookmark.id);
    return bookmark;
  }

  const save = act(async () => {
    // A second Enter must not make the new one twice.
    const isMade = !selected && !(draftIn(PLACE) as Typed | undefined)?.[NEW];
    if (isMade || !canBeSaved(draft)) return;
    const { label } = await store();
    return selected ? t('bookmarks.saved', { label }) : t('bookmarks.created', { label });
  });

  const connect = (bookmark: Bookmark, newTab = false) =>
    act(async () => {
      // What stands in the form is meant.
      const isShown = typed && bookmark.id === shownId;
      if (hasConnected.current || (isShown && !canBeSaved(draft))) return;
      hasConnected.current = await mainStore().connectBookmark(isShown ? await store() : bookmark, { newTab });
      if (hasConnected.current) await leaveWindow();
    })();

  function change(patch: Partial<Draft>) {
    // Switches apply at once everywhere; what else was typed still waits to be saved.
    if (selected && patch.connectOnStartup !== undefined) {
      return void act(async () => {
        const stored = storedNow();
        if (stored) await mainStore().saveBookmark({ ...recordOf(draftOf(stored, forum), stored, forum), ...patch });
      })();
    }
    setTyped((old) => ({ ...old, [shownId]: { ...old[shownId], ...patch } }));
  }

  function startNew() {
    flushSync(() => edit(NEW));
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
            items={[
              ...bookmarks.filter(({ label, address, nickname }) => matchesSearch(search, label, address, nickname)),
              ...(newTyped || !selected ? [{ ...blank, ...newTyped, id: NEW }] : []),
            ]}
            idOf={({ id }) => id}
            selectedId={shownId}
            onSelect={({ id }) => edit(id)}
            onOpen={(bookmark) => bookmark.id && connect(bookmark as Bookmark)}
            empty={bookmarks.length > 0 ? t('bookmarks.noMatches') : t('bookmarks.empty')}
          >
            {({ id, label, address, connectOnStartup }) =>
              id === NEW ? (
                <>
                  <SpriteIcon id="client-bookmark_add" />
                  <TwoLines name={label.trim() || t('bookmarks.newFavorite')}>{t('bookmarks.notSaved')}</TwoLines>
                </>
              ) : (
                <>
                  <SpriteIcon id="client-bookmark" />
                  <TwoLines name={label}>{allTyped[id] ? t('common.unsavedChanges') : address}</TwoLines>
                  {connectOnStartup && <Badge kind="success">{t('bookmarks.autoConnect')}</Badge>}
                </>
              )
            }
          </List>
          <div className="yorn-master-buttons">
            <Button onClick={startNew}>{t('common.new')}</Button>
            <Button onClick={onFirstClick(act(importBookmarks))}>{t('common.import')}</Button>
            <Button onClick={onFirstClick(act(exportBookmarks))}>{t('common.export')}</Button>
            <Button onClick={onFirstClick(act(takeOverBookmarks))}>{t('bookmarks.legacyImport')}</Button>
          </div>
        </>
      }
      footer={
        <>
          {selected ? (
            <>
              <Button disabled={isConnecting || !canBeSaved(draft)} onClick={() => connect(selected)}>
                <SpriteIcon id="client-connect" /> {t('bookmarks.connect')}
              </Button>
              <Button
                title={t('bookmarks.newTabTitle')}
                disabled={!canBeSaved(draft)}
                onClick={() => connect(selected, true)}
              >
                {t('bookmarks.newTab')}
              </Button>
            </>
          ) : (
            <span className="yorn-hint">{t('bookmarks.draftHint')}</span>
          )}
          <Spacer />
          {typed && <Button onClick={() => drop(shownId)}>{t('common.discard')}</Button>}
          <Button disabled={!selected} onClick={onFirstClick(act(() => mainStore().deleteBookmark(shownId)))}>
            {t('common.delete')}
          </Button>
          <Button onClick={closeWindow}>{t('common.close')}</Button>
          <Button type="submit" variant="primary" disabled={!canBeSaved(draft)}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <BookmarkEditor draft={draft} labelField={labelField} onChange={change} />
    </MasterDetail>
  );
}
