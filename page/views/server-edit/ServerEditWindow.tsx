import './server-edit.css';
import { useEffect, useState } from 'react';
import { cancelWindow, closeWindow, orvaneSend } from '../../bridge';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { mayReplaceText } from '../../ui/confirm';
import { useServerDraft, type WindowConnection } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { GroupSelect } from '../shared/GroupSelect';
import { IconPicker } from '../shared/IconPicker';
import { ServerNicknames } from '../shared/ServerNicknames';
import { Unsaved } from '../shared/Unsaved';
import { type Field, LABELS, type Properties, type Section, TABS, type TabName } from './fields';

const SIZE = { width: 820, height: 560 };

interface FieldProps {
  field: Field;
  value: Properties;
  onChange(change: Partial<Properties>): void;
}

function Property({ field, value, onChange }: FieldProps) {
  const label = t(`serverEdit.${field.label}`);
  if ('text' in field) {
    const TextControl = field.lines ? ui.TextArea : ui.TextField;
    return (
      <TextControl
        label={label}
        {...(field.lines && { rows: field.lines })}
        value={value[field.text] ?? ''}
        onChange={(text: string) => onChange({ [field.text]: text })}
      />
    );
  }
  if ('number' in field) {
    const { number, label: _, unit, hint, ...rules } = field;
    return (
      <ui.NumberField
        label={label}
        {...rules}
        unit={unit && t(unit)}
        hint={hint && t(hint)}
        value={value[number]}
        onChange={(next) => onChange({ [number]: next })}
      />
    );
  }
  if ('choice' in field)
    return (
      <ui.Select
        label={label}
        options={field.options.map((option, index) => ({ value: String(index), label: t(`serverEdit.${option}`) }))}
        value={String(value[field.choice])}
        onChange={(index) => onChange({ [field.choice]: Number(index) })}
      />
    );
  if ('group' in field)
    return (
      <GroupSelect
        label={label}
        kind={field.kind}
        value={value[field.group]}
        onChange={(group) => onChange({ [field.group]: group })}
      />
    );
  return (
    <ui.Checkbox
      label={label}
      checked={value[field.flag]}
      onChange={(checked) => onChange({ [field.flag]: checked })}
    />
  );
}

export default function ServerEditWindow() {
  useWindow(t('serverEdit.windowTitle'));
  const loaded = useConnectionLoader(async (call) => {
    const properties = await call('connection:get-editable-server-properties');
    if (!properties) throw new Error(t('serverEdit.propertiesUnavailable'));
    return { ...properties, virtualserver_password: '' };
  });
  const ready = loaded.data !== undefined || loaded.error !== '';
  useEffect(() => {
    if (ready) orvaneSend('app:resize-current-window', SIZE);
  }, [ready]);
  useEffect(() => {
    document.documentElement.classList.add('server-edit-page');
    return () => document.documentElement.classList.remove('server-edit-page');
  }, []);

  if (loaded.data) return <Editor properties={loaded.data} connection={loaded.connection} />;
  return (
    <ui.EmptyState title={loaded.error || t('common.loading')}>
      <ui.Row>
        {loaded.error && <ui.Button onClick={loaded.reload}>{t('common.refresh')}</ui.Button>}
        <ui.Button onClick={closeWindow}>{t('common.cancel')}</ui.Button>
      </ui.Row>
    </ui.EmptyState>
  );
}

function Editor({ properties, connection }: { properties: Properties; connection: WindowConnection }) {
  const [tab, setTab] = useState<TabName>('general');
  const draft = useServerDraft(['server'], properties);
  const { call, connected } = connection;
  const { busy, isSent, error, run, leave } = useAction('', { holdsWindow: true, place: draft.place });
  const { receive, value, set } = draft;
  useEffect(() => receive(properties), [receive, properties]);
  const { changed } = draft;

  /** Only the long texts: of a number or a switch nobody minds who was last. */
  async function mayReplace(sent: Partial<Properties>): Promise<boolean> {
    const now = await call('connection:get-editable-server-properties').catch(() => null);
    for (const name of ['virtualserver_welcomemessage', 'virtualserver_hostmessage'] as const)
      if (now && name in sent && !(await mayReplaceText(draft.before[name], now[name], connection.left))) return false;
    return true;
  }

  const save = () =>
    run(async (asked) => {
      if (!changed) return true;
      const sent = draft.changes;
      const { virtualserver_password: password, ...others } = sent;
      if (password === null) throw new Error(t('common.passwordNotKept'));
      if (!(await mayReplace(sent))) return false;
      const changes = { ...others, ...(password && { virtualserver_password: password }) };
      await call('connection:edit-server', { ...changes, ...asked });
      draft.saved(sent);
      return true;
    });

  async function saveAndClose() {
    if (await save()) await leave();
  }

  return (
    <ui.WindowLayout
      onSubmit={saveAndClose}
      header={
        <ui.Tabs
          label={t('serverEdit.windowTitle')}
          value={tab}
          onChange={setTab}
          tabs={(Object.keys(TABS) as TabName[]).map((id) => ({ id, label: t(`serverEdit.tab.${id}`) }))}
        />
      }
      footer={
        <>
          <Unsaved fields={Object.keys(draft.changes).map((name) => t(LABELS[name as keyof Properties]))} />
          <ui.Spacer />
          <ui.FormButtons label={t('common.ok')} busy={busy} isSent={isSent} ready={connected} onCancel={cancelWindow}>
            <ui.Button disabled={busy || !connected || !changed} onClick={save}>
              {t('common.apply')}
            </ui.Button>
          </ui.FormButtons>
        </>
      }
    >
      <ui.Notice kind="error">{error}</ui.Notice>
      <fieldset className="yorn-stack" disabled={busy}>
        {/* It stays while other tabs show: the icon window answers later. */}
        <ui.Card hidden={tab !== 'general'}>
          <ui.Row>
            <ui.TextField
              autoFocus
              name="name"
              label={t('serverEdit.field.serverName')}
              maxLength={64}
              value={value.virtualserver_name}
              onChange={(virtualserver_name) => set({ virtualserver_name })}
            />
            <IconPicker
              source="server-edit"
              iconId={value.virtualserver_icon_id}
              serverUniqueId={properties.virtualserver_unique_identifier}
              onChange={(virtualserver_icon_id) => set({ virtualserver_icon_id })}
            />
          </ui.Row>
          <ui.TextField
            type="password"
            label={t('serverEdit.field.password')}
            placeholder={t('serverEdit.field.passwordPlaceholder')}
            value={value.virtualserver_password}
            onChange={(virtualserver_password) => set({ virtualserver_password })}
          />
          <ServerNicknames readOnly />
        </ui.Card>
        <div key={tab} className="server-edit-sections">
          {TABS[tab].map(({ title, fields }: Section, index) => (
            <ui.Card key={index} title={title && t(`serverEdit.section.${title}`)}>
              {fields.map((field) => (
                <Property key={field.label} {...{ field, value }} onChange={set} />
              ))}
            </ui.Card>
          ))}
        </div>
      </fieldset>
    </ui.WindowLayout>
  );
}
