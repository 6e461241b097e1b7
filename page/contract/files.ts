// Channel files, icons and avatars.
import { z } from 'zod';
import { bytes, command, count, filled, flag, integer, none, number, ofConnection, positive, text } from './shapes';

export const ChannelFileEntrySchema = z.object({
  name: text,
  size: count.default(0),
  type: z.enum(['file', 'directory']).default('file'),
  path: text.default('/'),
  datetime: count.optional(),
});
export type ChannelFileEntry = z.infer<typeof ChannelFileEntrySchema>;

export const ListChannelFilesRequestSchema = z.object({
  channelId: filled,
  path: text.default('/'),
  password: text.optional(),
});

export const DeleteChannelFileRequestSchema = ListChannelFilesRequestSchema.extend({ name: filled });

export const DownloadChannelFileRequestSchema = DeleteChannelFileRequestSchema.extend({
  destinationPath: filled,
  /** As the user has agreed. Else it gets a name of its own beside a file that is there when it comes. */
  replaces: flag.default(true),
});

export const RenameChannelFileRequestSchema = DeleteChannelFileRequestSchema.extend({ newName: filled.max(128) });

export const CreateChannelFolderRequestSchema = ListChannelFilesRequestSchema.extend({ name: filled.max(128) });

const uploadTo = ListChannelFilesRequestSchema.extend({
  /** Else the server refuses a name that is taken. */
  replaces: flag.default(true),
});

/** A local file, or the contents of one that was dropped on a window. */
export const UploadChannelFileRequestSchema = z.union([
  uploadTo.extend({ sourcePath: filled }),
  uploadTo.extend({ name: filled, data: bytes }),
]);

export const FileTransferProgressSchema = z.object({
  id: integer,
  direction: z.enum(['upload', 'download']),
  name: text,
  path: text.default('/'),
  bytesTransferred: number.min(0),
  totalBytes: number.min(0),
  percent: number.min(0).max(100),
  status: z.enum(['running', 'finished', 'error']),
  error: text.optional(),
  fileIndex: positive.optional(),
  fileCount: positive.optional(),
});
export type FileTransferProgress = z.infer<typeof FileTransferProgressSchema>;

export const RemoteIconInfoSchema = z.object({ iconId: count, serverUniqueId: text });

export const RemoteIconResultSchema = z.object({
  status: z.enum(['empty', 'loaded', 'error']),
  url: text.optional(),
  spriteId: text.optional(),
  errorMessage: text.optional(),
  /** Another try may succeed at once. */
  passing: z.boolean().optional(),
});
export type RemoteIconResult = z.infer<typeof RemoteIconResultSchema>;

export const ServerIconEntrySchema = z.object({ id: count, size: count.optional() });

export const ServerIconListSchema = z.object({ serverUniqueId: text, icons: ServerIconEntrySchema.array() });

export const DeleteServerIconRequestSchema = z.object({ iconId: positive });

export const UploadServerIconRequestSchema = z.object({ path: filled });

export const UploadServerIconResultSchema = z.object({ iconId: positive });

export const IconPickedSchema = z.object({ iconId: count, source: filled.optional() });

export const IconCacheChangedSchema = z.object({ iconId: count, action: z.enum(['uploaded', 'deleted']) });

export const ResolveAvatarRequestSchema = z.object({ uniqueId: filled, avatarHash: text.optional() });

export const UploadAvatarRequestSchema = z.object({ filePath: filled });

export const UploadAvatarResponseSchema = z.object({ avatarHash: text, avatarUrl: text });

export const filesCommands = {
  'connection:list-channel-files': command(ListChannelFilesRequestSchema, ChannelFileEntrySchema.array()),
  'connection:download-channel-file': command(DownloadChannelFileRequestSchema),
  'connection:upload-channel-file': command(UploadChannelFileRequestSchema),
  'connection:delete-channel-file': command(DeleteChannelFileRequestSchema),
  'connection:create-channel-folder': command(CreateChannelFolderRequestSchema),
  'connection:rename-channel-file': command(RenameChannelFileRequestSchema),
  'connection:resolve-avatar': command(ResolveAvatarRequestSchema, z.object({ status: text, url: text.nullish() })),
  'connection:upload-avatar': command(UploadAvatarRequestSchema, UploadAvatarResponseSchema),
  'connection:delete-avatar': command(none),
  'icons:resolve': command(RemoteIconInfoSchema, RemoteIconResultSchema),
  'icons:list': command(none, ServerIconListSchema),
  'icons:delete': command(DeleteServerIconRequestSchema),
  'icons:upload': command(UploadServerIconRequestSchema, UploadServerIconResultSchema),
  'icons:pick': command(IconPickedSchema),
  'pictures:are-withheld': command(none, flag),
  'pictures:show': command(none),
};

export const filesEvents = {
  'connection:on-file-transfer-progress': FileTransferProgressSchema.extend(ofConnection),
  'icons:on-picked': IconPickedSchema,
  'icons:on-changed': IconCacheChangedSchema,
};
