import './window.css';
import { useEscapeClosesWindow } from '../../window/use-window';

export function UnknownWindow() {
  useEscapeClosesWindow();
  return (
    <div className="yorn-window-unknown">
      <h1>Unbekanntes Fenster</h1>
    </div>
  );
}
