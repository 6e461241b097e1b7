// Which window this is.
import { isOrvaneAvailable } from '../bridge';

export const hasRoute = () => location.hash !== '';
export const isMainWindow = () => isOrvaneAvailable() && !hasRoute();
