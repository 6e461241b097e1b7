import { type DragEvent, useRef, useState } from 'react';
import { orvaneInvoke } from '../../../bridge';
import type { ForumBadge as Badge } from '../../../contract';
import { t } from '../../../i18n';
import { EmptyState, FormButtons, Notice, Row } from '../../../ui';
import { Modal } from '../../../ui/Modal';
import { useAction } from '../../../window/use-action';
import { useLoader } from '../../../window/use-loader';
import { ForumBadge } from '../../shared/ForumBadge';
import { arrange, clear, isTeamBadge, put, type Slots } from './slots';

const DEAF_AFTER_DROP_MS = 400;

/** What the service knows may differ from what is stored here, so both are shown, the newer last. */
function useBadgesState() {
  const stored = useLoader(() => orvaneInvoke('forum:get-badges-state'));
  const synced = useLoader(() => orvaneInvoke('forum:sync-badges'), [], { when: !stored.loading });
  return { state: synced.data ?? stored.data, error: synced.data ? '' : stored.error };
}

export function BadgesDialog({ onClose }: { onClose(): void }) {
  const { state, error: loadError } = useBadgesState();
  const [chosen, setChosen] = useState<Slots | null>(null);
  const dragged = useRef<Badge | null>(null);
  const deafUntil = useRef(0);
  const { busy, error, run } = useAction();

  const { team, owned, slots: stored } = arrange(state ?? { badges: [], owned: [], permanentBadges: [], equipMax: 3 });
  const slots = chosen ?? stored;
  const isShown = ({ id }: Badge) => slots.some((badge) => badge?.id === id);
  const available = owned.filter((badge) => !isTeamBadge(badge) && !isShown(badge));

  /** A drop ends in a click on some web views. */
  const onClick = (act: () => void) => () => performance.now() >= deafUntil.current && act();
  const add = (badge: Badge) => {
    const free = slots.indexOf(null);
    if (free >= 0) setChosen(put(slots, badge, free));
  };

  const source = (badge: Badge | null) => ({
    draggable: badge !== null,
    onDragStart(event: DragEvent) {
      dragged.current = badge;
      event.dataTransfer.setData('text/plain', badge!.name);
    },
    onDragEnd() {
      dragged.current = null;
      deafUntil.current = performance.now() + DEAF_AFTER_DROP_MS;
    },
  });
  const target = (drop: (badge: Badge) => void) => ({
    onDragOver: (event: DragEvent) => event.preventDefault(),
    onDrop(event: DragEvent) {
      event.preventDefault();
      deafUntil.current = performance.now() + DEAF_AFTER_DROP_MS;
      if (dragged.current) drop(dragged.current);
    },
  });

  async function save() {
    const badgeIds = slots.flatMap((badge) => (badge && !isTeamBadge(badge) ? [badge.id] : []));
    await orvaneInvoke('forum:equip-badges', { badgeIds });
    onClose();
  }

  return (
    <Modal
      title={t('settings.forum.configureTitle')}
      className="badges-dialog"
      width={520}
      onClose={onClose}
      onSubmit={() => void run(save)}
      footer={<FormButtons label={t('common.ok')} busy={busy} ready={Boolean(state)} onCancel={onClose} />}
    >
      {!state && !loadError && <EmptyState>{t('settings.forum.loadingBadges')}</EmptyState>}
      {team.length > 0 && (
        <section aria-label={t('settings.forum.teamBadges')}>
          <h3>{t('settings.forum.teamBadges')}</h3>
          <Row className="is-wrapping">
            {team.map(({ id, name, imageUrl }) => (
              <span key={id} className="badge-slot is-locked" title={t('settings.forum.teamBadgeAlwaysVisible')}>
                <ForumBadge address={imageUrl} name={name} size={28} title="" />
              </span>
            ))}
          </Row>
        </section>
      )}
      <section aria-label={t('settings.forum.activeBadges', { count: slots.length })}>
        <h3>{t('settings.forum.activeBadges', { count: slots.length })}</h3>
        <Row className="is-wrapping">
          {slots.map((badge, index) => (
            <button
              key={index}
              type="button"
              className="badge-slot"
              title={
                badge ? t('settings.forum.slotRemoveTitle') : t('settings.forum.slotEmptyTitle', { index: index + 1 })
              }
              aria-label={badge?.name}
              onClick={onClick(() => badge && setChosen(clear(slots, index)))}
              {...source(badge)}
              {...target((dropped) => setChosen(put(slots, dropped, index)))}
            >
              {badge && <ForumBadge address={badge.imageUrl} name="" size={28} title="" />}
            </button>
          ))}
        </Row>
      </section>
      <section
        aria-label={t('settings.forum.availableBadges')}
        {...target((dropped) => setChosen(slots.map((badge) => (badge?.id === dropped.id ? null : badge))))}
      >
        <h3>{t('settings.forum.availableBadges')}</h3>
        {state && available.length === 0 && <p className="yorn-hint">{t('settings.forum.noMoreBadges')}</p>}
        <Row className="is-wrapping">
          {available.map((badge) => (
            <button
              key={badge.id}
              type="button"
              className="badge-choice"
              title={badge.description || badge.name}
              onClick={onClick(() => add(badge))}
              {...source(badge)}
            >
              <ForumBadge address={badge.imageUrl} name="" size={22} title="" />
              {badge.name}
            </button>
          ))}
        </Row>
      </section>
      <p className="yorn-hint badge-hint">{t('settings.forum.badgeHint', { count: slots.length })}</p>
      <Notice kind="error">{error || loadError}</Notice>
    </Modal>
  );
}
