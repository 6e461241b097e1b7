import { type RefObject, useEffect } from 'react';
import { orvaneSend } from '../../bridge';

const AROUND_PROMPT = 34; // with its border

/** Keeps the window as high as its form, or as the prompt above it, needs. */
export function useWindowFits(form: RefObject<HTMLElement>, promptIsOpen: boolean): void {
  useEffect(() => {
    const element = form.current!;
    const prompt = document.querySelector<HTMLElement>('.modal > form');
    let asked = 0;
    const fit = () => {
      const titleBar = document.querySelector<HTMLElement>('.yorn-window-titlebar')?.offsetHeight ?? 0;
      // The prompt's parts together, since a low window squeezes the prompt itself.
      const promptHeight = [...(prompt?.children ?? [])].reduce((sum, part) => sum + part.scrollHeight, 0);
      const height = Math.ceil(titleBar + Math.max(element.offsetHeight, promptHeight + AROUND_PROMPT));
      if (Math.abs(height - asked) >= 2) orvaneSend('app:resize-current-window', { height: (asked = height) });
    };
    const observer = new ResizeObserver(fit);
    for (const watched of [element, prompt?.querySelector('.yorn-field')]) if (watched) observer.observe(watched);
    return () => observer.disconnect();
  }, [form, promptIsOpen]);
}
