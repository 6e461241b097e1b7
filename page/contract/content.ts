// Sound packs, themes, plugins and their catalog.
import { z } from 'zod';
import { command, filled, flag, none, number, text } from './shapes';

export const PackCatalogTypeSchema = z.enum(['soundpack', 'theme', 'plugin']);
export type PackCatalogType = z.input<typeof PackCatalogTypeSchema>;

export const PackCatalogItemSchema = z.object({
  catalogId: text,
  type: text,
  name: text,
  downloadUrl: text,
  sizeBytes: number,
  imageUrl: text.optional(),
});
export type PackCatalogItem = z.infer<typeof PackCatalogItemSchema>;

export const PackCatalogListRequestSchema = z.object({ type: PackCatalogTypeSchema.optional() });

export const PackCatalogDownloadRequestSchema = z.object({
  catalogId: filled,
  downloadUrl: text.url(),
  imageUrl: text.url().optional(),
  name: text.optional(),
});
export type PackCatalogDownloadRequest = z.input<typeof PackCatalogDownloadRequestSchema>;

export const PluginCatalogInstallRequestSchema = PackCatalogDownloadRequestSchema.omit({ imageUrl: true });

export const PackDownloadProgressSchema = z.object({ catalogId: text, progress: number, message: text.optional() });

export const PluginUiSchema = z.object({ openable: flag.optional(), mainWindowUrl: text.optional() });

export const PluginManifestSchema = z.object({
  id: text.regex(/^(?!(con|prn|aux|nul|com\d|lpt\d)(\.|$))(?!.*\.$)[a-z0-9][a-z0-9._-]{0,63}$/i, 'Ungültige Plugin-ID'),
  name: text,
  version: text,
  description: text.optional(),
  permissions: text.array(),
  entry: text,
  ui: PluginUiSchema.optional(),
});

export const InstalledPluginSchema = PluginManifestSchema.extend({
  enabled: flag,
  running: flag,
  /** Whether "plugins:open-ui" has something to show. */
  canOpenUi: flag,
  path: text,
  /** Why it doesn't run. */
  problem: text.optional(),
});
export type InstalledPlugin = z.infer<typeof InstalledPluginSchema>;
const PluginListSchema = InstalledPluginSchema.array();

export const ImportedSoundPackSchema = z.object({
  id: text,
  name: text.nullish(),
  author: text.nullish(),
  version: text.nullish(),
  catalogId: text.nullish(),
  imageFile: text.nullish(),
  imageUrl: text.nullish(),
  files: z.record(text).optional(),
});
export type ImportedSoundPack = z.infer<typeof ImportedSoundPackSchema>;

export const ThemeSchema = z.object({
  id: text,
  name: text,
  author: text.optional(),
  version: text.optional(),
  colorScheme: z.enum(['light', 'dark']).optional(),
  catalogId: text.optional(),
});
export type Theme = z.infer<typeof ThemeSchema>;

const ThemeFolderSchema = z.object({ id: text.optional(), path: text });

export const ActiveThemeSchema = z.object({
  id: text.optional(),
  name: text.optional(),
  css: text,
  colorScheme: z.enum(['light', 'dark']).nullish(),
});
export type ActiveTheme = z.infer<typeof ActiveThemeSchema>;

export const contentCommands = {
  'plugins:list': command(none, PluginListSchema),
  'plugins:enable': command(text, PluginListSchema),
  'plugins:disable': command(text, PluginListSchema),
  'plugins:install': command(text, PluginListSchema),
  'plugins:uninstall': command(text, PluginListSchema),
  'plugins:install-from-url': command(PluginCatalogInstallRequestSchema, PluginListSchema),
  'plugins:open-ui': command(text),
  'soundpack:list-imported': command(none, ImportedSoundPackSchema.array()),
  'soundpack:import': command(none, ImportedSoundPackSchema.nullable()),
  'soundpack:delete-imported': command(text),
  'soundpack:open-folder': command(none),
  'soundpack:create-folder': command(text, ImportedSoundPackSchema.nullable()),
  'soundpack:list-available': command(PackCatalogListRequestSchema, PackCatalogItemSchema.array()),
  'soundpack:download': command(PackCatalogDownloadRequestSchema, ImportedSoundPackSchema.nullable()),
  'soundpack:get-active': command(
    none,
    z.object({ id: text, persisted: flag, updatedAt: number.nullish() }).nullable(),
  ),
  'soundpack:set-active': command(text),
  'theme:list': command(none, ThemeSchema.array()),
  'theme:get-active': command(none, ActiveThemeSchema.nullable()),
  'theme:set-active': command(text),
  /** The name of a theme with which pages kept ending; "" when there is none, or it was told already. */
  'theme:take-left-out': command(none, text),
  'theme:create-from-template': command(text.optional(), ThemeFolderSchema),
  'theme:import': command(none, ThemeSchema),
  'theme:delete': command(text),
  'theme:open-folder': command(text.optional(), ThemeFolderSchema),
  'theme:download': command(PackCatalogDownloadRequestSchema, ThemeSchema),
};

export const contentEvents = {
  'plugins:on-changed': PluginListSchema,
  'soundpack:on-download-progress': PackDownloadProgressSchema,
  'soundpack:on-active-changed': z.object({ id: text }),
  'theme:on-active-changed': ActiveThemeSchema.nullable(),
};
