import './server-nicknames.css';
import { type FormEvent, useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { ServerNicknameEntry, ServerNicknameListResult, ServerNicknameTargetType } from '../../contract';
import { t } from '../../i18n';
import { DEFAULT_PORT } from '../../lib/address';
import { Badge, Button, IconButton, Notice, onFirstClick, Row, Select, Spacer, TextField, TwoLines } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { writtenDate } from '../../ui/texts';
import { useAction } from '../../window/use-action';

interface Draft {
  id?: number;
  nickname: string;
  targetType: ServerNicknameTargetType;
  host: string;
  port: string;
}

const EMPTY: Draft = { nickname: '', targetType: 'domain', host: '', port: DEFAULT_PORT };
const NOTHING: ServerNicknameListResult = { items: [], max: 5, expiryDays: 30 };

/** The short names of the forum account that lead to a server. */
export function ServerNicknames({ readOnly = false }: { readOnly?: boolean }) {
  const [list, setList] = useState(NOTHING);
  const [loggedIn, setLoggedIn] = useState(true);
  const [draft, setDraft] = useState(EMPTY);
  const { busy, error, setError, run } = useAction();

  async function load() {
    setList((known) => ({ ...known, items: [] }));
    const identity = await orvaneInvoke('forum:get-identity');
    setLoggedIn(!!identity);
    // Without that service the answer is empty.
    if (identity) setList({ ...NOTHING, ...(await orvaneInvoke('server-nicknames:list')) });
  }
  // eslint-disable-next-line react-hooks/exhaustive-deps
  useEffect(() => void run(load), []);

  /** What was changed stays changed, also when the new list hasn't come with the answer. */
  const show = async (changed: ServerNicknameListResult | null) =>
    setList(changed ?? { ...NOTHING, ...(await orvaneInvoke('server-nicknames:list')) });

  function save(event: FormEvent) {
    event.preventDefault();
    event.stopPropagation();
    const { id, targetType } = draft;
    const [nickname, host] = [draft.nickname.trim(), draft.host.trim()];
    const port = Number(draft.port) || Number(DEFAULT_PORT);
    if (!nickname || !host || port < 1) return setError(t('serverNicknames.requiredFields'));
    const entry = { nickname, targetType, host, port };
    void run(async () => {
      const changed = await (id === undefined
        ? orvaneInvoke('server-nicknames:create', entry)
        : orvaneInvoke('server-nicknames:update', { id, ...entry }));
      setDraft(EMPTY);
      await show(changed);
    });
  }

  const remove = ({ id }: ServerNicknameEntry) =>
    run(async () => {
      const changed = await orvaneInvoke('server-nicknames:delete', { id });
      if (draft.id === id) setDraft(EMPTY);
      await show(changed);
    });

  function details({ host, port, targetType, expiresAt }: ServerNicknameEntry): string {
    const until = expiresAt && new Date(expiresAt);
    const date = until && (Number.isNaN(Number(until)) ? expiresAt : writtenDate(until, 'numericDate'));
    return [`${host}:${port}`, targetType === 'ip' && t('serverNicknames.ip'), date && t('common.until', { date })]
      .filter(Boolean)
      .join(' · ');
  }

  const text = (name: string) => t(`serverNicknames.${name}${readOnly ? 'ReadOnly' : ''}`);
  const change = (part: Partial<Draft>) => setDraft({ ...draft, ...part });
  return (
    <div className="server-nicknames yorn-stack">
      <Row>
        <SpriteIcon id="client-server_green" />
        <strong>{t('serverNicknames.title')}</strong>
        {loggedIn && <Badge>{`${list.items.length}/${list.max}`}</Badge>}
        {loggedIn && !readOnly && (
          <span className="yorn-hint">{t('serverNicknames.expiryDays', { days: list.expiryDays })}</span>
        )}
        <Spacer />
        {loggedIn && (
          <IconButton label={t('common.refresh')} disabled={busy} onClick={() => run(load)}>
            ↻
          </IconButton>
        )}
      </Row>
      {!loggedIn && <p className="yorn-hint">{text('loginRequired')}</p>}
      {loggedIn && list.items.length === 0 && !error && (
        <p className="yorn-hint">{busy ? t('common.loading') : text('empty')}</p>
      )}
      {list.items.map((item) => (
        <Row key={item.id}>
          <TwoLines name={item.nickname}>{details(item)}</TwoLines>
          <Spacer />
          {!readOnly && (
            <>
              <Button disabled={busy} onClick={() => setDraft({ ...item, port: String(item.port) })}>
                {t('common.edit')}
              </Button>
              <Button disabled={busy} onClick={onFirstClick(() => remove(item))}>
                {t('common.delete')}
              </Button>
            </>
          )}
        </Row>
      ))}
      {loggedIn && !readOnly && (
        <form onSubmit={save}>
          <fieldset disabled={busy}>
            <TextField
              label={t('common.nickname')}
              placeholder={t('serverNicknames.nicknamePlaceholder')}
              value={draft.nickname}
              onChange={(nickname) => change({ nickname })}
            />
            <Select<ServerNicknameTargetType>
              label={t('common.type')}
              value={draft.targetType}
              options={[
                { value: 'domain', label: t('serverNicknames.domain') },
                { value: 'ip', label: t('serverNicknames.ip') },
              ]}
              onChange={(targetType) => change({ targetType })}
            />
            <TextField
              label={t('common.host')}
              placeholder={t('serverNicknames.hostPlaceholder')}
              value={draft.host}
              onChange={(host) => change({ host })}
            />
            <TextField
              label={t('common.port')}
              type="number"
              min={1}
              max={65535}
              value={draft.port}
              onChange={(port) => change({ port })}
            />
            <Button type="submit" variant="primary">
              {t(draft.id === undefined ? 'serverNicknames.create' : 'common.save')}
            </Button>
            {draft.id !== undefined && <Button onClick={() => setDraft(EMPTY)}>{t('common.new')}</Button>}
          </fieldset>
        </form>
      )}
      <Notice kind="error">{error}</Notice>
    </div>
  );
}
