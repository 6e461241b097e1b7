// Which packs there are and which is chosen. The choice is stored here and in the back end; the newer one holds.
import { orvaneInvoke } from '../../bridge';
import type { ImportedSoundPack, PackCatalogDownloadRequest, PackCatalogType } from '../../contract';
import { readNumber, readText, writeSetting } from '../../lib/settings';
import { DEFAULT_PACK, type SoundPackInfo, SOUNDPACKS } from './built-in';

export const ACTIVE_PACK_KEY = 'orvane.settings.audio.soundpack';
export const CHOSEN_AT_KEY = 'orvane.settings.audio.soundpackSync';
const NEVER_PLAYED = /^whisper\.list\.empty$|whisperlist_is_empty/i;

let imported: SoundPackInfo[] = [];
let refreshing = Promise.resolve();
let hydration: Promise<void> | undefined;

export const listSoundPacks = () => [...SOUNDPACKS, ...imported];
export const getSelectedSoundPackId = () => readText(ACTIVE_PACK_KEY)?.trim() || DEFAULT_PACK.id;

function findPack(id: string): SoundPackInfo | undefined {
  const bare = (name: string) => name.replace(/^imported-/, '');
  return listSoundPacks().find((pack) => pack.id === id) ?? listSoundPacks().find((pack) => bare(pack.id) === bare(id));
}

/** The chosen pack, or the default while that one is missing. */
export async function activePack(): Promise<SoundPackInfo> {
  if (readText(ACTIVE_PACK_KEY) === null) await hydration;
  if (findPack(getSelectedSoundPackId())?.source !== 'bundled') await refreshing;
  return findPack(getSelectedSoundPackId()) ?? DEFAULT_PACK;
}

function asPack(pack: ImportedSoundPack): SoundPackInfo {
  const files = Object.entries(pack.files ?? {}).filter((entry) => !entry.some((text) => NEVER_PLAYED.test(text)));
  return { ...pack, name: pack.name || pack.id, source: 'imported', files: Object.fromEntries(files) };
}

async function loadImported(): Promise<void> {
  try {
    const packs = await orvaneInvoke('soundpack:list-imported');
    imported = Array.isArray(packs) ? packs.map(asPack) : [];
  } catch (error) {
    console.warn('[soundpack] list imported failed', error);
  }
  window.dispatchEvent(new CustomEvent('orvane-soundpack-list-changed'));
}

export const refreshImportedSoundPacks = () => (refreshing = loadImported());

const LIST_IS_OLD_MS = 10_000;
let lookedAgainAt = -LIST_IS_OLD_MS;

/** For a sound that a pack lacks: the user may have put it into the pack's folder since. */
export async function lookForNewSounds(): Promise<void> {
  if (performance.now() - lookedAgainAt < LIST_IS_OLD_MS) return;
  lookedAgainAt = performance.now();
  await refreshImportedSoundPacks();
}

export function announceActivePack(): void {
  window.dispatchEvent(new CustomEvent('orvane-soundpack-changed', { detail: getSelectedSoundPackId() }));
}

export function rememberActivePack(id: string, chosenAt = Date.now()): void {
  writeSetting(CHOSEN_AT_KEY, chosenAt);
  writeSetting(ACTIVE_PACK_KEY, id);
  announceActivePack();
}

async function tellBackEnd(id: string): Promise<void> {
  await orvaneInvoke('soundpack:set-active', id).catch((error) =>
    console.warn('[soundpack] persist active failed', error),
  );
}

export function setSelectedSoundPackId(id: string): Promise<void> {
  rememberActivePack(id.trim() || DEFAULT_PACK.id);
  return tellBackEnd(getSelectedSoundPackId());
}

interface Choice {
  id: string;
  at: number;
}

function storedWins(stored: Choice, kept: Choice): boolean {
  const [storedPack, keptPack] = [findPack(stored.id), findPack(kept.id)];
  if (!storedPack !== !keptPack) return !keptPack;
  const undatedBuiltIn = kept.at === 0 && keptPack?.source === 'bundled';
  return (undatedBuiltIn && stored.id.startsWith('imported-')) || stored.at > kept.at;
}

async function hydrate(): Promise<void> {
  await refreshImportedSoundPacks();
  const answer = await orvaneInvoke('soundpack:get-active');
  const kept = answer?.persisted && answer.id ? { id: answer.id, at: answer.updatedAt ?? 0 } : undefined;
  const stored = readText(ACTIVE_PACK_KEY)
    ? { id: getSelectedSoundPackId(), at: readNumber(CHOSEN_AT_KEY, 0) }
    : undefined;
  const chosen = stored && (!kept || storedWins(stored, kept)) ? stored : kept;
  const id = chosen?.id ?? (answer?.id || DEFAULT_PACK.id);
  if (!findPack(id)) {
    console.warn(
      `[soundpack] active pack "${id}" not loaded yet — keeping preference, playback falls back until available`,
    );
  }
  rememberActivePack(id, chosen?.at || stored?.at || Date.now());
  if (stored && id !== kept?.id) await tellBackEnd(id);
}

/** Once for each page, unless it fails. */
export function hydrateActiveSoundPack(): Promise<void> {
  return (hydration ??= hydrate().catch((error) => {
    hydration = undefined;
    console.warn('[soundpack] hydrate active failed', error);
  }));
}

async function chooseNew(adding: Promise<ImportedSoundPack | null>): Promise<ImportedSoundPack | null> {
  const pack = await adding;
  await refreshImportedSoundPacks();
  if (pack?.id) await setSelectedSoundPackId(pack.id);
  return pack;
}

export const importSoundPack = () => chooseNew(orvaneInvoke('soundpack:import'));
export const createSoundPackFolder = (name: string) => chooseNew(orvaneInvoke('soundpack:create-folder', name));
export const listAvailableSoundPacks = (type?: PackCatalogType) => orvaneInvoke('soundpack:list-available', { type });

export const downloadSoundPack = (item: PackCatalogDownloadRequest) =>
  chooseNew(orvaneInvoke('soundpack:download', item));

export async function openSoundPackFolder(): Promise<void> {
  await orvaneInvoke('soundpack:open-folder');
  await refreshImportedSoundPacks();
}

export async function deleteImportedSoundPack(id: string): Promise<void> {
  if (getSelectedSoundPackId() === id) await setSelectedSoundPackId(DEFAULT_PACK.id);
  await orvaneInvoke('soundpack:delete-imported', id);
  await refreshImportedSoundPacks();
}
