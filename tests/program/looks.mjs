// Opening windows and looking at them: in both colour schemes and languages, at their least size.
import assert from 'node:assert/strict';

const LOOKS = [
  ['de', 'light'],
  ['en', 'dark'],
];

/** What a user would stumble over: a control without a name, a catalog key in place of its text, a view too wide. */
function flaws() {
  const scope = document.querySelector('.modal') ?? document.body;
  const nameOf = (it) => it.ariaLabel || it.labels?.[0]?.textContent || (it.matches('button') && it.textContent);
  const scrollsSideways = (it) => getComputedStyle(it).overflowX === 'auto' && it.scrollWidth > it.clientWidth + 1;
  const isKey = (word) => /^[a-z]\w+(\.[a-z]\w*)+$/.test(word) && !/\.(log|example|org|invalid)$/.test(word);
  return [
    ...[...scope.querySelectorAll('button, input, select')].filter((it) => !nameOf(it)).map((it) => it.outerHTML),
    ...scope.innerText.split(/\s+/).filter(isKey),
    ...[...scope.querySelectorAll('div:not([role=log])')]
      .filter(scrollsSideways)
      .map((it) => `too wide: ${it.className}`),
  ];
}

export async function lookAt(program, name) {
  for (const [language, scheme] of LOOKS) {
    await program.invoke('app:sync-application-language', { language });
    await program.store('orvane.settings.appearance.theme', scheme);
    await program.waitFor((code) => document.documentElement.lang === code, language);
    await program.screenshot(`${name}-${language}-${scheme}`);
    assert.deepEqual(await program.run(flaws), [], `${name} in "${language}"`);
  }
}

export async function resize(program, width, height) {
  await program.invoke('app:resize-current-window', { width, height });
  await program.waitFor((wanted) => innerWidth === wanted, width);
}

export async function open(program, route, command, payload = {}) {
  await program.window('');
  await program.invoke(command, payload);
  await program.window(route);
}

export const openDialog = (program, view, params = {}) =>
  open(program, `dialog/${view}`, 'app:open-dialog-window', { view, params });
