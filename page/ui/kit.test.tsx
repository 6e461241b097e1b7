import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useCallback, useState } from 'react';
import { flushSync } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { I18nProvider, setLocale } from '../i18n';
import { loadLanguage } from '../i18n/translate';
import {
  Button,
  formatBytes,
  formatDuration,
  initials,
  List,
  NumberField,
  SearchField,
  SIZE_RULES,
  Table,
  Tabs,
  TextField,
  useDraft,
} from '.';
import { Modal } from './Modal';
import { besideButton } from './placement';
import { pieces } from './SearchField';
import { drawInto } from './page-document';

test.each([
  ['Zire Rize Dizav', {}, 'ZR'],
  ['anna', {}, 'AN'],
  ['anna', { ofOneWord: 1 }, 'A'],
  [' ', {}, '?'],
  ['😀 smile', {}, '😀S'],
  ['[AFK] John Doe', { nickname: true }, 'JD'],
  ['x_y', { nickname: true }, 'XY'],
  ['[AFK]', { nickname: true }, '[A'],
] as const)('initials of "%s" with %o', (name, rule, expected) => expect(initials(name, rule)).toBe(expected));

test.each([
  [1023, 'plain', '1.023 B'],
  [2 ** 31, 'plain', '2.048,0 MB'],
  [1536, 'traffic', '1,50 KiB'],
  [0, 'traffic', '0 Bytes'],
  [NaN, 'traffic', '—'],
  [10_240, 'download', '10 KB'],
  [15_360, 'file', '15,0 KiB'],
  [0, 'file', '—'],
] as const)('%d bytes as %s', (bytes, rule, expected) => expect(formatBytes(bytes, SIZE_RULES[rule])).toBe(expected));

test('tabs and lists are one stop each and follow the arrow keys', async () => {
  const [close, open] = [vi.fn(), vi.fn()];
  function Both() {
    const [tab, setTab] = useState('a');
    const [row, setRow] = useState<string | null>(null);
    const tabs = ['a', 'b', 'c'].map((id) => ({
      id,
      label: id,
      close: id === 'b' ? { label: 'close', run: close } : undefined,
    }));
    return (
      <>
        <Tabs label="tabs" tabs={tabs} value={tab} onChange={setTab} />
        <List label="list" items={['x', 'y']} idOf={String} selectedId={row} onSelect={setRow} onOpen={open}>
          {String}
        </List>
      </>
    );
  }
  render(<Both />);
  await userEvent.keyboard('{Tab}{ArrowRight}{Delete}{End}{Tab}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}');
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('c');
  expect(close).toHaveBeenCalledOnce();
  expect(open.mock.calls).toEqual([['y']]);
  // What a first click has done may have put another meaning under the second.
  fireEvent.click(screen.getByRole('tab', { name: 'a' }), { detail: 2 });
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('c');
});

test('the chosen row has the focus itself, also after another one was removed, and Tab goes on behind the list', async () => {
  let remove = (_: string) => {};
  function Shown() {
    const [rows, setRows] = useState(['x', 'y', 'z']);
    const [selected, select] = useState<string[]>([]);
    remove = (gone) => setRows(rows.filter((row) => row !== gone));
    const columns = [
      { id: 'name', label: 'Name', value: String },
      { id: 'copy', label: 'Copy', cell: (row: string) => <button>{`copy ${row}`}</button> },
    ];
    return <Table label="t" columns={columns} rows={rows} idOf={String} selection={selected} onSelect={select} />;
  }
  render(<Shown />);
  const focused = async (keys: string) => {
    await userEvent.keyboard(keys);
    return document.activeElement!.textContent || document.activeElement!.role;
  };
  expect(await focused('{Tab}')).toContain('Name');
  expect(await focused('{ArrowDown}{ArrowDown}')).toBe('ycopy y');
  expect(await focused('{Tab}')).toBe('Name');
  expect(await focused('{Shift>}{Tab}{/Shift}')).toBe('ycopy y');
  act(() => remove('y'));
  expect(document.activeElement!.role).toBe('grid');
  expect(await focused('{ArrowDown}')).toBe('xcopy x');
});

test.each([
  [59, '59s', '59 Sek.'],
  [60, '1m', '1 Min.'],
  [3600, '1h', '1 Std.'],
  [90_061, '1d 1h', '1 Tg. 1 Std.'],
  [86_460, '1d', '1 Tg.'],
  [-5, '0s', '0 Sek.'],
  [NaN, '0s', '0 Sek.'],
])('%d seconds are "%s", and in German "%s"', async (seconds, english, german) => {
  onTestFinished(() => setLocale('de'));
  await loadLanguage('en');
  const written = ['en', 'de'].map((language) => (setLocale(language), formatDuration(seconds)));
  expect(written).toEqual([english, german]);
});

test('in Persian, numbers have its digits, and one with its unit keeps its order', async () => {
  onTestFinished(() => setLocale('de'));
  await loadLanguage('fa');
  setLocale('fa');
  expect([formatBytes(1536, SIZE_RULES.traffic), formatDuration(7200)]).toEqual([
    '\u2068۱٫۵۰ KiB\u2069',
    '\u2068۲\u2069 ساعت',
  ]);
});

test('a table chooses several rows, keeps the order of equal ones, and draws only what is in sight', async () => {
  const rows = Array.from({ length: 2000 }, (_, id) => ({ id, name: `item${id % 1000}` }));
  const openMenu = vi.fn();
  function Shown() {
    const [selection, select] = useState<number[]>([]);
    return (
      <Table
        label="items"
        multiple
        columns={[{ id: 'name', label: 'Name', value: ({ name }) => name }]}
        rows={rows}
        idOf={({ id }) => id}
        sortedBy={{ column: 'name', descending: false }}
        selection={selection}
        onSelect={select}
        onContextMenu={({ id }) => openMenu(id, selection)}
      />
    );
  }
  render(<Shown />);
  expect(screen.getAllByRole('row').length).toBeLessThan(100);
  await userEvent.keyboard('{Tab}{ArrowDown}{ArrowDown}{Shift>}{ArrowDown}{/Shift}');
  expect(fireEvent.contextMenu(screen.getByRole('grid'))).toBe(false);
  expect(openMenu.mock.calls).toEqual([[1, [1000, 1]]]);
  fireEvent.contextMenu(screen.getAllByText('item2')[0]);
  expect(screen.getAllByRole('row', { selected: true })).toHaveLength(1);
});

test('a number field hands on valid numbers, puts the rest right on leaving, and keeps its value when emptied', async () => {
  const changed = vi.fn();
  function Shown() {
    const [value, setValue] = useState(60);
    return (
      <NumberField label="n" min={10} max={100} value={value} onChange={(next) => (changed(next), setValue(next))} />
    );
  }
  render(<Shown />, { wrapper: I18nProvider });
  const field = screen.getByLabelText<HTMLInputElement>('n');
  for (const text of ['5', '999', '']) {
    await userEvent.clear(field);
    if (text) await userEvent.type(field, text);
    await userEvent.tab();
  }
  expect(changed.mock.calls.flat()).toEqual([10, 99, 100]);
  await userEvent.type(field, '{Backspace}{Backspace}{Backspace}');
  await userEvent.tab();
  expect(field.value).toBe('100');
  for (const unclear of ['99.000', '-5']) {
    await userEvent.clear(field);
    await userEvent.type(field, unclear);
    await userEvent.tab();
    expect(field.getAttribute('aria-invalid')).toBe('true');
  }
  expect(changed).toHaveBeenLastCalledWith(100);
});

test('a draft sends only what was changed', () => {
  const empty = { name: '', topic: '', limits: { join: 0 } };
  const { result } = renderHook(() => useDraft(empty, useState<Partial<typeof empty>>(), useState({})));
  const draft = () => result.current;
  act(() => draft().set({ topic: 'new' }));
  act(() => draft().receive({ name: 'Lobby', topic: 'old', limits: { join: 5 } }));
  act(() => draft().set({ name: 'Hall', limits: { join: 5 } }));
  act(() => draft().set({ name: 'Lobby' }));
  expect(draft().value).toEqual({ name: 'Lobby', topic: 'new', limits: { join: 5 } });
  const sent = draft().changes;
  expect(sent).toEqual({ topic: 'new' });
  act(() => draft().saved(sent));
  expect([draft().baseline, draft().changes]).toEqual([{ name: 'Lobby', topic: 'new', limits: { join: 5 } }, {}]);
});

test.each(['text', 'password'])('what is typed into a %s field is no attribute for themes to read', async (type) => {
  function Key() {
    const [key, setKey] = useState('stored');
    return <TextField label={key} type={type} value={key} onChange={(typed) => setKey(typed.replace('-', ''))} />;
  }
  const { container } = render(<Key />);
  await userEvent.type(container.querySelector('input')!, '-X-');
  expect(screen.getByLabelText<HTMLInputElement>('storedX').value).toBe('storedX');
  expect(container.innerHTML).not.toContain('value=');
});

test('a double click on what deletes acts once, and the dialog that it opens stays', async () => {
  const [remove, close] = [vi.fn(), vi.fn()];
  render(
    <I18nProvider>
      <Button variant="danger" onClick={remove}>
        delete
      </Button>
      <Modal title="sure?" onClose={close}>
        yes
      </Modal>
    </I18nProvider>,
  );
  await userEvent.dblClick(screen.getByText('delete'));
  expect(remove).toHaveBeenCalledOnce();
  const backdrop = screen.getByRole('dialog').parentElement!;
  fireEvent.mouseDown(backdrop, { detail: 2 });
  fireEvent.click(backdrop, { detail: 2 });
  expect(close).not.toHaveBeenCalled();
  fireEvent.mouseDown(backdrop, { detail: 1 });
  expect(close).not.toHaveBeenCalled();
  fireEvent.click(backdrop, { detail: 1 });
  expect(close).toHaveBeenCalledOnce();
});

test("Escape empties a dialog's search field before it closes the dialog", async () => {
  const close = vi.fn();
  function Shown() {
    const [typed, setTyped] = useState('');
    return (
      <Modal title="pick" onClose={close}>
        <SearchField label="search" value={typed} onChange={setTyped} />
      </Modal>
    );
  }
  render(<Shown />, { wrapper: I18nProvider });
  await userEvent.type(screen.getByRole('searchbox'), 'x{Escape}');
  expect([screen.getByRole<HTMLInputElement>('searchbox').value, close.mock.calls.length]).toEqual(['', 0]);
  await userEvent.keyboard('{Escape}');
  expect(close).toHaveBeenCalledOnce();
});

test('Escape closes only the dialog on top', async () => {
  const close = vi.fn();
  function Shown() {
    const [isAsked, setAsked] = useState(false);
    const [news, setNews] = useState(0);
    // A browser draws between two listeners.
    const answer = () => flushSync(() => setAsked(false));
    const leave = useCallback(() => close(news), [news]);
    return (
      <Modal title="edit" onClose={leave}>
        <Button onClick={() => setAsked(true)}>ask</Button>
        {isAsked && (
          <Modal title="sure?" onClose={answer}>
            <Button onClick={() => setNews(1)}>news</Button>
          </Modal>
        )}
      </Modal>
    );
  }
  render(<Shown />, { wrapper: I18nProvider });
  await userEvent.click(screen.getByText('ask'));
  await userEvent.click(screen.getByText('news'));
  await userEvent.keyboard('{Escape}');
  expect([screen.queryByText('sure?'), close.mock.calls.length]).toEqual([null, 0]);
});

test.each([
  [392, 435, 'above, and lower than it would like'],
  [392, 200, 'above'],
  [40, 435, 'below'],
])('a popover of a button at %i that wants %i lies %s', (y, size) => {
  vi.stubGlobal('innerHeight', 540);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { top, height } = besideButton(new DOMRect(322, y, 28, 28), { width: 352, height: size });
  expect([top >= 8, top + height <= 532, top + height <= y || top >= y + 28]).toEqual([true, true, true]);
  expect(height).toBeGreaterThanOrEqual(Math.min(size, 300));
});

test('a dialog of what is drawn into another window appears there', () => {
  const other = document.implementation.createHTMLDocument();
  const root = other.body.appendChild(other.createElement('div'));
  render(
    <I18nProvider>
      {drawInto(
        root,
        <Modal title="there">
          <button />
        </Modal>,
      )}
    </I18nProvider>,
  );
  expect([other.querySelectorAll('.modal').length, document.querySelectorAll('.modal').length]).toEqual([1, 0]);
});

test('what is searched is marked wherever it stands, and not beside it', () => {
  expect(pieces('Slow is slow', 'slow')).toEqual(['', 'Slow', ' is ', 'slow', '']);
  expect(pieces('İs slow', 'slow')).toEqual(['İs slow']);
});
