// Which of the pixels that look like a person belong to the one in front of the camera.

const GRID_SIZE = 48;
const FOREGROUND = 0.5;
const EDGE = 0.4;
const LEAST_SHARE = 0.015;
const LEAST_CELLS = 4;
const FARTHEST = 0.52;
const DISTANCE_WEIGHT = 0.35;
const NEW_WEIGHT = 0.45;

interface Mask {
  /** How sure the model is of each pixel, 0 to 1. */
  confidence: ArrayLike<number>;
  width: number;
  height: number;
}

interface Blob {
  cells: number[];
  x: number;
  y: number;
}

/** Neighbours touch at their sides. */
function blobsIn(foreground: Uint8Array, width: number): Blob[] {
  const seen = new Uint8Array(foreground.length);
  const blobs: Blob[] = [];
  for (let start = 0; start < foreground.length; start++) {
    if (!foreground[start] || seen[start]) continue;
    const cells = [start];
    seen[start] = 1;
    let [x, y] = [0, 0];
    for (let at = 0; at < cells.length; at++) {
      const cell = cells[at];
      const column = cell % width;
      x += column;
      y += (cell - column) / width;
      const beside = [column > 0 ? cell - 1 : -1, column < width - 1 ? cell + 1 : -1, cell - width, cell + width];
      for (const next of beside) {
        if (next < 0 || !foreground[next] || seen[next]) continue;
        seen[next] = 1;
        cells.push(next);
      }
    }
    blobs.push({ cells, x: x / cells.length, y: y / cells.length });
  }
  return blobs;
}

/** 1 for each pixel of the person, 0 for all else. A picture on the wall may be larger, but hangs to the side. */
export function findPerson({ confidence, width, height }: Mask): Uint8Array {
  const scale = Math.min(1, GRID_SIZE / Math.max(width, height));
  const [columns, rows] = [Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale))];
  const foreground = new Uint8Array(columns * rows);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const x = Math.floor(((column + 0.5) * width) / columns);
      const y = Math.floor(((row + 0.5) * height) / rows);
      foreground[row * columns + column] = confidence[y * width + x] >= FOREGROUND ? 1 : 0;
    }
  }
  const score = ({ cells, x, y }: Blob) => {
    const distance = Math.hypot(x - (columns - 1) / 2, y - (rows - 1) / 2) / Math.hypot(columns, rows);
    const counts = cells.length >= Math.max(LEAST_CELLS, LEAST_SHARE * foreground.length) && distance <= FARTHEST;
    return counts ? cells.length - distance * foreground.length * DISTANCE_WEIGHT : -Infinity;
  };
  const best = blobsIn(foreground, columns)
    .map((blob) => ({ blob, score: score(blob) }))
    .reduce((a, b) => (b.score > a.score ? b : a), { blob: { cells: [] } as Partial<Blob>, score: -Infinity }).blob;
  const chosen = new Uint8Array(foreground.length);
  for (const cell of best.cells ?? []) chosen[cell] = 1;

  const person = new Uint8Array(width * height);
  for (let y = 0; y < height; y++) {
    const row = Math.min(rows - 1, Math.floor((y * rows) / height)) * columns;
    for (let x = 0; x < width; x++) {
      const cell = row + Math.min(columns - 1, Math.floor((x * columns) / width));
      if (chosen[cell] && confidence[y * width + x] >= EDGE) person[y * width + x] = 1;
    }
  }
  return person;
}

/** Mixes what was just seen into the running mask, so that its edge doesn't flicker. */
export function mixMask(running: Float32Array, mask: Mask): void {
  const person = findPerson(mask);
  for (let i = 0; i < running.length; i++) {
    const now = person[i] ? Math.min(1, mask.confidence[i]) : 0;
    running[i] = running[i] * (1 - NEW_WEIGHT) + now * NEW_WEIGHT;
  }
}
