import { readFileSync } from 'node:fs';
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

export default defineConfig({
  plugins: [iconPlaces],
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
