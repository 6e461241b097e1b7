const PATHS = {
  alert: 'M12 4l9 16H3zM12 10v4M12 17v.01',
  'arrow-down': 'M12 5v14M6 13l6 6 6-6',
  'arrow-up': 'M12 19V5M6 11l6-6 6 6',
  ban: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M5.7 5.7l12.6 12.6',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  clock: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M12 7v5l3.5 2',
  copy: 'M9 9h11v11H9zM5 15H4V4h11v1',
  dice: 'M4 4h16v16H4zM8.5 8.5v.01M15.5 8.5v.01M12 12v.01M8.5 15.5v.01M15.5 15.5v.01',
  download: 'M12 4v11M7 11l5 5 5-5M4 20h16',
  edit: 'M4 20h4L19 9l-4-4L4 16zM13 7l4 4',
  external: 'M14 4h6v6M20 4l-9 9M18 14v6H4V6h6',
  forward: 'M4 6l8 6-8 6zM12 6l8 6-8 6z',
  flag: 'M5 21V4M5 4h13l-3 4.5 3 4.5H5',
  folder: 'M3 6h6l2 2h10v11H3z',
  key: 'M8 11a4 4 0 1 0 0 8 4 4 0 0 0 0-8M11 12l9-9M16 7l3 3',
  list: 'M8 6h13M8 12h13M8 18h13M3.5 6v.01M3.5 12v.01M3.5 18v.01',
  mail: 'M3 6h18v12H3zM3 7l9 6 9-6',
  next: 'M6 5l10 7-10 7zM18 5v14',
  pause: 'M8 5v14M16 5v14',
  play: 'M7 4l12 8-12 8z',
  previous: 'M18 5L8 12l10 7zM6 5v14',
  plus: 'M12 5v14M5 12h14',
  refresh: 'M20 11a8 8 0 1 0-2.3 6.3M20 5v6h-6',
  reply: 'M9 6l-6 6 6 6M3 12h11a7 7 0 0 1 7 7',
  rewind: 'M20 6l-8 6 8 6zM12 6l-8 6 8 6z',
  search: 'M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14M16 16l4.5 4.5',
  send: 'M21 3L10 14M21 3l-7 18-4-7-7-4z',
  server: 'M4 4h16v7H4zM4 13h16v7H4zM7.5 7.5v.01M7.5 16.5v.01',
  shield: 'M12 3l8 3v6c0 5-3.5 7.5-8 9-4.5-1.5-8-4-8-9V6z',
  stop: 'M6 6h12v12H6z',
  trash: 'M4 7h16M9 7V4h6v3M6 7l1 13h10l1-13M10 11v5M14 11v5',
  user: 'M12 4a4 4 0 1 0 0 8 4 4 0 0 0 0-8M4 21c0-4 3.5-6 8-6s8 2 8 6',
  upload: 'M12 16V5M7 9l5-5 5 5M4 20h16',
};

export type LineIconName = keyof typeof PATHS;

/** An icon in the colour of the text around it. */
export function LineIcon({ name, size = 15 }: { name: LineIconName; size?: number }) {
  return (
    <svg
      className="yorn-line-icon"
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.7}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <path d={PATHS[name]} />
    </svg>
  );
}
