import './window.css';
import { useI18n } from '../../i18n';
import { useEscapeClosesWindow } from '../../window/use-window';

export function UnknownWindow() {
  const { t } = useI18n();
  useEscapeClosesWindow();
  return (
    <div className="yorn-window-unknown">
      <h1>{t('windowError.unknown')}</h1>
    </div>
  );
}
