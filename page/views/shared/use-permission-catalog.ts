import { useConnectionEvent } from '../../window/connection';
import { useConnectionLoader } from '../../window/use-loader';

/** The catalog that is shown first may be another server's; the right one is there when the own permissions change. */
export function usePermissionCatalog() {
  const catalog = useConnectionLoader((call) => call('permissions:get-catalog'));
  useConnectionEvent('permissions:on-own-changed', () => void catalog.reload());
  return catalog;
}
