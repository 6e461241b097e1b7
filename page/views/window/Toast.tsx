import { useMainStore } from '../../store';
import './window.css';

/** Mounted once in every window. The line is always there, since screen readers speak only what changes in it. */
export function Toast() {
  const text = useMainStore((state) => state.uiToast);
  return (
    <div className="yorn-toast-line" role="status">
      {text && <div className="yorn-toast">{text}</div>}
    </div>
  );
}
