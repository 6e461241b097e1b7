import { useState } from 'react';
import type { DialogName } from '../window/dialogs';
import { routeOf, useOpening } from '../window/route';
import { DIALOGS } from './dialogs';
import { UnknownWindow } from './window/UnknownWindow';

/** What is chosen or typed there is meant for one person, bot or server: opened again, they begin anew. */
const ABOUT_SOMEBODY: readonly DialogName[] = ['admin-tool', 'bot-add-song', 'bot-manage', 'privilege-key-use'];

/** A window that shows one of the dialogs: its route is "dialog/" and the dialog's name. */
export default function DialogHost() {
  const [name] = useState(() => routeOf().slice('dialog/'.length) as DialogName);
  const { number } = useOpening();
  const View = Object.hasOwn(DIALOGS, name) && DIALOGS[name];
  if (!View) return <UnknownWindow />;
  return (
    <div className={`yorn-dialog-window yorn-dialog-${name}`}>
      <View key={ABOUT_SOMEBODY.includes(name) ? number : undefined} />
    </div>
  );
}
