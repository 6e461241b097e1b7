// The web view searches anew for a missing family with every size and weight, some milliseconds a time. That held up
// every view that brought a new one, so the page draws with lists from which the missing families are taken out.

const GENERIC = ['serif', 'sans-serif', 'monospace'];
const installed = new Map<string, boolean>();

function widthIn(families: string): number {
  const probe = document.documentElement.appendChild(document.createElement('span'));
  probe.style.cssText = 'position: fixed; white-space: pre; font-size: 14px';
  probe.style.fontFamily = families;
  probe.textContent = 'illicit Whim';
  const { width } = probe.getBoundingClientRect();
  probe.remove();
  return width;
}

function isInstalled(family: string): boolean {
  if (GENERIC.includes(family)) return true;
  if (!installed.has(family)) installed.set(family, widthIn(`${family}, monospace`) !== widthIn('monospace'));
  return installed.get(family)!;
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
    const first = hasForeignFonts() ? 0 : Math.max(0, families.findIndex(isInstalled));
    root.style.setProperty(`--installed-${token}`, families.slice(first).join(', '));
  }
}
