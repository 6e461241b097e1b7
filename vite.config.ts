import { readdirSync, readFileSync } from 'node:fs';
import type { IndexHtmlTransformContext, Rollup } from 'vite';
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

/** By route, "page" and language: the files that the page's code would ask for only when it runs. */
function earlyFiles(bundle: Rollup.OutputBundle): Record<string, string[]> {
  const filesOf = (name: string, found = new Set<string>()): Set<string> => {
    const chunk = bundle[name];
    if (chunk?.type !== 'chunk' || found.has(name)) return found;
    found.add(name);
    chunk.viteMetadata?.importedCss.forEach((file) => found.add(file));
    chunk.imports.forEach((file) => filesOf(file, found));
    return found;
  };
  const modules: Record<string, string> = { page: 'main.tsx' };
  for (const language of readdirSync('page/i18n/texts')) modules[language.slice(0, 2)] = `i18n/texts/${language}`;
  const tables = ['routes.tsx', 'dialogs.ts'].map((file) => readFileSync(`page/views/${file}`, 'utf8')).join('\n');
  for (const [, route, view] of tables.matchAll(/^  (?:\{ word: )?'?([\w-]*).*import\('\.\/([^']+)'\)/gm))
    modules[route] = `views/${view}.tsx`;
  const chunkOf = (module: string) =>
    Object.values(bundle).find(
      (it) => it.type === 'chunk' && it.moduleIds.some((id) => id.endsWith(`/page/${module}`)),
    );
  return Object.fromEntries(
    Object.entries(modules).map(([name, module]) => [name, [...filesOf(chunkOf(module)!.fileName)]]),
  );
}

const askedForAtOnce = {
  name: 'asked-for-at-once',
  transformIndexHtml: {
    order: 'post' as const,
    handler: (html: string, { bundle }: IndexHtmlTransformContext) =>
      html.replace('EARLY_FILES', bundle ? JSON.stringify(earlyFiles(bundle)) : '{}'),
  },
};

export default defineConfig({
  plugins: [iconPlaces, askedForAtOnce],
  root: 'page',
  base: './',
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
