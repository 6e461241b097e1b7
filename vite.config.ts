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
    setupFiles: ['testing/setup.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
