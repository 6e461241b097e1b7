import { type DragEvent, useState } from 'react';

/** For an element that takes what is dropped on it: give it the handlers. `over` while it would take what is dragged. */
export function useDropTarget(
  takes: (data: DataTransfer) => boolean,
  dropEffect: 'copy' | 'move',
  drop: (data: DataTransfer) => void,
) {
  const [over, setOver] = useState(false);
  function hover(event: DragEvent) {
    if (!takes(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = dropEffect;
    setOver(true);
  }
  const handlers = {
    onDragEnter: hover,
    onDragOver: hover,
    onDragLeave: (event: DragEvent) => event.currentTarget.contains(event.relatedTarget as Node) || setOver(false),
    onDrop(event: DragEvent) {
      setOver(false);
      if (!takes(event.dataTransfer)) return;
      event.preventDefault();
      drop(event.dataTransfer);
    },
  };
  return { over, handlers };
}
