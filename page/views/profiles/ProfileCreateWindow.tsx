import './profiles.css';
import { cancelWindow, orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { FormButtons, TextField, WindowLayout } from '../../ui';
import { draftPlace, useForm } from '../../window/drafts';
import { tell } from '../../window/tell';
import { useSending } from '../../window/use-sending';
import { useRoomForForm, useWindow } from '../../window/use-window';
import { Monogram } from '../shared/Monogram';
import { IDENTITY_CREATED } from './profile-list';

const PLACE = draftPlace(null, 'profile');

export default function ProfileCreateWindow() {
  useWindow(t('profileCreate.windowTitle'));
  const [name, setName] = useForm<string>(PLACE, '');
  const { busy, error, setError, send } = useSending({ place: PLACE, about: name });
  useRoomForForm(error);

  function create() {
    if (!name.trim()) setError(t('profileCreate.nameRequired'));
    else void send(async () => tell(IDENTITY_CREATED, (await orvaneInvoke('identity:create', name.trim())).id));
  }

  return (
    <WindowLayout
      className="profile-create"
      onSubmit={create}
      footer={<FormButtons label={t('common.create')} busy={busy} onCancel={cancelWindow} />}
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
