import { type ReactNode, useState } from 'react';
import { closeWindow } from '../../bridge';
import { useI18n } from '../../i18n';
import {
  Button,
  IconButton,
  LineIcon,
  ListState,
  matchesSearch,
  Notice,
  SearchField,
  Spacer,
  TableWindow,
} from '../../ui';
import type { useAction } from '../../window/use-action';
import type { useConnectionLoader } from '../../window/use-loader';

interface Props<Row> {
  /** Where the rows come from. */
  of: ReturnType<typeof useConnectionLoader<unknown>>;
  rows: readonly Row[];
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
  /** At the start of the footer. */
  summary(shown: readonly Row[]): ReactNode;
  /** Beside it. */
  options?: ReactNode;
  failed?: string;
  empty: ReactNode;
  emptyHint?: ReactNode;
  noMatch?: string;
  /** The table of the rows that are left by the search. */
  children(shown: readonly Row[], search: string): ReactNode;
}

/** A window with a list that the server keeps: searched, loaded anew, and with its failures in sight. */
export function ServerTable<Row>({ of, rows, passes = () => true, textsOf, action, children, ...parts }: Props<Row>) {
  const { t } = useI18n();
  const [search, setSearch] = useState('');
  const shown = rows.filter((row) => passes(row) && matchesSearch(search, ...textsOf(row)));
  const error = action.error || (rows.length > 0 && of.error);
  return (
    <TableWindow
      toolbar={
        <>
          <SearchField label={parts.searchLabel} value={search} onChange={setSearch} />
          {parts.toolbar}
          <IconButton label={t('common.refresh')} disabled={of.loading || action.busy} onClick={of.reload}>
            <LineIcon name="refresh" />
          </IconButton>
          {parts.buttons}
        </>
      }
      notice={
        error && (
          <Notice kind="error" onDismiss={action.error ? () => action.setError('') : undefined}>
            {error}
          </Notice>
        )
      }
      detail={parts.detail}
      footer={
        <>
          <span className="yorn-hint">{of.data !== undefined && parts.summary(shown)}</span>
          {parts.options}
          <Spacer />
          <Button disabled={action.busy} onClick={closeWindow}>
            {t('common.close')}
          </Button>
        </>
      }
    >
      <ListState
        of={of}
        count={rows.length}
        shown={shown.length}
        failed={parts.failed}
        empty={parts.empty}
        emptyHint={parts.emptyHint}
        noMatch={parts.noMatch}
      >
        {children(shown, search.trim())}
      </ListState>
    </TableWindow>
  );
}
