// The web view searches anew for a missing family with every size and weight, some milliseconds a time. That held up
// every view that brought a new one, so the page draws with lists from which the missing families are taken out.

const GENERIC = ['serif', 'sans-serif', 'monospace'];
const installed = new Map(GENERIC.map((family) => [family, true]));

/** All at once, since the page is laid out for each try. */
function tryFamilies(families: string[]): void {
  const probe = document.createElement('div');
  probe.style.cssText = 'position: fixed; white-space: pre; font-size: 14px';
  for (const fontFamily of ['monospace', ...families.map((family) => `${family}, monospace`)]) {
    const words = Object.assign(document.createElement('span'), { textContent: 'illicit Whim' });
    words.style.fontFamily = fontFamily;
    probe.append(words);
  }
  document.documentElement.append(probe);
  const [fallback, ...widths] = [...probe.children].map((words) => words.getBoundingClientRect().width);
  probe.remove();
  families.forEach((family, at) => installed.set(family, widths[at] !== fallback));
}

function firstInstalled(families: string[]): number {
  const unknown = families.filter((family) => !installed.has(family));
  if (unknown.length > 0) tryFamilies(unknown);
  return Math.max(
    0,
    families.findIndex((family) => installed.get(family)),
  );
}

/** The page's own one is for emoji. */
const hasForeignFonts = () => [...(document.fonts ?? [])].some(({ family }) => !family.includes('Coloured emoji'));

/** Sets `--installed-NAME` to the families of the token `--NAME` from the first one on that this computer has. */
export function chooseInstalledFonts(...tokens: string[]): void {
  const root = document.documentElement;
  for (const token of tokens) {
    const families = getComputedStyle(root)
      .getPropertyValue(`--${token}`)
      .trim()
      .split(/\s*,\s*/);
    // A theme's own fonts can't be tried before they have loaded.
    const first = hasForeignFonts() ? 0 : firstInstalled(families);
    root.style.setProperty(`--installed-${token}`, families.slice(first).join(', '));
  }
}
