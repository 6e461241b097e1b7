import { wrapping } from '../../lib/wrapping';
import { useMainStore } from '../../store';
import { classes } from '../../ui';
import './window.css';

/** Mounted once in every window. The line is always there, since screen readers speak only what changes in it. */
export function Toast() {
  const text = useMainStore((state) => state.uiToast);
  return (
    <div className="yorn-toast-line" role="status">
      {text && <div className={classes('yorn-toast', wrapping(text))}>{text}</div>}
    </div>
  );
}
