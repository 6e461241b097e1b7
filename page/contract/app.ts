// The program itself: build, updater, news, reports, files and quitting.
import { z } from 'zod';
import { bytes, command, count, flag, none, number, positive, text } from './shapes';

export const AboutInfoSchema = z.object({
  version: text,
  buildTimestamp: count,
  channel: text.optional(),
  isPortable: flag.optional(),
  installAvailable: flag.optional(),
  productName: text.optional(),
  protocolVersion: text.optional(),
  buildIndex: count.optional(),
  buildType: z.enum(['debug', 'release']).optional(),
  shellVersion: text.optional(),
  webviewVersion: text.optional(),
  os: text.optional(),
  arch: text.optional(),
  packages: z.record(text.array()).optional(),
});
export type AboutInfo = z.infer<typeof AboutInfoSchema>;

export const UpdaterStatusSchema = z.object({
  phase: z.enum(['checking', 'available', 'upToDate', 'unavailable', 'downloading', 'ready', 'error', 'installing']),
  currentVersion: text,
  currentTimestamp: count,
  latestVersion: text.nullish(),
  latestTimestamp: count.nullish(),
  channel: text.optional(),
  message: text.nullish(),
  canUpdate: flag.optional(),
  releaseChannelEnabled: flag.optional(),
});
export type UpdaterStatus = z.infer<typeof UpdaterStatusSchema>;

export const UpdaterProgressSchema = z.object({ message: text, progress: number.min(0).max(1) });
export type UpdaterProgress = z.infer<typeof UpdaterProgressSchema>;

export const UpdaterLogSchema = z.object({ type: z.enum(['info', 'error']), message: text });
export type UpdaterLog = z.infer<typeof UpdaterLogSchema>;

export const UpdaterFinishSchema = z.object({ ok: flag, error: text.optional() });
export type UpdaterFinish = z.infer<typeof UpdaterFinishSchema>;

export const NativeModuleStatusSchema = z.object({
  connection: flag,
  dns: flag,
  ppt: flag,
  crashHandler: flag,
  portaudio: flag.optional(),
  connectionUsable: flag.optional(),
  audioUsable: flag.optional(),
  abi: number.optional(),
  path: text,
});

export const StatusNewsItemSchema = z.object({
  id: text,
  text,
  action: z.enum(['none', 'open-updater', 'open-external']).optional(),
  url: text.optional(),
});
export type StatusNewsItem = z.infer<typeof StatusNewsItemSchema>;

export const SendProblemReportSchema = z.object({
  description: text.trim().min(1).max(7000),
  email: text.trim().min(1).max(254),
  attachLogs: flag,
});

export const SendFeatureRequestSchema = z.object({
  title: text.trim().min(1).max(160),
  description: text.trim().min(1).max(7800),
  name: text.trim().max(80).default(''),
  email: text.trim().max(254).default(''),
});

export const FileDialogSchema = z.object({
  title: text,
  defaultPath: text.optional(),
  filters: z.object({ name: text, extensions: text.array() }).array().optional(),
});

export const AutostartSchema = z.object({ supported: flag, enabled: flag, startHidden: flag });

export const ClientLogFileSchema = z.object({
  name: text,
  size: count,
  modified: z.union([number, text]),
  current: flag,
});

export const ReportOutcomeSchema = z.object({
  ok: flag,
  files: text.array().optional(),
  error: text.nullish(),
  message: text.nullish(),
});

export const appCommands = {
  'app:get-version': command(none, text),
  'app:get-about-info': command(none, AboutInfoSchema),
  'app:get-changelog': command(z.enum(['de', 'en']), text),
  /** What a form has asked for, as long as the server has none of it. */
  'app:take-back': command(text, flag),
  'app:open-external': command(text),
  'app:flash-frame': command(none),
  'app:set-color-scheme': command(z.object({ scheme: z.enum(['light', 'dark']) })),
  'app:sync-talk-glow-color': command(z.object({ color: text })),
  'app:open-url-preview': command(text),
  'app:open-logs-folder': command(none),
  'app:log-renderer-error': command(
    z.object({ window: text, kind: text, message: text.max(500), stack: text.max(1500) }),
  ),
  'app:list-client-logs': command(none, z.object({ files: ClientLogFileSchema.array() })),
  'app:read-client-log': command(
    z.object({ name: text, maxLines: positive }),
    z.object({ name: text, size: count, lines: count, text, truncated: flag }),
  ),
  /** The end of each; of the one that is named, what stands before that byte. */
  'app:preview-problem-report-logs': command(
    z.object({ name: text, before: count }).optional(),
    z.object({ files: z.object({ name: text, content: text, from: count, size: count }).array() }),
  ),
  'app:send-problem-report': command(SendProblemReportSchema, ReportOutcomeSchema),
  'app:send-feature-request': command(SendFeatureRequestSchema, ReportOutcomeSchema),
  'app:show-open-dialog': command(
    FileDialogSchema.extend({ directory: flag.optional(), multiSelections: flag.optional() }),
    z.union([text, text.array()]).nullable(),
  ),
  'app:show-save-dialog': command(FileDialogSchema, text.nullable()),
  /** For a file that comes later, when another one may have taken that name. */
  'app:show-download-dialog': command(FileDialogSchema, z.object({ destinationPath: text, replaces: flag }).nullable()),
  'app:get-path': command(z.enum(['documents', 'temp', 'downloads']), text),
  /** Of a dragged file, so that the page can name it. */
  'app:get-path-of-address': command(text, text),
  'app:write-binary-file': command(
    z.union([z.object({ path: text, data: bytes }), z.object({ path: text, recording: text })]),
  ),
  'app:quit': command(none),
  'app:consume-startup-auto-connect': command(none, flag),
  'app:get-autostart': command(none, AutostartSchema),
  'app:set-autostart': command(AutostartSchema.partial(), AutostartSchema),
  'app:get-status-news': command(none, StatusNewsItemSchema.array()),
  'app:refresh-status-news': command(z.object({ lang: text }), StatusNewsItemSchema.array()),
  'app:get-system-locale': command(none, text),
  'app:sync-application-language': command(z.object({ language: text })),
  'app:confirm-quit': command(z.object({ quit: flag, tray: flag })),
  'app:install-from-portable': command(none),
  'native:get-status': command(none, NativeModuleStatusSchema),
  'native:smoke-test': command(none),
  'updater:check': command(none),
  'updater:refresh': command(none, UpdaterStatusSchema),
  'updater:download': command(none),
  'updater:install': command(none),
  'updater:get-channel': command(none, z.object({ channel: z.enum(['release', 'beta']), releaseChannelEnabled: flag })),
  'updater:set-channel': command(z.enum(['release', 'beta'])),
};

export const appEvents = {
  'app:on-application-language-changed': z.union([z.object({ language: text }), text]),
  'app:on-status-news-changed': StatusNewsItemSchema.array(),
  'app:on-quit-confirm': z.object({ restart: flag }).nullish(),
  'app:on-disconnect-wanted': z.object({ connectionId: text }),
  /** Whether the server has some of what a form has asked for. */
  'app:on-errand-sent': z.object({ errand: text, isSent: flag }),
  'updater:on-status': UpdaterStatusSchema,
  'updater:on-progress': UpdaterProgressSchema,
  'updater:on-log': UpdaterLogSchema,
  'updater:on-finish': UpdaterFinishSchema,
};

/** Until the back end says otherwise. */
export const UPDATE_RELEASE_CHANNEL_ENABLED = true;
