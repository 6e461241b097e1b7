import './icon-viewer.css';
import { useEffect, useId, useRef, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { LAST_BUILT_IN } from '../../services/icons/server-icons';
import { Button, classes, EmptyState, indexAfterKey, Notice, Spacer, WindowLayout } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { useRowFocus } from '../../ui/row-focus';
import { useConnectionEvent } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { ServerIcon } from '../shared/ServerIcon';

const BUILT_IN = [100, 200, 300, 500, 600];
const IMAGES = ['png', 'jpg', 'jpeg', 'gif', 'webp'];

/** The server's icons. Opened by another window's button, it picks one for that. */
export default function IconViewer() {
  const { query } = useOpening();
  const picking = query.get('select') === '1';
  const source = query.get('source') ?? undefined;
  useWindow(picking ? t('iconViewer.selectTitle') : t('iconViewer.title'));

  // Servers may refuse to list their icons, and take new ones all the same.
  const [uploaded, setUploaded] = useState<readonly number[]>([]);
  const { data, error, loading, reload, connection } = useConnectionLoader((call) => call('icons:list'), [], {
    emptiesOnFailure: true,
  });
  const forget = (gone: number) => setUploaded((ids) => ids.filter((id) => id !== gone));
  useConnectionEvent('icons:on-changed', ({ iconId, action }) => {
    if (action === 'deleted') forget(iconId);
    void reload();
  });
  useEffect(() => setUploaded([]), [connection.visit]);
  const action = useAction('', { holdsWindow: true });
  const [selected, setSelected] = useState(Number(query.get('iconId')) >>> 0);
  const [picked, setPicked] = useState(false);
  const icons = [...new Set([...(data?.icons ?? []).map(({ id }) => id), ...uploaded])];
  const busy = loading || action.busy || picked;

  useEffect(() => {
    const isThere = (id: number) =>
      id <= LAST_BUILT_IN || uploaded.includes(id) || data!.icons.some((icon) => icon.id === id);
    if (data) setSelected((id) => (isThere(id) ? id : 0));
  }, [data, uploaded]);

  const upload = () =>
    action.run(async () => {
      const path = await connection.call('app:show-open-dialog', {
        title: t('iconViewer.uploadTitle'),
        filters: [{ name: t('iconViewer.images'), extensions: IMAGES }],
      });
      if (typeof path !== 'string') return;
      const { iconId } = await connection.call('icons:upload', { path });
      setUploaded((ids) => [...ids, iconId]);
      await reload();
      setSelected(iconId);
    });

  async function remove() {
    // Channels and groups that show it would have none.
    const name = t('iconViewer.icon', { id: selected });
    if (!(await confirmRemoval(t('common.deleteConfirm', { name }), connection.left))) return;
    await action.run(async () => {
      await connection.call('icons:delete', { iconId: selected });
      forget(selected);
      setSelected(0);
      await reload();
    });
  }

  const pick = (iconId: number) =>
    busy ||
    action.run(async () => {
      await orvaneInvoke('icons:pick', { iconId, source });
      setPicked(true);
    });

  const grid = (label: string, ids: number[], titleKey: string, selectable: boolean) => (
    <IconGrid
      {...{ label, ids, selected, selectable }}
      serverUniqueId={data?.serverUniqueId}
      titleOf={(id) => t(titleKey, { id })}
      onSelect={setSelected}
      onPick={picking ? pick : undefined}
    />
  );

  return (
    <WindowLayout
      className="icon-viewer"
      footer={
        <>
          <Button disabled={busy || !connection.connected} onClick={upload}>
            {t('iconViewer.upload')}
          </Button>
          <Button disabled={busy || !connection.connected} onClick={reload}>
            {t('iconViewer.reload')}
          </Button>
          <Spacer />
          {picking ? (
            <Button variant="primary" disabled={busy || selected === 0} onClick={() => pick(selected)}>
              {t('iconViewer.select')}
            </Button>
          ) : (
            <Button variant="danger" disabled={busy || selected <= LAST_BUILT_IN} onClick={remove}>
              {t('iconViewer.delete')}
            </Button>
          )}
        </>
      }
    >
      <h2>{t('iconViewer.remote')}</h2>
      {icons.length > 0 ? (
        grid(t('iconViewer.remote'), icons, 'iconViewer.icon', true)
      ) : (
        <EmptyState>{loading ? t('common.loading') : t(error ? 'common.loadFailed' : 'iconViewer.empty')}</EmptyState>
      )}
      <h2>{t('iconViewer.local')}</h2>
      {grid(t('iconViewer.local'), BUILT_IN, 'iconViewer.localIcon', picking)}
      <Notice kind="error">{action.error || error}</Notice>
    </WindowLayout>
  );
}

interface GridProps {
  label: string;
  ids: number[];
  selected: number;
  selectable: boolean;
  serverUniqueId?: string;
  titleOf(id: number): string;
  onSelect(id: number): void;
  /** Double click or Enter. */
  onPick?(id: number): void;
}

function IconGrid({ label, ids, selected, selectable, serverUniqueId, titleOf, onSelect, onPick }: GridProps) {
  const id = useId();
  const grid = useRef<HTMLDivElement>(null);
  const at = ids.indexOf(selected);
  const focus = useRowFocus(grid, at >= 0 ? `${id}-${at}` : undefined);
  return (
    <div
      ref={grid}
      className="icon-grid"
      role="listbox"
      aria-label={label}
      aria-disabled={!selectable}
      onKeyDown={(event) => {
        const next = indexAfterKey(event, at, ids.length, 'horizontal');
        if (next !== undefined) onSelect(ids[next]);
        else if (event.key === 'Enter' && at >= 0) onPick?.(selected);
        else return;
        event.preventDefault();
      }}
      {...(selectable && focus)}
    >
      {ids.map((iconId, index) => (
        <div
          key={iconId}
          id={`${id}-${index}`}
          className={classes('icon-cell', index === at && 'selected')}
          role="option"
          tabIndex={selectable ? -1 : undefined}
          aria-selected={index === at}
          title={titleOf(iconId)}
          onClick={() => selectable && onSelect(iconId)}
          onDoubleClick={() => selectable && onPick?.(iconId)}
        >
          <ServerIcon iconId={iconId} serverUniqueId={serverUniqueId} title={titleOf(iconId)} size={32} />
        </div>
      ))}
    </div>
  );
}
