import { type ReactNode, useState } from 'react';
import { closeWindow } from '../../bridge';
import { t } from '../../i18n';
import * as ui from '../../ui';
import type { useAction } from '../../window/use-action';
import type { useConnectionLoader } from '../../window/use-loader';

interface Props<Row, Id extends string | number> extends Omit<ui.TableProps<Row, Id>, 'columns'> {
  /** Where the rows come from. */
  of: ReturnType<typeof useConnectionLoader<unknown>>;
  /** With what is searched for, so that it can be marked. */
  columns: ui.TableProps<Row, Id>['columns'] | ((search: string) => ui.TableProps<Row, Id>['columns']);
  searchLabel: string;
  /** Whether the filters in the toolbar leave it. */
  passes?(row: Row): boolean;
  /** What the search looks at. */
  textsOf(row: Row): (string | undefined)[];
  /** What the window's buttons do; its failures stand above the table. */
  action: ReturnType<typeof useAction>;
  /** Behind the search field. */
  toolbar?: ReactNode;
  /** Behind the button that loads the list anew. */
  buttons?: ReactNode;
  detail?: ReactNode;
  /** At the start of the footer, in place of how many there are. */
  summary?(shown: readonly Row[]): ReactNode;
  /** Beside it. */
  options?: ReactNode;
  failed?: string;
  empty: ReactNode;
  emptyHint?: ReactNode;
  noMatch?: string;
  /** Below the table. */
  children?: ReactNode;
}

/** A window with a list that the server keeps: searched, loaded anew, and with its failures in sight. */
export function ServerTable<Row, Id extends string | number>(parts: Props<Row, Id>) {
  const { of, rows, columns, passes = () => true, textsOf, action } = parts;
  const [search, setSearch] = useState('');
  const shown = rows.filter((row) => passes(row) && ui.matchesSearch(search, ...textsOf(row)));
  const counted = () => t('adminTools.count', { shown: shown.length, total: rows.length });
  const error = action.error || (rows.length > 0 && of.error);
  return (
    <ui.TableWindow
      toolbar={
        <>
          <ui.SearchField label={parts.searchLabel} value={search} onChange={setSearch} />
          {parts.toolbar}
          <ui.IconButton
            icon="refresh"
            label={t('common.refresh')}
            disabled={of.loading || action.busy}
            onClick={of.reload}
          />
          {parts.buttons}
        </>
      }
      notice={
        <ui.Notice kind="error" onDismiss={action.error ? () => action.setError('') : undefined}>
          {error}
        </ui.Notice>
      }
      detail={parts.detail}
      footer={
        <>
          <span className="yorn-hint">{of.data !== undefined && (parts.summary ?? counted)(shown)}</span>
          {parts.options}
          <ui.Spacer />
          <ui.Button disabled={action.busy} onClick={closeWindow}>
            {t('common.close')}
          </ui.Button>
        </>
      }
    >
      <ui.ListState {...parts} count={rows.length} shown={shown.length}>
        <ui.Table {...parts} rows={shown} columns={typeof columns === 'function' ? columns(search.trim()) : columns} />
        {parts.children}
      </ui.ListState>
    </ui.TableWindow>
  );
}
