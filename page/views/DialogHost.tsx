import { useEffect, useState } from 'react';
import { closeWindow } from '../bridge';
import { mainStore, useMainStore } from '../store';
import { DIALOG_FLAGS, isStoreDialog, openDialogFromQuery } from '../store/dialogs';
import { queryOf, routeOf, useHash } from '../window/route';
import { DIALOGS } from './dialogs';
import { UnknownWindow } from './window/UnknownWindow';

function closeWithFlag(name: string): (() => void) | undefined {
  if (!isStoreDialog(name)) return;
  const flag = DIALOG_FLAGS[name];
  return useMainStore.subscribe((now, before) => before[flag] && !now[flag] && closeWindow());
}

/** A window that shows one of the dialogs: its route is "dialog/" and the dialog's name. */
export default function DialogHost() {
  const [route] = useState(routeOf);
  const name = route.slice('dialog/'.length);
  const dialog = DIALOGS.get(name);
  const hash = useHash();
  const [started, setStarted] = useState(false);
  const [opened, setOpened] = useState(false);

  useEffect(() => {
    if (dialog)
      void mainStore()
        .bootstrap({ followsTree: Boolean(dialog.readsTree) })
        .finally(() => setStarted(true));
    return closeWithFlag(name);
  }, [dialog, name]);

  useEffect(() => {
    if (!dialog || !started || routeOf(hash) !== route) return;
    if (isStoreDialog(name)) openDialogFromQuery(name, queryOf(hash));
    dialog.open?.(queryOf(hash));
    setOpened(true);
  }, [dialog, name, route, hash, started]);

  if (!dialog) return <UnknownWindow />;
  return <div className={`yorn-dialog-window yorn-dialog-${name}`}>{opened && <dialog.View />}</div>;
}
