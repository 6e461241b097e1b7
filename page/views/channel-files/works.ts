// What can be done to several files, and what the user reads of it.
import { t } from '../../i18n';

export interface Work {
  icon: string;
  title(): string;
  /** Of one that went well, of several, and of one that failed. */
  one(name: string): string;
  several(count: number): string;
  failure(name: string, error: string): string;
}

/** With the ends of their texts' keys. */
const work = (name: string, title: string, one: string, several: string): Work => ({
  icon: `client-${name}`,
  title: () => t(title),
  one: (file) => t(`channelFiles.${one}`, { name: file }),
  several: (count) => t(`channelFiles.${several}`, { count }),
  failure: (file, error) => t(`channelFiles.${name}Failed`, { name: file, error }),
});

export const DOWNLOADING = work('download', 'common.download', 'downloadStatus', 'downloadedMultiple');
export const UPLOADING = work('upload', 'common.upload', 'uploadedSingle', 'uploadedMultiple');
export const DELETING = work('delete', 'common.delete', 'deletedSingle', 'deletedMultiple');
export const ADDING = work('add', 'channelFiles.addToPlaylistTitle', 'addedSingle', 'addedMultiple');
