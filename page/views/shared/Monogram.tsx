import './shared.css';
import { classes, initials } from '../../ui';

export function Monogram({ name = '', letters, large }: { name?: string; letters?: string; large?: boolean }) {
  return (
    <span className={classes('profile-monogram', large && 'is-large')} aria-hidden>
      {letters ?? initials(name, { nickname: true })}
    </span>
  );
}
