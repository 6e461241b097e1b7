import { useState } from 'react';
import { useI18n } from '../../i18n';
import { Button, Form } from '../../ui';
import { LONGEST_NAME, validName } from './entries';

interface Props {
  busy: boolean;
  onCreate(name: string): unknown;
  onCancel(): void;
}

export function NewFolderField({ busy, onCreate, onCancel }: Props) {
  const { t } = useI18n();
  const [name, setName] = useState(t('channelFiles.newFolder'));
  return (
    <Form className="file-tools" onSubmit={() => onCreate(name)} onCancel={onCancel}>
      <input
        className="yorn-input"
        aria-label={t('channelFiles.newFolder')}
        spellCheck={false}
        autoFocus
        maxLength={LONGEST_NAME}
        disabled={busy}
        value={name}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value.replace(/[/\\]/g, ''))}
      />
      <Button type="submit" variant="primary" disabled={busy || !validName(name)}>
        {t('common.create')}
      </Button>
      <Button disabled={busy} onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </Form>
  );
}
