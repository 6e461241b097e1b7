import { type CSSProperties, memo, useCallback, useMemo, useRef, useState } from 'react';
import type { AssignedPermission, PermissionCatalog, PermissionInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { Badge, classes, CommitField, formatCount, IconButton } from '../../ui';
import { useVisibleRows } from '../../ui/visible-rows';
import { ignore } from '../../window/ignore';
import { type Change, isSwitch, type Line, linesOf, typedValue } from './values';

const ROW_HEIGHT = 40;
const NAME_MODES = ['none', 'front', 'back'] as const;

interface CellProps {
  permission: PermissionInfo;
  entry: AssignedPermission | undefined;
  disabled: boolean;
  /** While a value is under way no other is taken. The fields stay enabled, or the next one would lose the focus. */
  applying: boolean;
  /** The same of what may be granted. */
  granting: boolean;
  onChange(change: Change): void;
}

/** Sends a number when it is left. */
function PowerCell({ mode, ...props }: CellProps & { mode: Change['mode'] }) {
  const { permission, entry, disabled, applying, granting, onChange } = props;
  const { name } = permission;
  const { t } = useI18n();
  const held = mode === 'grant' ? entry?.granted : entry?.value;
  const shown = held === undefined ? '' : String(held);
  return (
    <CommitField
      inputMode="numeric"
      placeholder="—"
      aria-label={`${name}: ${t(mode === 'grant' ? 'permissions.column.granted' : 'permissions.column.value')}`}
      value={shown}
      disabled={disabled}
      readOnly={mode === 'grant' ? granting : applying}
      onCommit={(typed) => {
        const value = typedValue(typed);
        if (value !== undefined && String(value ?? '') !== shown) onChange({ name, mode, value });
        return false; // the change shows its value
      }}
    />
  );
}

function ValueCell(props: CellProps) {
  const { t } = useI18n();
  const { permission, entry, disabled, applying, onChange } = props;
  const { name } = permission;
  const label = `${name}: ${t('permissions.column.value')}`;
  const set = (value: number | null) => applying || onChange({ name, mode: 'value', value });
  if (name === 'i_group_show_name_in_tree')
    return (
      <select
        className="yorn-input"
        aria-label={label}
        disabled={disabled}
        value={entry ? entry.value : ''}
        onChange={({ target }) => set(target.value === '' ? null : Number(target.value))}
      >
        <option value="">—</option>
        {NAME_MODES.map((mode, value) => (
          <option key={mode} value={value}>
            {t(`permissions.groupShowName.${mode}`)}
          </option>
        ))}
      </select>
    );
  if (!isSwitch(name)) return <PowerCell {...props} mode="value" />;
  const isOn = entry !== undefined && entry.value !== 0;
  // Off is also what isn't set. A value beside a grant may be either.
  const isSetToOff = entry?.value === 0 && entry.granted === undefined;
  return (
    <span className="yorn-row">
      <label className={classes('yorn-choice yorn-switch', isOn && 'is-on')}>
        <input
          type="checkbox"
          role="switch"
          aria-label={label}
          disabled={disabled}
          checked={isOn}
          onChange={({ target }) => set(target.checked ? 1 : null)}
        />
      </label>
      {isSetToOff && (
        <IconButton label={`${name}: ${t('common.remove')}`} disabled={disabled} onClick={() => set(null)}>
          ×
        </IconButton>
      )}
    </span>
  );
}

/** A row that stays in sight isn't drawn again. */
const PermissionRow = memo(({ depth, ...props }: CellProps & { depth: number }) => {
  const { t } = useI18n();
  const { permission, entry, disabled, applying, onChange } = props;
  const { name, description } = permission;
  const flag = (which: 'skip' | 'negated', label: string) => (
    <label className={classes('yorn-choice', !entry && 'is-unset')}>
      <input
        type="checkbox"
        aria-label={`${name}: ${label}`}
        disabled={disabled || !entry}
        checked={entry?.[which] ?? false}
        onChange={({ target }) => applying || onChange({ name, mode: 'value', [which]: target.checked })}
      />
    </label>
  );
  return (
    <>
      <span
        className="permission-name"
        dir="auto"
        style={{ paddingInlineStart: 16 * depth }}
        title={description || name}
      >
        {name}
        {description && description !== name && (
          <>
            <br />
            <span className="yorn-hint">{description}</span>
          </>
        )}
      </span>
      <ValueCell {...props} />
      {flag('skip', t('permissions.column.skip'))}
      {flag('negated', t('permissions.column.negate'))}
      <PowerCell {...props} mode="grant" />
    </>
  );
});

interface Props {
  catalog: PermissionCatalog;
  /** By name. */
  assigned: ReadonlyMap<string, AssignedPermission>;
  /** The names of those that the filters let through. */
  shown: ReadonlySet<string>;
  /** Changes under way, as "value:b_…" or "grant:b_…". */
  applying: ReadonlySet<string>;
  disabled: boolean;
  /** The ids of the chapters that are. */
  folded: ReadonlySet<string>;
  onFold(ids: ReadonlySet<string>): void;
  onChange(change: Change): void;
}

/** The catalog with one line for each permission; only those in sight are drawn. */
export function PermissionTable({ catalog, assigned, shown, applying, disabled, folded, onFold, onChange }: Props) {
  const { t, rtl } = useI18n();
  const scroller = useRef<HTMLDivElement>(null);
  const latest = useRef(onChange);
  latest.current = onChange;
  const change = useCallback((wanted: Change) => latest.current(wanted), []);
  // The field that is being typed in stays, however far it is scrolled away.
  const [focused, setFocused] = useState(-1);
  const lines = useMemo(() => linesOf(catalog.groups, shown, assigned, folded), [catalog, shown, assigned, folded]);
  const visible = useVisibleRows(scroller, lines.length, ROW_HEIGHT);
  const drawn = focused < 0 || focused >= lines.length || visible.includes(focused) ? visible : [...visible, focused];

  function fold(id: string): void {
    const next = new Set(folded);
    if (!next.delete(id)) next.add(id);
    onFold(next);
  }

  function content(line: Line) {
    if (!line.chapter) {
      const { name } = line.permission;
      return (
        <PermissionRow
          permission={line.permission}
          depth={line.depth}
          entry={assigned.get(name)}
          disabled={disabled}
          applying={applying.has(`value:${name}`)}
          granting={applying.has(`grant:${name}`)}
          onChange={change}
        />
      );
    }
    const { chapter, depth, count } = line;
    const isFolded = folded.has(chapter.id);
    return (
      <button
        type="button"
        style={{ '--depth': depth } as CSSProperties}
        aria-expanded={!isFolded}
        onClick={() => fold(chapter.id)}
      >
        <span aria-hidden>{isFolded ? (rtl ? '◂' : '▸') : '▾'}</span>
        <strong className="yorn-ellipsis" dir="auto">
          {chapter.name}
        </strong>
        {line.assigned > 0 && <Badge kind="accent">{line.assigned}</Badge>}
        <span className="yorn-hint">{formatCount(count)}</span>
      </button>
    );
  }

  return (
    <div ref={scroller} className="yorn-table permission-table" role="group" aria-label={t('permissions.windowTitle')}>
      <div className="yorn-table-head" aria-hidden>
        {(['permission', 'value', 'skip', 'negate', 'granted'] as const).map((column) => (
          <span key={column} title={t(`permissions.column.${column}`)}>
            <span className="yorn-ellipsis">{t(`permissions.column.${column}`)}</span>
          </span>
        ))}
      </div>
      <div className="yorn-table-rows" style={{ height: lines.length * ROW_HEIGHT }}>
        {drawn.map((place) => {
          const line = lines[place];
          const name = line.chapter ? undefined : line.permission.name;
          const entry = assigned.get(name ?? '');
          return (
            <div
              key={line.chapter?.id ?? name}
              className={classes(
                line.chapter ? 'yorn-table-group' : 'yorn-table-row',
                entry && 'is-assigned',
                entry?.negated && 'is-negated',
              )}
              style={{ top: place * ROW_HEIGHT, height: ROW_HEIGHT }}
              // The second click of a double click would hit the row that has moved up.
              onClickCapture={({ nativeEvent }) =>
                nativeEvent.detail > 1 && ignore(nativeEvent, 'a permission takes one click at a time')
              }
              onFocus={() => setFocused(place)}
              onBlur={() => setFocused(-1)}
            >
              {content(line)}
            </div>
          );
        })}
      </div>
    </div>
  );
}
