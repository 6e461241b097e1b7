// The web view searches anew for a missing family with every size and weight, some milliseconds a time, and for
// `system-ui` too. So the page draws with lists that name what this computer has.

/** The page's own one is for emoji. */
const hasForeignFonts = () => [...(document.fonts ?? [])].some(({ family }) => !family.includes('Coloured emoji'));

function installedOf(families: string[]): string[] {
  if (!window.yornFonts || hasForeignFonts()) return families; // a theme may bring the missing one
  const { own, missing } = window.yornFonts;
  return families
    .filter((family) => !missing.includes(family.replace(/['"]/g, '')))
    .map((family) => (family === 'system-ui' ? JSON.stringify(own) : family));
}

/** Sets `--installed-NAME` to the families of the token `--NAME` that this computer has. */
export function chooseInstalledFonts(...tokens: string[]): void {
  const root = document.documentElement;
  for (const token of tokens) {
    const families = getComputedStyle(root)
      .getPropertyValue(`--${token}`)
      .trim()
      .split(/\s*,\s*/);
    root.style.setProperty(`--installed-${token}`, installedOf(families).join(', '));
  }
}
