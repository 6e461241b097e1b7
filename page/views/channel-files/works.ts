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

export const DOWNLOADING: Work = {
  icon: 'client-download',
  title: () => t('common.download'),
  one: (name) => t('channelFiles.downloadStatus', { name }),
  several: (count) => t('channelFiles.downloadedMultiple', { count }),
  failure: (name, error) => t('channelFiles.downloadFailed', { name, error }),
};
export const UPLOADING: Work = {
  icon: 'client-upload',
  title: () => t('common.upload'),
  one: (name) => t('channelFiles.uploadedSingle', { name }),
  several: (count) => t('channelFiles.uploadedMultiple', { count }),
  failure: (name, error) => t('channelFiles.uploadFailed', { name, error }),
};
export const DELETING: Work = {
  icon: 'client-delete',
  title: () => t('common.delete'),
  one: (name) => t('channelFiles.deletedSingle', { name }),
  several: (count) => t('channelFiles.deletedMultiple', { count }),
  failure: (name, error) => t('channelFiles.deleteFailed', { name, error }),
};
export const ADDING: Work = {
  icon: 'client-add',
  title: () => t('channelFiles.addToPlaylistTitle'),
  one: (name) => t('channelFiles.addedSingle', { name }),
  several: (count) => t('channelFiles.addedMultiple', { count }),
  failure: (name, error) => t('channelFiles.addFailed', { name, error }),
};
