// Where this build's maker is to be found. The back end embeds the same file.
import { addresses } from '../../resources/build.json';

export const ADDRESSES = { ...addresses, privacy: `${addresses.website}/datenschutz` };
