// Which window this is.
import { isOrvaneAvailable } from '../bridge';
import { routeOf } from './route';

export const hasRoute = () => location.hash !== '';
export const isMainWindow = () => isOrvaneAvailable() && !hasRoute();
/** Only these two have the dialogs about clients and channels, and all the hotkeys. */
export const hasChannelTree = () => !hasRoute() || routeOf().startsWith('channel-tree');
