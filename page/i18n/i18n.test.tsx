import { act, render, waitFor } from '@testing-library/react';
import { beforeAll, expect, test, vi } from 'vitest';
import { backEnd } from '../testing/backEnd';
import { I18nProvider, locale, startLanguage, useI18n } from '.';
import { LANGUAGES } from './languages';
import { writtenNumber } from './numbers';
import { translate } from './translate';

test.each([
  [null, 'pt-BR', 'pt'],
  [null, 'C.UTF-8', 'de'],
  ['🇬🇧 English', 'de-DE', 'en'],
  ['xx', 'en_US.UTF-8', 'de'],
])('stored %s on a system with %s starts in %s', async (stored, system, language) => {
  if (stored) localStorage.setItem('orvane.settings.application.language', stored);
  backEnd.answer('app:get-system-locale', system);
  await startLanguage();
  expect(localStorage.getItem('orvane.settings.application.language')).toBe(language);
  expect(backEnd.sent('app:sync-application-language')).toEqual([{ language }]);
});

test('a start in the language that was stored draws nothing anew', async () => {
  localStorage.setItem('orvane.settings.application.language', locale());
  const draw = vi.fn(() => useI18n().t('common.cancel'));
  const View = () => draw();
  render(<View />, { wrapper: I18nProvider });
  await act(startLanguage);
  expect(draw).toHaveBeenCalledTimes(1);
});

// On a busy machine, only to compile them takes longer than a test waits, or than all of them last.
beforeAll(() => Promise.all([import('./texts/fa'), import('./texts/pl'), import('./texts/pt')]));

test('an announced language reaches the views once its texts are there, and is not sent back', async () => {
  const View = () => useI18n().t('common.cancel');
  const { container } = render(<View />, { wrapper: I18nProvider });
  act(() => backEnd.emit('app:on-application-language-changed', { language: 'fa' }));
  expect([locale(), document.documentElement.dir]).toEqual(['fa', 'rtl']);
  await waitFor(() => expect(container.textContent).toBe('لغو'));
  expect(backEnd.calls).toEqual([]);
});

test('a language that was chosen while a window loaded holds there', async () => {
  localStorage.setItem('orvane.settings.application.language', 'pl');
  const View = () => useI18n().t('common.cancel');
  const { container } = render(<View />, { wrapper: I18nProvider });
  await waitFor(() => expect(container.textContent).toBe('Anuluj'));
});

test('placeholders are filled in one pass', () => {
  expect(translate('en', '{a} {b} {c} {constructor}', { a: '{b}', b: 0, c: null })).toBe('{b} 0 {c} {constructor}');
});

test.each(LANGUAGES)('"$code" writes small numbers with its own digits', ({ code, intl }) => {
  const numbers = [0, 70, 999, 1000, -1, 0.5];
  const format = new Intl.NumberFormat(intl);
  expect(numbers.map((number) => writtenNumber(code, number))).toEqual(numbers.map((number) => format.format(number)));
});

test('a window loads the texts of its own language and no others', async () => {
  vi.resetModules();
  const window = await import('./translate');
  await window.loadLanguage('hu');
  const loaded = LANGUAGES.filter(({ code }) => 'common.ok' in window.textsOf(code, 'common'));
  expect(loaded.map(({ code }) => code)).toEqual(['hu']);
  expect(window.textsOf('hu', 'error')).toEqual({});
});
