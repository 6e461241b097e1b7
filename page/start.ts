// Imported first: other modules read the storage while they load.
import { installBridge } from './bridge';
import { migrateLegacyKeys } from './lib/legacy-keys';
import { installMenuKey } from './lib/menu-key';
import { keepSelectionInTexts } from './lib/text-selection';
import { installUndo } from './lib/undo';
import { drawDropDowns } from './ui/drop-downs';
import { keepAim } from './window/aim';
import { dropLettersWhileOpening } from './window/opening';
import { installErrorReporting } from './window/renderer-errors';
import { keepRepeatsTogether } from './window/repeats';
import { hasRoute } from './window/windows';

installBridge();
migrateLegacyKeys();
installErrorReporting();
installMenuKey();
keepSelectionInTexts();
keepRepeatsTogether();
keepAim();
drawDropDowns();
installUndo();
if (!hasRoute()) dropLettersWhileOpening();
