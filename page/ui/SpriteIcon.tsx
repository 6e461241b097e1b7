interface Props {
  /** "client-" and a name of tools/assets/icons.mjs. */
  id: string;
  size?: number;
  className?: string;
  /** Without one the icon is decoration, and screen readers pass over it. */
  title?: string;
}

export function SpriteIcon({ id, size = 16, className, title }: Props) {
  return (
    <span
      className={`sprite-icon icon-em ${id}${className ? ` ${className}` : ''}`}
      style={{ fontSize: size }}
      {...(title ? { role: 'img', title, 'aria-label': title } : { 'aria-hidden': true })}
    />
  );
}
