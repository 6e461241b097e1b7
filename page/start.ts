// Imported first: other modules read the storage while they load.
import { installBridge } from './bridge';
import { keepDoubleClicksTogether } from './lib/double-clicks';
import { keepDropDownsInPlace } from './lib/drop-downs';
import { migrateLegacyKeys } from './lib/legacy-keys';
import { installMenuKey } from './lib/menu-key';
import { keepSelectionInTexts } from './lib/text-selection';
import { installUndo } from './lib/undo';
import { installErrorReporting } from './window/renderer-errors';

installBridge();
migrateLegacyKeys();
installErrorReporting();
installMenuKey();
keepSelectionInTexts();
keepDoubleClicksTogether();
keepDropDownsInPlace();
installUndo();
