import './window.css';
import { t } from '../../i18n';
import { useEscapeClosesWindow } from '../../window/use-window';

export function UnknownWindow() {
  useEscapeClosesWindow();
  return (
    <div className="yorn-window-unknown">
      <h1>{t('windowError.unknown')}</h1>
    </div>
  );
}
