import { isOrvaneAvailable, orvaneInvoke, orvaneOn } from '../../bridge';
import type { ActiveTheme, Payload } from '../../contract';
import { applyAppearance, followAppearanceSettings } from './appearance';

function show(active: ActiveTheme | null | undefined): void {
  applyAppearance(active ?? null);
  window.dispatchEvent(new CustomEvent('orvane-ui-theme-changed', { detail: active }));
}

async function loadActiveTheme(): Promise<void> {
  if (isOrvaneAvailable()) show(await orvaneInvoke('theme:get-active').catch(() => null));
}

export function subscribeTheme(changed?: () => void): () => void {
  return orvaneOn('theme:on-active-changed', (active) => {
    show(active);
    changed?.();
  });
}

async function thenReload<T>(call: Promise<T>): Promise<T> {
  const answer = await call;
  await loadActiveTheme();
  return answer;
}

export const listThemes = async () => (await orvaneInvoke('theme:list')) ?? [];
export const setActiveTheme = (id: string) => thenReload(orvaneInvoke('theme:set-active', id));
/** Its files may have changed. */
export async function reloadTheme(): Promise<void> {
  const active = await orvaneInvoke('theme:get-active');
  if (active?.id) await setActiveTheme(active.id);
}
export const createThemeFromTemplate = (name?: string) => thenReload(orvaneInvoke('theme:create-from-template', name));
export const importTheme = () => thenReload(orvaneInvoke('theme:import'));
export const deleteTheme = (id: string) => thenReload(orvaneInvoke('theme:delete', id));
export const openThemeFolder = (id?: string) => orvaneInvoke('theme:open-folder', id);

export function downloadTheme({ catalogId, downloadUrl, imageUrl, name }: Payload<'theme:download'>) {
  const request = { catalogId, downloadUrl, imageUrl: imageUrl || undefined, name: name || undefined };
  return thenReload(orvaneInvoke('theme:download', request));
}

/** Once in every window, before anything is drawn. */
export function startAppearance(): void {
  applyAppearance();
  followAppearanceSettings();
  subscribeTheme();
  void loadActiveTheme();
}
