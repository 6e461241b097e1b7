import './channel-description.css';
import { useLayoutEffect, useRef } from 'react';
import { cancelWindow, closeWindow, orvaneInvoke } from '../../bridge';
import type { Asked, ChannelDescriptionWindowState } from '../../contract';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { rewrite } from '../../lib/undo';
import { Button, EmptyState, FormButtons, IconButton, Notice, Spacer, WindowLayout } from '../../ui';
import { mayReplaceText } from '../../ui/confirm';
import { type ConnectionCall, useServerPlace, useWindowConnection } from '../../window/connection';
import { useForm } from '../../window/drafts';
import { useOpening } from '../../window/route';
import { useAction } from '../../window/use-action';
import { useLoader } from '../../window/use-loader';
import { useWindow, useOnFocus } from '../../window/use-window';
import { isStillMeant } from '../shared/meant-channel';
import { insert, type Selected, wrap } from './wrap';

/** A shade beside a colour that somebody may want: when it comes back, the picker was cancelled. */
const FIRST_COLOUR = '#3399fe';
const TAGS = [
  ['b', 'bold'],
  ['i', 'italic'],
  ['u', 'underline'],
] as const;

const clearPreview = () => orvaneInvoke('app:clear-channel-description-preview').catch(() => {});

async function cancel() {
  await clearPreview();
  await cancelWindow();
}

async function mayReplace(
  call: ConnectionCall,
  { mode, channelId, name, initialDescription }: ChannelDescriptionWindowState,
) {
  if (mode === 'form' || !channelId) return true;
  const now = await call('connection:get-channel-edit-details', { channelId, refresh: true }).catch(() => null);
  return (
    (await isStillMeant(name, now?.name, UNTIL_ANSWERED)) &&
    mayReplaceText(initialDescription, now?.description, UNTIL_ANSWERED)
  );
}

interface EditorProps {
  state: ChannelDescriptionWindowState;
  /** While the window learns what it was opened on anew. */
  loading: boolean;
}

function Editor({ state, loading }: EditorProps) {
  const { channelId, connectionId, mode, name, source } = state;
  const isInForm = mode === 'form';
  const about = isInForm ? ['form-description', channelId, channelId ? '' : name] : ['description', channelId, name];
  const place = useServerPlace(about);
  const [text, setText] = useForm(place, state.initialDescription);
  const { call, connected } = useWindowConnection();
  const { busy, isSent, error, run, leave } = useAction('', { holdsWindow: true, about: name, place });
  const field = useRef<HTMLTextAreaElement>(null);
  const toSelect = useRef<Selected>();
  const coloured = useRef<{ before: Selected; text: string }>();
  const hasPreview = state.showPreview && !isInForm && channelId !== undefined;

  useLayoutEffect(() => field.current!.focus(), []);
  // The colour picker has closed.
  useOnFocus(() => {
    if (coloured.current) field.current!.focus();
    coloured.current = undefined;
  });
  useLayoutEffect(() => {
    if (!toSelect.current) return;
    // The picker closes when what opened it loses the focus.
    if (!coloured.current) field.current!.focus();
    field.current!.setSelectionRange(toSelect.current.start, toSelect.current.end);
    toSelect.current = undefined;
  }, [text]);

  function selected(): Selected {
    const { selectionStart: start, selectionEnd: end } = field.current!;
    return { text, start, end };
  }

  function show(changed: Selected) {
    toSelect.current = changed;
    rewrite(field.current!, changed.text);
  }

  /** The picker tells each colour that is tried, and when it is cancelled the first one again. */
  function colour(value: string) {
    const before = coloured.current?.text === text ? coloured.current.before : selected();
    const after = value === FIRST_COLOUR ? before : wrap(before, `[color=${value}]`, '[/color]');
    coloured.current = { before, text: after.text };
    show(after);
  }

  /** Whether the form that asked for the text has taken it: then the program closes this window before it answers. */
  const giveToForm = async () =>
    (await orvaneInvoke('app:apply-channel-description', { description: text, source, channelId })).ok;

  /** False when the user would rather keep what somebody else has written. */
  async function save(asked: Asked): Promise<boolean> {
    if (!channelId) throw new Error(isInForm ? t('channelDescription.formGone') : 'channelId required');
    if (!(await mayReplace(call, state))) return false;
    await call('connection:edit-channel', { channelId, description: text, ...asked });
    await clearPreview();
    return true;
  }

  async function submit() {
    const isSaved = await run(async (asked) => !(isInForm && (await giveToForm())) && save(asked));
    if (isSaved) await leave();
  }

  const preview = () =>
    orvaneInvoke('app:preview-channel-description', {
      channelId: channelId!,
      description: text,
      ...(connectionId && { connectionId }),
    }).catch(() => {});

  return (
    <WindowLayout
      className="description-editor"
      onSubmit={submit}
      header={
        <div className="yorn-row" role="toolbar" aria-label={t('channelDescription.formatting')}>
          {TAGS.map(([tag, name]) => (
            <IconButton
              key={tag}
              label={t(`channelDescription.${name}`)}
              disabled={busy}
              onClick={() => show(wrap(selected(), `[${tag}]`, `[/${tag}]`))}
            >
              <span className={`is-${name}`}>{tag.toUpperCase()}</span>
            </IconButton>
          ))}
          <input
            type="color"
            title={t('channelDescription.color')}
            aria-label={t('channelDescription.color')}
            defaultValue={FIRST_COLOUR}
            disabled={busy}
            onClick={({ currentTarget }) => void (currentTarget.value = FIRST_COLOUR)}
            onChange={({ target }) => colour(target.value)}
          />
          <IconButton
            label={t('channelDescription.rule')}
            disabled={busy}
            onClick={() => show(insert(selected(), '[hr]'))}
          >
            —
          </IconButton>
        </div>
      }
      footer={
        <>
          {hasPreview && (
            <Button disabled={busy} onClick={preview}>
              {t('channelDescription.preview')}
            </Button>
          )}
          <Spacer />
          <FormButtons
            label={t(busy ? 'channelDescription.applying' : 'common.apply')}
            busy={busy}
            isSent={isSent}
            ready={!loading && (isInForm || connected)}
            onCancel={cancel}
          />
        </>
      }
    >
      <textarea
        ref={field}
        className="yorn-input"
        aria-label={t('channelDescription.title')}
        disabled={busy}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Notice kind="error">{error}</Notice>
      {hasPreview && <span className="yorn-hint">{t('channelDescription.previewHint')}</span>}
    </WindowLayout>
  );
}

export default function DescriptionWindow() {
  useWindow(t('channelDescription.title'), cancel);
  const opening = useOpening();
  const { data, error, loading } = useLoader(() => orvaneInvoke('app:get-channel-description-window-state'), [opening]);
  const last = useRef(data);
  if (!loading) last.current = data;
  const state = last.current;
  if (state) {
    // Opened again for the same text, it keeps what was typed.
    const { connectionId, channelId, mode, initialDescription } = state;
    const key = JSON.stringify([connectionId, channelId, mode, initialDescription]);
    return <Editor key={key} state={state} loading={loading} />;
  }
  if (loading) return null;
  return (
    <EmptyState title={error || 'missing-state'}>
      <Button onClick={closeWindow}>{t('common.close')}</Button>
    </EmptyState>
  );
}
