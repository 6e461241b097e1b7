import './profiles.css';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { FormButtons, TextField, WindowLayout } from '../../ui';
import { draftPlace, useKeptText } from '../../window/drafts';
import { tell } from '../../window/tell';
import { useAction } from '../../window/use-action';
import { useRoomForForm, useWindow } from '../../window/use-window';
import { Monogram } from '../shared/Monogram';
import { IDENTITY_CREATED } from './profile-list';

export default function ProfileCreateWindow() {
  const { t } = useI18n();
  useWindow(t('profileCreate.windowTitle'));
  const { busy, error, setError, run } = useAction();
  const [name, setName] = useKeptText(draftPlace('', 'profile'));
  useRoomForForm(error);

  function close() {
    setName('');
    return closeWindow();
  }

  function create() {
    if (!name.trim()) setError(t('profileCreate.nameRequired'));
    else if (!busy)
      void run(async () => {
        tell(IDENTITY_CREATED, (await orvaneInvoke('identity:create', name.trim())).id);
        await close();
      });
  }

  return (
    <WindowLayout
      className="profile-create"
      onSubmit={create}
      footer={<FormButtons label={t('common.create')} busy={busy} onCancel={close} />}
    >
      <header className="profile-header">
        <Monogram letters={[...name.trim()][0]?.toUpperCase() ?? '+'} large />
        <div>
          <h2>{t('profileCreate.identityHeading')}</h2>
          <p className="yorn-hint">{t('profileCreate.description')}</p>
        </div>
      </header>
      <TextField
        autoFocus
        label={t('common.name')}
        placeholder={t('profileCreate.namePlaceholder')}
        hint={t('profileCreate.displayNameHint')}
        error={error}
        readOnly={busy}
        value={name}
        onChange={setName}
      />
    </WindowLayout>
  );
}
