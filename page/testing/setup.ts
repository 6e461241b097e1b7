import { cleanup, configure } from '@testing-library/react';
import { afterEach } from 'vitest';
import { backEnd, madeUpShell } from './backEnd';

window.yornShell = madeUpShell;
// Only a failing test waits this long; a busy machine must not make one fail.
configure({ asyncUtilTimeout: 15_000 });

afterEach(() => {
  cleanup();
  backEnd.reset();
  localStorage.clear();
  sessionStorage.clear();
});

// The made-up document has no layout.
window.ResizeObserver = class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
Element.prototype.scrollIntoView = () => {};
