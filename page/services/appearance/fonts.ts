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
  const { style } = document.documentElement;
  const wanted = getComputedStyle(document.documentElement);
  const lists = tokens.map((token) =>
    wanted
      .getPropertyValue(`--${token}`)
      .trim()
      .split(/\s*,\s*/),
  );
  // Written after all are read: the web view works the styles out again for each reading after a change.
  tokens.forEach((token, at) => style.setProperty(`--installed-${token}`, installedOf(lists[at]).join(', ')));
}
