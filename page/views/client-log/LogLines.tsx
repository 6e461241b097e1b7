import { useLayoutEffect, useRef } from 'react';
import { t } from '../../i18n';
import { classes, Marked } from '../../ui';
import { useVisibleRows } from '../../ui/visible-rows';
import type { Line } from './lines';

const LINE_HEIGHT = 18;
const NEAR_END = 40;
const TIME_OF_DAY = 11;

interface Props {
  lines: Line[];
  search: string;
  /** Stays at the end, unless the user has scrolled away from it. */
  follows: boolean;
}

export function LogLines({ lines, search, follows }: Props) {
  const scroller = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  const drawn = useVisibleRows(scroller, lines.length, LINE_HEIGHT);

  useLayoutEffect(() => {
    const element = scroller.current!;
    if (follows && isAtEnd.current) element.scrollTop = element.scrollHeight;
  }, [lines, follows]);

  function onScroll() {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!;
    isAtEnd.current = scrollHeight - scrollTop - clientHeight <= NEAR_END;
  }

  return (
    <div
      ref={scroller}
      className="client-log-lines"
      role="log"
      dir="ltr" // it is English in every language
      tabIndex={0}
      aria-label={t('window.clientLog')}
      onScroll={onScroll}
    >
      <div style={{ height: lines.length * LINE_HEIGHT }}>
        {drawn.map((at) => {
          const { index, time, level, text } = lines[at];
          return (
            <div
              key={index}
              className={classes(`is-${level.toLowerCase()}`, !time && 'is-continuation')}
              style={{ top: at * LINE_HEIGHT, height: LINE_HEIGHT }}
            >
              {time && <time>{time.slice(TIME_OF_DAY)}</time>}
              {time && <b>{level}</b>}
              <span>
                <Marked text={text} search={search} />
              </span>
            </div>
          );
        })}
      </div>
    </div>
  );
}
