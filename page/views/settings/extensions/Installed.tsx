import type { ReactNode } from 'react';
import { useI18n } from '../../../i18n';
import { Button, classes, TwoLines } from '../../../ui';
import { PageIcon } from '../rows';

/** One installed extension, or one that is offered. */
export function ExtensionRow(props: {
  name: string;
  details: string;
  icon: string;
  imageUrl?: string | null;
  active?: boolean;
  children: ReactNode;
}) {
  return (
    <li className={classes('extension', props.active && 'is-active')}>
      {props.imageUrl ? <img src={props.imageUrl} alt="" /> : <PageIcon path={props.icon} size={28} />}
      <TwoLines name={props.name}>{props.details}</TwoLines>
      {props.children}
    </li>
  );
}

export function UninstallButton({ busy, onClick }: { busy: boolean; onClick(): void }) {
  const { t } = useI18n();
  return (
    <Button variant="quiet" disabled={busy} onClick={onClick}>
      {t('extensions.uninstall')}
    </Button>
  );
}
