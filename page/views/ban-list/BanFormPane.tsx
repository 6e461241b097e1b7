import type { BanEntry } from '../../contract';
import { t } from '../../i18n';
import { MAX_REASON, sparingOwnAddress } from '../../store/moderation';
import { Form, FormButtons, Notice, Row, TextArea, TextField } from '../../ui';
import { type ConnectionCall, useServerPlace } from '../../window/connection';
import { giveUp, useForm } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { BanDuration } from '../shared/BanDuration';
import { PresetPicker } from '../shared/PresetPicker';
import { formOf, recordOf, RULES } from './bans';

interface Props {
  /** Nothing for a new one. */
  ban?: BanEntry;
  call: ConnectionCall;
  /** Ends with the server that the ban is for. */
  left: AbortSignal;
  onClose(): void;
  onSaved(): void;
}

export function BanFormPane({ ban, call, left, onClose, onSaved }: Props) {
  const stored = formOf(ban);
  const place = useServerPlace(['ban', ban?.banId, ban?.created]);
  const [form, setForm] = useForm(place, stored);
  const { busy, isSent, error, run, takeBack, leave } = useAction('', {
    holdsWindow: true,
    about: RULES.map((rule) => form[rule]).join(' '),
    place,
  });

  async function submit() {
    const saved = await run(async (asked) => {
      const record = recordOf(form);
      if (!record) throw new Error(t('banList.required'));
      const wanted = { ...record, ...asked };
      await sparingOwnAddress<unknown>(
        (more) =>
          ban
            ? call('connection:edit-ban', { banId: ban.banId, created: ban.created, ...wanted, ...more })
            : call('connection:add-ban', { ...wanted, ...more }),
        t('banList.ownAddress'),
        left,
      );
    });
    if (!saved) return;
    onSaved();
    await leave(onClose);
  }

  async function cancel() {
    if (!(await takeBack())) return;
    giveUp();
    await leave(onClose);
  }

  return (
    <Form className="yorn-stack" onSubmit={submit} onCancel={cancel}>
      <h2>{ban ? t('banList.editTitle', { id: ban.banId }) : t('banList.add')}</h2>
      <fieldset className="action-fields" disabled={busy}>
        {RULES.map((rule, index) => (
          <TextField
            key={rule}
            autoFocus={index === 0}
            className={rule === 'name' ? undefined : 'is-code'}
            label={t(`banList.field.${rule}`)}
            hint={rule === 'name' && t('banList.nameHint')}
            value={form[rule]}
            onChange={(text) => setForm({ [rule]: text })}
          />
        ))}
        <TextArea
          label={t('banList.columnReason')}
          rows={3}
          maxLength={MAX_REASON}
          counts
          value={form.reason}
          onChange={(reason) => setForm({ reason })}
        />
        <PresetPicker category="ban" onPick={(reason) => setForm({ reason })} />
        <BanDuration
          label={t('banList.columnDuration')}
          value={form.durationSeconds}
          onChange={(durationSeconds) => setForm({ durationSeconds })}
        />
      </fieldset>
      <Notice kind="error">{error}</Notice>
      <Row>
        <FormButtons
          label={ban ? t('common.save') : t('banList.ban')}
          busy={busy}
          isSent={isSent}
          danger={!ban}
          onCancel={cancel}
        />
      </Row>
    </Form>
  );
}
