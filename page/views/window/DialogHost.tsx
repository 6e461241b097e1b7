import { useEffect, useState } from 'react';
import { queryOf, routeOf, useHash } from '../../services/route';
import { DIALOGS } from '../dialogs';
import { UnknownWindow } from './UnknownWindow';

/** A window that shows one of the dialogs: its route is "dialog/" and the dialog's name. */
export default function DialogHost() {
  const [route] = useState(routeOf);
  const name = route.slice('dialog/'.length);
  const dialog = DIALOGS.get(name);
  const hash = useHash();
  const [opened, setOpened] = useState(false);

  useEffect(() => {
    if (!dialog || routeOf(hash) !== route) return;
    dialog.open?.(queryOf(hash));
    setOpened(true);
  }, [dialog, route, hash]);

  if (!dialog) return <UnknownWindow />;
  return <div className={`yorn-dialog-window yorn-dialog-${name}`}>{opened && <dialog.View />}</div>;
}
