import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n';
import { Button, classes, Notice, TwoLines } from '../../../ui';
import { PageIcon } from '../rows';

/** One installed extension, or one that is offered. */
export function ExtensionRow(props: {
  name: string;
  details: string;
  icon: string;
  imageUrl?: string | null;
  active?: boolean;
  problem?: string;
  children: ReactNode;
}) {
  const [missing, setMissing] = useState<string | null>();
  const picture = props.imageUrl !== missing && props.imageUrl;
  return (
    <li className={classes('extension', props.active && 'is-active')}>
      {picture ? (
        <img src={picture} alt="" onError={() => setMissing(picture)} />
      ) : (
        <PageIcon path={props.icon} size={28} />
      )}
      <TwoLines name={props.name}>{props.details}</TwoLines>
      {props.children}
      <Notice kind="warn">{props.problem}</Notice>
    </li>
  );
}

export function UninstallButton({ busy, onClick }: { busy: boolean; onClick(): void }) {
  return (
    <Button variant="quiet" disabled={busy} onClick={onClick}>
      {t('extensions.uninstall')}
    </Button>
  );
}
