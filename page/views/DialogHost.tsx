import { useState } from 'react';
import type { DialogName } from '../window/dialogs';
import { routeOf } from '../window/route';
import { DIALOGS } from './dialogs';
import { UnknownWindow } from './window/UnknownWindow';

/** A window that shows one of the dialogs: its route is "dialog/" and the dialog's name. */
export default function DialogHost() {
  const [name] = useState(() => routeOf().slice('dialog/'.length) as DialogName);
  const View = Object.hasOwn(DIALOGS, name) && DIALOGS[name];
  if (!View) return <UnknownWindow />;
  return (
    <div className={`yorn-dialog-window yorn-dialog-${name}`}>
      <View />
    </div>
  );
}
