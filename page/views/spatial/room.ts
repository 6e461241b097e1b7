// The room of the 3D sound, seen from above: the user sits at (0, 0) and looks up.
import type { SpatialClient, SpatialState } from '../../contract';
import { clamp } from '../../lib/numbers';

export const EDGE = 10;
export const RINGS = [2.5, 5, 7.5, 10];

interface Place {
  uiX: number;
  uiZ: number;
}

/** In percent of the room, from the left or the top. */
const percentOf = (coordinate: number) => ((clamp(coordinate, -EDGE, EDGE) + EDGE) / (2 * EDGE)) * 100;

export function placeAt(pointer: { clientX: number; clientY: number }, room: DOMRect): Place {
  const along = (part: number) => clamp(part * 2 * EDGE - EDGE, -EDGE, EDGE);
  return {
    uiX: along((pointer.clientX - room.left) / room.width),
    uiZ: along((pointer.clientY - room.top) / room.height),
  };
}

/** Where the listener has a client whom a plugin has placed. */
export function placeOfPose({ pose }: SpatialClient, listener: SpatialState['listener']): Place | undefined {
  if (!pose || !listener) return undefined;
  const [x, z] = [pose.x - listener.x, pose.z - listener.z];
  const yaw = (listener.yawDeg * Math.PI) / 180;
  return { uiX: x * Math.cos(yaw) - z * Math.sin(yaw), uiZ: -x * Math.sin(yaw) - z * Math.cos(yaw) };
}

const STEPS: Record<string, [x: number, z: number] | undefined> = {
  ArrowLeft: [-0.5, 0],
  ArrowRight: [0.5, 0],
  ArrowUp: [0, -0.5],
  ArrowDown: [0, 0.5],
};

/** A step away in the arrow key's direction; nothing for other keys. */
export function placeBeside({ uiX = 0, uiZ = 0 }: SpatialClient, key: string): Place | undefined {
  const step = STEPS[key];
  return step && { uiX: clamp(uiX + step[0], -EDGE, EDGE), uiZ: clamp(uiZ + step[1], -EDGE, EDGE) };
}

export interface Marker {
  clientId: number;
  nickname: string;
  left: number;
  top: number;
  /** Where the name stands: those of a circle point away from it, or they'd lie over its other markers. */
  label: 'above' | 'below' | 'left' | 'right';
}

const CELL = 3;
const NEAR_CENTRE = 3;

function labelAt(angle: number): Marker['label'] {
  if (Math.abs(Math.cos(angle)) > 0.1) return Math.cos(angle) > 0 ? 'right' : 'left';
  return Math.sin(angle) > 0 ? 'below' : 'above';
}

/** Markers that would cover each other, or the user's own, are spread on a circle around their places. */
export function markersOf(clients: SpatialClient[]): Marker[] {
  const groups = new Map<string, Marker[]>();
  for (const { clientId, nickname, uiX = 0, uiZ = 0 } of clients) {
    const marker: Marker = {
      clientId,
      nickname: nickname ?? '',
      left: percentOf(uiX),
      top: percentOf(uiZ),
      label: 'below',
    };
    const cell = `${Math.round(marker.left / CELL)} ${Math.round(marker.top / CELL)}`;
    const group = groups.get(cell);
    if (group) group.push(marker);
    else groups.set(cell, [marker]);
  }
  return [...groups.values()].flatMap((group) => {
    const isCentral = [group[0].left, group[0].top].every((part) => Math.abs(part - 50) <= NEAR_CENTRE);
    if (group.length === 1 && !isCentral) return group;
    const offset = isCentral ? 16 : 9;
    return group.map(({ left, top, ...client }, at) => {
      const angle = (2 * Math.PI * at) / group.length - Math.PI / 2;
      return {
        ...client,
        left: clamp(left + Math.cos(angle) * offset, 4, 96),
        top: clamp(top + Math.sin(angle) * offset, 4, 96),
        label: labelAt(angle),
      };
    });
  });
}
