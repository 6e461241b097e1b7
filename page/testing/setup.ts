import { cleanup, configure } from '@testing-library/react';
import { afterAll, afterEach } from 'vitest';
import { loadLanguage } from '../i18n/translate';
import { forgetDrafts } from '../window/drafts';
import { useClosed } from '../window/route';
import { backEnd, madeUpShell } from './backEnd';

// What the web view has, and Debian's Node 18 not yet.
Array.prototype.toReversed ??= function () {
  return [...this].reverse();
};
Array.prototype.toSorted ??= function (compare) {
  return [...this].sort(compare);
};
String.prototype.toWellFormed ??= function () {
  return this.replace(/[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/g, '\uFFFD');
};

Object.defineProperty(navigator, 'language', { value: 'de-DE' });
window.yornShell = madeUpShell;
await Promise.all([loadLanguage('de'), loadLanguage('en')]);
// Only a failing test waits this long; a busy machine must not make one fail.
configure({ asyncUtilTimeout: 15_000 });

afterEach(() => {
  cleanup();
  backEnd.reset();
  forgetDrafts();
  useClosed.setState({ opening: 0 });
  localStorage.clear();
  sessionStorage.clear();
});

// The next test file runs in the same process: what outlives its own would find no window there, and fail the whole run.
const timers = new Set<Parameters<typeof clearTimeout>[0]>();
globalThis.setTimeout = new Proxy(setTimeout, {
  apply(start, self, args) {
    const timer = Reflect.apply(start, self, args);
    timers.add(timer);
    return timer;
  },
});
const broadcasts = new Set<BroadcastChannel>();
globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(name);
    broadcasts.add(this);
  }
};
afterAll(() => {
  timers.forEach((timer) => clearTimeout(timer));
  broadcasts.forEach((channel) => channel.close());
});

// The made-up document has no layout.
document.elementsFromPoint = () => [];
window.ResizeObserver = class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
window.IntersectionObserver = class {
  constructor(private tell: (changes: { isIntersecting: boolean }[]) => void) {}
  observe = (element: Element) => this.tell([{ isIntersecting: !element.closest('[hidden]') }]);
  disconnect() {}
} as never;
Element.prototype.scrollIntoView = () => {};
performance.mark ??= () => null as never;
