// Imported first: other modules read the storage while they load.
import { installBridge } from './bridge';
import { migrateLegacyKeys } from './services/legacy-keys';
import { installMenuKey } from './services/menu-key';
import { installErrorReporting } from './services/renderer-errors';

installBridge();
migrateLegacyKeys();
installErrorReporting();
installMenuKey();
