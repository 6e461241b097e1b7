// Imported first: other modules read the storage while they load.
import { installBridge } from './bridge';
import { keepAim } from './lib/aim';
import { migrateLegacyKeys } from './lib/legacy-keys';
import { installMenuKey } from './lib/menu-key';
import { keepRepeatsTogether } from './lib/repeats';
import { keepSelectionInTexts } from './lib/text-selection';
import { installUndo } from './lib/undo';
import { drawDropDowns } from './ui/drop-downs';
import { installErrorReporting } from './window/renderer-errors';

installBridge();
migrateLegacyKeys();
installErrorReporting();
installMenuKey();
keepSelectionInTexts();
keepRepeatsTogether();
keepAim(document);
drawDropDowns();
installUndo();
