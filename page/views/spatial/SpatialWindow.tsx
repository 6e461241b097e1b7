import './spatial.css';
import { type KeyboardEvent, memo, type PointerEvent, useRef, useState } from 'react';
import { closeWindow } from '../../bridge';
import { t, useI18n } from '../../i18n';
import * as ui from '../../ui';
import { useTree } from '../../window/connection';
import { useWindow } from '../../window/use-window';
import { markersOf, type Marker as Placed, placeAt, placeBeside, RINGS } from './room';
import { useSpatial } from './use-spatial';

type Spatial = ReturnType<typeof useSpatial>;

interface RoomProps extends Pick<Spatial, 'clients' | 'pluginLocked' | 'move'> {
  selectedId: number | undefined;
  showsLabels: boolean;
  onSelect(clientId: number): void;
}

const initialsOf = (name: string) => ui.initials(name, { nickname: true });

interface MarkerProps extends Omit<Placed, 'label'> {
  selected: boolean;
  label: Placed['label'] | false;
}

const Marker = memo(({ clientId, nickname, left, top, selected, label }: MarkerProps) => (
  <span
    data-client={clientId}
    className={ui.classes('spatial-marker', selected && 'selected')}
    title={nickname}
    style={{ left: `${left}%`, top: `${top}%` }}
  >
    {initialsOf(nickname)}
    {label && <small className={`is-${label}`}>{nickname}</small>}
  </span>
));

/** Servers have thousands of clients, so it is drawn anew only when one of them has come, gone or moved in it. */
const Room = memo(({ clients, pluginLocked, move, selectedId, showsLabels, onSelect }: RoomProps) => {
  const { t } = useI18n();
  const room = useRef<HTMLDivElement>(null);
  const [draggedId, setDraggedId] = useState<number>();

  function place(clientId: number, event: PointerEvent) {
    move({ clientId, ...placeAt(event, room.current!.getBoundingClientRect()) });
  }

  function press(event: PointerEvent) {
    if (pluginLocked || event.button !== 0) return;
    const marker = (event.target as Element).closest<HTMLElement>('[data-client]');
    const clientId = marker ? Number(marker.dataset.client) : selectedId;
    if (clientId === undefined) return;
    room.current!.setPointerCapture(event.pointerId);
    setDraggedId(clientId);
    if (marker) onSelect(clientId);
    else place(clientId, event);
  }

  function step(event: KeyboardEvent) {
    const client = clients.find(({ clientId }) => clientId === selectedId);
    const place = client && placeBeside(client, event.key);
    if (!place || pluginLocked) return;
    event.preventDefault();
    move({ clientId: client.clientId, ...place });
  }

  const end = () => setDraggedId(undefined);
  return (
    <div
      ref={room}
      className={ui.classes('spatial-room', pluginLocked && 'is-locked')}
      role="group"
      aria-label={t('spatial.room')}
      tabIndex={0}
      onKeyDown={step}
      onPointerDown={press}
      onPointerMove={(event) => draggedId !== undefined && place(draggedId, event)}
      onPointerUp={end}
      onPointerCancel={end}
    >
      {RINGS.map((radius) => (
        <i key={radius} className="spatial-ring" style={{ width: `${radius * 10}%`, height: `${radius * 10}%` }} />
      ))}
      <span className="spatial-marker is-you">{t('spatial.you')}</span>
      {markersOf(clients).map(({ label, ...marker }) => {
        const selected = marker.clientId === selectedId;
        return (
          <Marker key={marker.clientId} {...marker} selected={selected} label={(showsLabels || selected) && label} />
        );
      })}
    </div>
  );
});

const CIRCLE = { radius: 5, angleStep: 25 };

export default function SpatialWindow() {
  useWindow(t('spatial.title'));
  const spatial = useSpatial(useTree());
  const { clients, enabled, pluginLocked, send, move } = spatial;
  const [selectedId, select] = useState<number>();
  const [showsLabels, setShowsLabels] = useState(true);
  const [circle, setCircle] = useState(CIRCLE);
  const selected = clients.find(({ clientId }) => clientId === selectedId);
  const state = pluginLocked ? t('spatial.byPlugin') : enabled ? t('spatial.on') : t('spatial.off');
  const measure = (name: keyof typeof CIRCLE, label: string, max: number) => (
    <ui.NumberField
      {...{ label, max }}
      min={1}
      whenEmpty={CIRCLE[name]}
      disabled={pluginLocked}
      value={circle[name]}
      onChange={(value) => setCircle({ ...circle, [name]: value })}
    />
  );
  return (
    <ui.TableWindow
      toolbar={
        <>
          <strong>{state}</strong>
          <span className="yorn-hint">{pluginLocked ? t('spatial.lockedHint') : t('spatial.hint')}</span>
        </>
      }
      detail={
        <>
          <ui.Switch
            label={t('spatial.enable')}
            disabled={pluginLocked}
            checked={enabled || pluginLocked}
            onChange={(on) => send({ enabled: on })}
          />
          <h3>
            {t('spatial.clients')} <ui.Badge>{clients.length}</ui.Badge>
          </h3>
          <ui.List
            label={t('spatial.clients')}
            className="spatial-clients"
            rowHeight={40}
            items={clients}
            idOf={({ clientId }) => String(clientId)}
            selectedId={selected ? String(selectedId) : null}
            onSelect={({ clientId }) => select(clientId === selectedId ? undefined : clientId)}
            empty={t('spatial.nobody')}
          >
            {({ nickname, uiX = 0, uiZ = 0 }) => (
              <>
                <b>{initialsOf(nickname)}</b>
                <ui.TwoLines name={nickname}>
                  {ui.formatNumber(uiX, 1)} / {ui.formatNumber(uiZ, 1)}
                </ui.TwoLines>
              </>
            )}
          </ui.List>
          <ui.Row className="is-wrapping">
            <ui.Button
              disabled={!selected || pluginLocked}
              onClick={() => selected && move({ clientId: selected.clientId, uiX: 0, uiZ: 0 })}
            >
              {t('spatial.centerSelected')}
            </ui.Button>
            <ui.Button disabled={pluginLocked} onClick={() => send({ centerAll: true })}>
              {t('spatial.centerAll')}
            </ui.Button>
          </ui.Row>
          <ui.Row>
            {measure('radius', t('spatial.radius'), 10)}
            {measure('angleStep', t('spatial.angle'), 180)}
          </ui.Row>
          <ui.Button disabled={pluginLocked} onClick={() => send({ arrangeAroundMe: circle })}>
            {t('spatial.arrange')}
          </ui.Button>
          <ui.Checkbox label={t('spatial.arrangeLabels')} checked={showsLabels} onChange={setShowsLabels} />
          <span className="yorn-hint">{t('spatial.explanation')}</span>
        </>
      }
      footer={<ui.Button onClick={closeWindow}>{t('common.close')}</ui.Button>}
    >
      <Room {...{ clients, pluginLocked, move, selectedId, showsLabels }} onSelect={select} />
    </ui.TableWindow>
  );
}
