import { type KeyboardEvent, type ReactNode, useEffect, useRef, type WheelEvent } from 'react';
import { IconButton, onFirstClick } from './Button';
import { classes } from './classes';
import { hasUnclearField } from './Form';
import { indexAfterKey } from './keys';

export interface Tab<Id extends string = string> {
  id: Id;
  label: ReactNode;
  title?: string;
  className?: string;
  /** Adds a "×"; the middle button and the Delete key do the same. */
  close?: {
    label: string;
    title?: string;
    run(): void;
    /** A double click then closes this one only, and not also the tab that moves up. */
    costly?: boolean;
  };
}

interface Props<Id extends string> {
  /** The name of the whole row for screen readers. */
  label: string;
  tabs: readonly Tab<Id>[];
  value: Id | null;
  onChange(id: NoInfer<Id>): void;
  className?: string;
}

/** One stop for the Tab key; the arrow keys choose. */
export function Tabs<Id extends string>({ label, tabs, value, onChange, className }: Props<Id>) {
  const stop = Math.max(
    0,
    tabs.findIndex((tab) => tab.id === value),
  );

  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    row.current!.children[stop]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [stop]);

  /** Of a form, a tab takes along what is typed in its fields: one that can't be understood has to be put right first. */
  function choose(id: Id) {
    const form = row.current!.closest('form');
    if (!form || !hasUnclearField(form)) onChange(id);
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>, index: number) {
    if (event.key === 'Delete') return tabs[index].close?.run();
    const next = indexAfterKey(event, index, tabs.length, 'horizontal');
    if (next === undefined) return;
    event.preventDefault();
    row.current!.querySelectorAll<HTMLElement>('[role=tab]')[next].focus();
    if (tabs[next].id !== value) choose(tabs[next].id);
  }

  /** A wheel that turns up and down moves a row that is too long for its place. */
  function onWheel({ deltaX, deltaY, shiftKey, currentTarget: tabs }: WheelEvent<HTMLElement>) {
    if (deltaX !== 0 || shiftKey) return;
    tabs.scrollLeft += document.dir === 'rtl' ? -deltaY : deltaY;
  }

  return (
    <div ref={row} onWheel={onWheel} className={classes('yorn-tabs', className)} role="tablist" aria-label={label}>
      {tabs.map((tab, index) => (
        <div
          key={tab.id}
          role="presentation"
          className={classes('yorn-tab', tab.id === value && 'active', tab.className)}
          onAuxClick={(event) => event.button === 1 && tab.close?.run()}
        >
          <button
            type="button"
            role="tab"
            title={tab.title}
            aria-selected={tab.id === value}
            tabIndex={index === stop ? 0 : -1}
            onClick={onFirstClick(() => choose(tab.id))}
            onKeyDown={(event) => onKeyDown(event, index)}
          >
            {tab.label}
          </button>
          {/* A tab list may hold nothing but tabs. Without a mouse the Delete key closes one. */}
          {tab.close && (
            <IconButton
              label={tab.close.label}
              title={tab.close.title ?? tab.close.label}
              aria-hidden
              tabIndex={-1}
              onClick={tab.close.costly ? onFirstClick(tab.close.run) : tab.close.run}
            >
              ×
            </IconButton>
          )}
        </div>
      ))}
    </div>
  );
}
