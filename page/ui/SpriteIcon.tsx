interface Props {
  /** "client-" and a name of tools/assets/icons.txt. */
  id: string;
  size?: number;
  className?: string;
  /** Without one the icon is decoration, and screen readers pass over it. */
  title?: string;
}

/** The steps in which the program enlarges its pages. */
const ZOOM_STEPS = 20;
let zoom = 1;

function noteZoom(): void {
  zoom = Math.round((outerWidth / innerWidth) * ZOOM_STEPS) / ZOOM_STEPS || 1;
}

window.addEventListener('resize', noteZoom);
noteZoom();

/** Half a pixel of the screen would show the edge of the icon beside it in the sheet. */
const inWholePixels = (size: number) => Math.round(size * zoom) / zoom;

export function SpriteIcon({ id, size = 16, className, title }: Props) {
  return (
    <span
      className={`sprite-icon icon-em ${id}${className ? ` ${className}` : ''}`}
      style={{ fontSize: inWholePixels(size) }}
      {...(title ? { role: 'img', title, 'aria-label': title } : { 'aria-hidden': true })}
    />
  );
}
