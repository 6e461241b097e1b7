import './contacts.css';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import * as book from '../../services/contacts/contacts';
import { lastSeenText } from '../../services/contacts/rules';
import { DRAGGED_CLIENT, findNode, hasFlag, isClientNode, nicknameOf, uniqueIdOf } from '../../services/tree/nodes';
import { pushLocalEvent } from '../../store/event-log';
import { CONTACT_MUTED, CONTACTS_LOOKED_AT } from '../../store/told';
import * as ui from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { useDropTarget } from '../../ui/use-drop-target';
import { useDialogParams } from '../../window/dialogs';
import { tell } from '../../window/tell';
import { useAction } from '../../window/use-action';
import { useLoader } from '../../window/use-loader';
import { useOnFocus, useWindow } from '../../window/use-window';
import { Monogram } from '../shared/Monogram';
import { ContactDetail, STATUS_BADGES } from './ContactDetail';
import { DisplayChoice, RuleCards, StatusCard } from './controls';
import { type Filter, listed, nameOf, serverFor, STATUSES } from './order';

const RENEWED = { everyMs: 2000 };

function Defaults() {
  const { t } = useI18n();
  const value = useSyncExternalStore(book.subscribeContacts, book.getDefaults);
  const change = (changed: Partial<book.ContactDefaults>) => book.setDefaults({ ...value, ...changed });
  return (
    <>
      <h2>{t('contacts.defaults')}</h2>
      <span className="yorn-hint">{t('contacts.defaultsHint')}</span>
      <StatusCard value={value} onChange={change} />
      <ui.Card title={t('contacts.display')}>
        <DisplayChoice value={value} onChange={change} />
      </ui.Card>
      <RuleCards value={value} onChange={change} />
    </>
  );
}

export default function ContactsWindow() {
  const { t } = useI18n();
  useWindow(t('contacts.title'));
  const opened = useDialogParams('contacts');
  const contacts = book.useContactBook();
  // On all servers. Their trees would be too much for that: large ones come ten times a second.
  const listPresence = () => orvaneInvoke('connection:list-presence', { uniqueIds: [...contacts.keys()] });
  const { data: servers = [], reload } = useLoader(listPresence, [], RENEWED);
  const online = new Set(servers.flatMap(({ uniqueIds }) => uniqueIds));
  useEffect(() => void reload(), [contacts.size, reload]);
  const [filter, setFilter] = useState<Filter>('all');
  const [search, setSearch] = useState('');
  const [selectedId, select] = useState<string>();
  const [showsDefaults, setShowsDefaults] = useState(false);
  const [notice, setNotice] = useState('');
  const { busy, run } = useAction();

  useEffect(() => {
    setShowsDefaults(false);
    if (book.findContact(opened.focus)) select(book.normalizeUniqueId(opened.focus!));
  }, [opened]);

  const shown = listed(contacts.values(), filter, search, online);
  const selected = contacts.get(selectedId ?? '') ?? shown.at(0);
  // Else another one would take its place, and what is typed, as soon as the order changes.
  const shownId = selected?.uniqueId;
  useEffect(() => select(shownId), [shownId]);
  const ask = () => tell(CONTACTS_LOOKED_AT, null);
  useEffect(ask, []);
  useOnFocus(ask);
  const countOf = (status: Filter) =>
    status === 'all' ? contacts.size : [...contacts.values()].filter((contact) => contact.status === status).length;

  function save(uniqueId: string, changed: Partial<book.Contact>): book.Contact {
    const wasMuted = book.findContact(uniqueId)?.ignore.mute ?? false;
    // Who is blocked here is also muted and ignored, as by the tree's menu.
    const contact = changed.status
      ? book.setContactStatus(uniqueId, changed.status)
      : book.upsertContact(uniqueId, changed);
    // Only the main window tells the voice engine whom to mute. Any other change leaves a mute from the tree alone.
    const muted = contact.ignore.mute;
    if (muted !== wasMuted) tell(CONTACT_MUTED, { uniqueId, muted });
    return contact;
  }

  async function remove({ uniqueId, ...contact }: book.Contact) {
    const name = nameOf({ uniqueId, ...contact });
    if (!(await confirmRemoval(t('contacts.removeConfirm', { name }), UNTIL_ANSWERED, 'remove'))) return;
    book.removeContact(uniqueId);
    if (contact.ignore.mute) tell(CONTACT_MUTED, { uniqueId, muted: false });
    select(undefined);
  }

  /** A client from the channel tree, also from another window's. */
  async function take(data: DataTransfer) {
    const { nodeId, clientUniqueId } = JSON.parse(data.getData(DRAGGED_CLIENT));
    const tree = await orvaneInvoke('connection:get-tree');
    const node = findNode(tree, nodeId);
    if (clientUniqueId && uniqueIdOf(node) !== clientUniqueId) return; // a newcomer has the number by now
    if (!node || !isClientNode(node) || hasFlag(node, 'self')) return;
    const uniqueId = uniqueIdOf(node);
    if (!uniqueId) return pushLocalEvent(t('contacts.needsUniqueId'), 'warn');
    const seen = { lastSeenAt: Date.now(), lastSeenServer: tree[0].name };
    select(save(uniqueId, { nickname: nicknameOf(node), ...seen }).uniqueId);
    setShowsDefaults(false);
  }
  const drop = useDropTarget((data) => data.types.includes(DRAGGED_CLIENT), 'move', take);

  const takeOver = () =>
    run(async () => {
      try {
        const legacy = await orvaneInvoke('contacts:read-legacy');
        const list = Array.isArray(legacy.contacts) ? legacy.contacts : Object.values(legacy.contacts ?? {});
        const { imported: count, skipped } = book.importContacts(list, legacy.defaults);
        setNotice(count > 0 ? t('contacts.takenOver', { count, skipped }) : t('contacts.nothingNew', { skipped }));
      } catch (error) {
        setNotice(errorText(error));
      }
    });

  return (
    <ui.MasterDetail
      heading={t('contacts.title')}
      count={contacts.size}
      notice={<ui.Notice onDismiss={() => setNotice('')}>{notice}</ui.Notice>}
      side={
        <div className={ui.classes('contact-side yorn-stack', drop.over && 'is-drop-target')} {...drop.handlers}>
          <ui.SearchField label={t('contacts.search')} value={search} onChange={setSearch} />
          <ui.Segmented
            label={t('contacts.status')}
            value={filter}
            onChange={setFilter}
            options={(['all', ...STATUSES] as const).map((value) => ({
              value,
              label: `${t(`contacts.filter.${value}`)} ${ui.formatCount(countOf(value))}`,
            }))}
          />
          <ui.List
            label={t('contacts.title')}
            items={shown}
            idOf={({ uniqueId }) => uniqueId}
            selectedId={showsDefaults ? null : (selected?.uniqueId ?? null)}
            onSelect={({ uniqueId }) => {
              select(uniqueId);
              setShowsDefaults(false);
            }}
            empty={contacts.size > 0 ? t('contacts.noneFound') : t('contacts.none')}
          >
            {(contact) => {
              const name = nameOf(contact);
              const isOnline = online.has(contact.uniqueId);
              const kind = STATUS_BADGES[contact.status];
              const known = contact.customName.trim() && contact.nickname !== name && contact.nickname;
              return (
                <>
                  <span className={ui.classes('contact-avatar', isOnline && 'is-online')}>
                    <Monogram name={name} />
                  </span>
                  <ui.TwoLines name={name}>
                    {known || (isOnline ? t('contacts.online') : lastSeenText(contact))}
                  </ui.TwoLines>
                  {kind && <ui.Badge kind={kind}>{t(`contacts.status.${contact.status}`)}</ui.Badge>}
                </>
              );
            }}
          </ui.List>
          {drop.over && <span className="yorn-hint">{t('contacts.dropHere')}</span>}
          <div className="yorn-master-buttons">
            <ui.Button disabled={busy} onClick={takeOver}>
              {t('contacts.takeOver')}
            </ui.Button>
            <ui.Button aria-pressed={showsDefaults} onClick={() => setShowsDefaults(!showsDefaults)}>
              {t('contacts.defaults')}
            </ui.Button>
          </div>
        </div>
      }
      footer={<ui.Button onClick={closeWindow}>{t('common.close')}</ui.Button>}
    >
      {showsDefaults ? (
        <Defaults />
      ) : selected ? (
        <ContactDetail
          key={selected.uniqueId}
          contact={selected}
          online={online.has(selected.uniqueId)}
          server={serverFor(selected, servers)}
          onChange={(changed) => save(selected.uniqueId, changed)}
          onRemove={() => remove(selected)}
        />
      ) : (
        <ui.EmptyState title={t('contacts.manage')}>{t('contacts.manageHint')}</ui.EmptyState>
      )}
    </ui.MasterDetail>
  );
}
