import { IPC_CHANNELS, isOrvaneAvailable, orvaneInvoke, orvaneOn } from '../../bridge';
import type { ActiveTheme, Payload } from '../../contract';
import { applyAppearance, followAppearanceSettings } from './appearance';

const { theme } = IPC_CHANNELS;

function show(active: ActiveTheme | null | undefined): ActiveTheme | null {
  applyAppearance(active ?? null);
  window.dispatchEvent(new CustomEvent('orvane-ui-theme-changed', { detail: active }));
  return active ?? null;
}

async function loadActiveTheme(): Promise<ActiveTheme | null> {
  return isOrvaneAvailable() ? show(await orvaneInvoke(theme.getActive).catch(() => null)) : null;
}

export function subscribeTheme(changed?: (active: ActiveTheme | null) => void): () => void {
  return orvaneOn(theme.onActiveChanged, (announced) => {
    const active = show(announced);
    changed?.(active);
  });
}

async function thenReload<T>(call: Promise<T>): Promise<T> {
  const answer = await call;
  await loadActiveTheme();
  return answer;
}

export const listThemes = async () => (await orvaneInvoke(theme.list)) ?? [];
export const setActiveTheme = (id: string) => thenReload(orvaneInvoke(theme.setActive, id));
/** Its files may have changed. */
export async function reloadTheme(): Promise<void> {
  const active = await orvaneInvoke(theme.getActive);
  if (active?.id) await setActiveTheme(active.id);
}
export const createThemeFromTemplate = (name?: string) => thenReload(orvaneInvoke(theme.createFromTemplate, name));
export const importTheme = () => thenReload(orvaneInvoke(theme.import));
export const deleteTheme = (id: string) => thenReload(orvaneInvoke(theme.delete, id));
export const openThemeFolder = (id?: string) => orvaneInvoke(theme.openFolder, id);

export function downloadTheme({ catalogId, downloadUrl, imageUrl, name }: Payload<'theme:download'>) {
  const request = { catalogId, downloadUrl, imageUrl: imageUrl || undefined, name: name || undefined };
  return thenReload(orvaneInvoke(theme.download, request));
}

/** Once in every window, before anything is drawn. */
export function startAppearance(): void {
  applyAppearance();
  followAppearanceSettings();
  subscribeTheme();
  void loadActiveTheme();
}
