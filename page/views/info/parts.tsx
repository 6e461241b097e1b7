// What the cards of the info panel are made of.
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../i18n';
import { wrapping } from '../../lib/wrapping';
import { classes } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { copyText } from '../../window/prompt';
import { ChatText } from '../chat-text/ChatText';

type Fact = [label: string, value: ReactNode, isWarning?: boolean];

interface CardProps {
  /** The record that it shows. */
  of: object;
  /** The line above the card: where this is, and one figure. */
  facts: [Fact, Fact];
  picture: ReactNode;
  name: ReactNode;
  role?: ReactNode;
  actions?: ReactNode;
  side?: ReactNode;
  children: ReactNode;
}

export function InfoCard({ of, facts, picture, name, role, actions, side, children }: CardProps) {
  const breaks = wrapping(...Object.values(of));
  return (
    <article key={breaks} className={classes('info-card yorn-stack', breaks)}>
      <div className="info-facts">
        {facts.map(([label, value, isWarning]) => (
          <span key={label} className="yorn-ellipsis" dir="auto">
            {label}{' '}
            <b className={classes(isWarning && 'is-warning')} dir="auto">
              {value}
            </b>
          </span>
        ))}
      </div>
      <header className="info-hero yorn-row">
        <div className="info-picture">{picture}</div>
        <div className="info-title">
          <h2>{name}</h2>
          {role && <div className="info-role yorn-row is-wrapping">{role}</div>}
        </div>
        {actions && <div className="yorn-row is-wrapping">{actions}</div>}
      </header>
      <div className="info-columns yorn-stack">
        <dl className="info-properties">{children}</dl>
        {side && <dl className="info-side yorn-stack">{side}</dl>}
      </div>
    </article>
  );
}

/** A text that changes every second. Its box doesn't, or the web view would lay out and paint the whole panel anew. */
export function Ticking({ text }: { text: string }) {
  return (
    <span className="info-ticking" style={{ width: `${text.length + 1}ch` }}>
      {text}
    </span>
  );
}

/** Left out when it has no value and no text for that case. */
export function Property(props: { label: string; otherwise?: string; title?: string; children?: ReactNode }) {
  if (!props.children && !props.otherwise) return null;
  return (
    <div>
      <dt>{props.label}</dt>
      <dd className={classes(!props.children && 'is-empty')} title={props.title}>
        <bdi>{props.children || props.otherwise}</bdi>
      </dd>
    </div>
  );
}

const FIRST_DRAWN = 2000;

/**
 * What anybody may have written. Long texts that break anywhere take the web view up to a second, and all windows with
 * it: of those, only as much is drawn as is in sight.
 */
export function OthersText({ text }: { text: string }) {
  const [drawn, setDrawn] = useState(FIRST_DRAWN);
  const end = useRef<HTMLSpanElement>(null);
  const isWhole = drawn >= text.length || !wrapping(text);
  useEffect(() => {
    if (isWhole) return;
    const watcher = new IntersectionObserver(
      (changes) => changes.some((it) => it.isIntersecting) && setDrawn(drawn + FIRST_DRAWN),
    );
    watcher.observe(end.current!);
    return () => watcher.disconnect();
  }, [isWhole, drawn]);
  return (
    <>
      <ChatText text={isWhole ? text : text.slice(0, drawn)} enabled detectUrls />
      {!isWhole && <span ref={end}>…</span>}
    </>
  );
}

export function Chips({ label, texts }: { label: string; texts: string[] }) {
  const chips = texts.filter(Boolean).map((text, index) => (
    <span key={index} className="info-chip">
      {text}
    </span>
  ));
  return (
    <Property label={label} otherwise={t('infoPanel.none')}>
      {chips.length > 0 && <span className="yorn-row is-wrapping">{chips}</span>}
    </Property>
  );
}

export function CopyButton({ value, title, prompt }: { value: string; title: string; prompt: string }) {
  return (
    <button type="button" className="info-copy" title={title} onClick={() => copyText(prompt, value)}>
      {value}
      <SpriteIcon id="client-copy" size={12} />
    </button>
  );
}
