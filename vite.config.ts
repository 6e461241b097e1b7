import { readFileSync } from 'node:fs';
import { rollup } from 'rollup';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';

/** The sheet has fifteen icons in a row, in the order of their list. */
const iconPlaces = {
  name: 'icon-places',
  enforce: 'pre' as const,
  transform(css: string, file: string) {
    if (!/\/sprite\.css(\?|$)/.test(file)) return;
    const names = readFileSync('tools/assets/icons.txt', 'utf8').match(/^\w\S*/gm)!;
    const place = (name: string, at: number) =>
      `.icon-em.client-${name} { background-position: ${-(at % 15)}em ${-Math.floor(at / 15)}em; }\n`;
    return css + names.map(place).join('');
  },
};

/** The text must have it: else the page would load in vain, or twice. */
function replaced(text: string, pattern: RegExp, by: (...found: string[]) => string): string {
  if (!pattern.test(text)) throw new Error(`nothing in the page matches ${pattern}`);
  return text.replace(pattern, by);
}

async function asScript(code: string): Promise<string> {
  const whole = {
    name: 'whole',
    resolveId: (id: string) => ({ id, external: id !== 'module' }),
    load: () => code,
  };
  const made = await rollup({ input: 'module', treeshake: false, plugins: [whole] });
  const [{ code: script }] = (await made.generate({ format: 'system', compact: true })).output;
  if (!script.includes('"modulepreload"')) return script;
  // What will be needed is asked for at once: as the scripts that they are, or each would come twice.
  const asking = replaced(script, /"modulepreload":/, () => '"preload":');
  return replaced(asking, /,[\w$]+\.crossOrigin=""/, () => '');
}

/** The web view keeps what it has compiled of a script for the next window. Modules it compiles anew for each. */
const scriptsForModules: Plugin = {
  name: 'scripts-for-modules',
  apply: 'build',
  generateBundle: {
    order: 'post',
    async handler(_, bundle) {
      for (const file of Object.values(bundle)) if (file.type === 'chunk') file.code = await asScript(file.code);
      const page = bundle['index.html'];
      if (page?.type !== 'asset') return;
      const loader = readFileSync('node_modules/systemjs/dist/s.min.js', 'utf8').replace(/^\/\/# source.*/m, '');
      page.source = replaced(
        String(page.source),
        /<script type="module" crossorigin src="(.*?)"><\/script>\s*(<link rel="stylesheet".*?>)/,
        // The style comes first: after all the code it would hold up the logo.
        (_, start, style) => `${style}\n<script>${loader}</script>\n<script>System.import('${start}');</script>`,
      );
    },
  },
};

export default defineConfig({
  plugins: [iconPlaces, scriptsForModules],
  root: 'page',
  base: '/',
  cacheDir: '../build/vite',
  build: {
    outDir: '../build/page',
    target: 'safari17',
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
  },
  test: {
    environment: 'jsdom',
    // Each worker keeps the made-up document's own code: a new process for each file took twice the time.
    pool: 'vmForks',
    setupFiles: ['testing/setup.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
