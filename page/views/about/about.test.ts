import { expect, test } from 'vitest';
import { dependencies } from '../../../package.json';
import { parseChangelog, shownDate } from './changelog';
import { type Component, COMPONENTS, versionOf } from './components';

test('a changelog is read with its broken lines', () => {
  const text =
    '\uFEFF=====\nignored\n4.3.3 (2026-01-10):\r\n+ Video\n  works in pop-outs\n 1.2:\n- Crash fixed\n\nv1.2.3-beta.1 – 12.3.2025:\nLoose text';
  expect(parseChangelog(text)).toEqual([
    {
      version: '4.3.3',
      date: '2026-01-10',
      entries: [
        { kind: 'added', text: 'Video works in pop-outs 1.2:' },
        { kind: 'fixed', text: 'Crash fixed' },
      ],
    },
    { version: '1.2.3-beta.1', date: '12.3.2025', entries: [{ kind: 'changed', text: 'Loose text' }] },
  ]);
});

test.each([
  ['2026-01-10', '10. Januar 2026'],
  ['12.3.2025', '12. März 2025'],
  ['soon', 'soon'],
])('the date "%s" reads "%s"', (date, shown) => expect(shownDate(date)).toBe(shown));

test("a component's version is the newest that is built in", () => {
  const versions = ['x', 'react', 'none'].map((id) =>
    versionOf({ package: id } as Component, { x: ['0.1.9', '0.10.2'] }),
  );
  expect(versions).toEqual(['0.10.2', expect.stringMatching(/^\d/), undefined]);
});

test('all that the page bundles is named', () => {
  const named = new Set(COMPONENTS.map((component) => component.package));
  const parts = ['react-dom', '@emoji-mart/data']; // of something that is
  expect(Object.keys(dependencies).filter((name) => !named.has(name) && !parts.includes(name))).toEqual([]);
});
