import { defineConfig } from 'vitest/config';

export default defineConfig({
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
