import { orvaneInvoke } from '../../bridge';
import type { ActiveTheme } from '../../contract';
import { clamp } from '../../lib/numbers';
import { followSetting, readNumber, readText } from '../../lib/settings';
import { chooseInstalledFonts } from './fonts';
import { withOwnLoads } from './theme-rules';

export const THEME_STYLE_ID = 'dvk-ui-theme';

const SCHEME = 'orvane.settings.appearance.theme';
const UI_FONT = 'orvane.settings.application.fontSize';
const CHAT_FONT = 'orvane.settings.chat.fontSize';

// A theme that draws lamps in the hues `on` and `off` gets the filter values that turn them to the chosen colour.
export const GLOWS = [
  { name: 'talk-glow', setting: 'talkGlowColor', colour: '#4cbeff', on: 206, off: 211 },
  { name: 'whisper-talk-glow', setting: 'whisperTalkGlowColor', colour: '#c90b0e', on: 3, off: 3 },
  { name: 'commander-talk-glow', setting: 'channelCommanderTalkGlowColor', colour: '#afa200', on: 40, off: 37 },
].map((glow) => ({ ...glow, key: `orvane.settings.appearance.${glow.setting}` }));
export type Glow = (typeof GLOWS)[number];

/** Undefined until the program has said which it is. */
let activeTheme: ActiveTheme | null | undefined;

const colourOf = (glow: Glow) => readText(glow.key)?.trim() || glow.colour;

function channelsOf(colour: string): number[] | undefined {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(colour)?.[1];
  const pairs = digits?.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  return pairs?.match(/../g)!.map((pair) => parseInt(pair, 16));
}

function hslOf(channels: number[]) {
  const [r, g, b] = channels.map((channel) => channel / 255);
  const [most, least] = [Math.max(r, g, b), Math.min(r, g, b)];
  const [range, lightness] = [most - least, (most + least) / 2];
  if (range === 0) return { hue: 0, saturation: 0, lightness };
  const sixths = most === r ? (g - b) / range : most === g ? (b - r) / range + 2 : (r - g) / range + 4;
  return { hue: sixths * 60, saturation: range / (1 - Math.abs(2 * lightness - 1)), lightness };
}

function glowProperties(glow: Glow): Record<string, string> {
  const colour = colourOf(glow);
  const channels = channelsOf(colour);
  const on = channels && hslOf(channels);
  const off = channels && hslOf(channels.map((channel) => Math.round(channel * 0.42)));
  const turn = (degrees: number) => `${Math.round(((degrees + 900) % 360) - 180)}deg`;
  return {
    '': colour,
    '-soft': `rgba(${(channels ?? [76, 190, 255]).join(', ')}, 0.85)`,
    '-hue-on': on ? turn(on.hue - glow.on) : '0deg',
    '-sat-on': on ? clamp(on.saturation / 0.75, 0.35, 2.4).toFixed(2) : '1',
    '-bright-on': on ? clamp(0.55 + on.lightness * 1.1, 0.7, 1.55).toFixed(2) : '1',
    '-hue-off': off ? turn(off.hue - glow.off) : '0deg',
    '-sat-off': off ? clamp(off.saturation / 0.7, 0.35, 2.4).toFixed(2) : '1',
    '-bright-off': off ? clamp(0.35 + off.lightness * 0.9, 0.55, 0.95).toFixed(2) : '1',
  };
}

/** Last in the document, so that it wins over every sheet of the page. */
function showThemeStyle({ id = '', css }: ActiveTheme): HTMLStyleElement {
  const style =
    document.querySelector<HTMLStyleElement>(`#${THEME_STYLE_ID}`) ??
    document.documentElement.appendChild(Object.assign(document.createElement('style'), { id: THEME_STYLE_ID }));
  const text = css.trim() && withOwnLoads(css, id);
  if (style.textContent !== text) style.textContent = text;
  return style;
}

/** Which is for the web view to say: only it knows where a theme's comments end. */
function changesAccent(style: HTMLStyleElement): boolean {
  const accent = () => getComputedStyle(document.documentElement).getPropertyValue('--accent');
  if (!style.sheet || !style.textContent) return false;
  const themed = accent();
  style.sheet.disabled = true;
  const own = accent();
  style.sheet.disabled = false;
  return themed !== own;
}

const schemeOf = (theme: ActiveTheme | null | undefined) =>
  [theme?.colorScheme, readText(SCHEME)].find((name) => name === 'light' || name === 'dark') ?? 'dark';

function draw(theme: ActiveTheme | null | undefined): void {
  const themeStyle = showThemeStyle(theme ?? { css: '' });
  const { style, dataset } = document.documentElement;
  dataset.theme = style.colorScheme = schemeOf(theme);
  dataset.themed = String(!!themeStyle.textContent);
  dataset.accent = changesAccent(themeStyle) ? 'theme' : '';

  for (const glow of GLOWS) {
    for (const [end, value] of Object.entries(glowProperties(glow))) style.setProperty(`--${glow.name}${end}`, value);
  }
  chooseInstalledFonts('font-ui', 'yorn-font');
  const uiFont = readNumber(UI_FONT, 14);
  const chatFont = Math.round((11 * clamp(readNumber(CHAT_FONT, 100), 70, 150)) / 100);
  style.setProperty('--font-ui-size', `${uiFont === 12 || uiFont === 16 ? uiFont : 14}px`);
  style.setProperty('--chat-font-size', `${chatFont}px`);
  style.setProperty('--chat-line-height', `${Math.round(chatFont * 1.35)}px`);
}

/** Without an argument the theme stays. */
export function applyAppearance(theme = activeTheme): void {
  // Until the theme is known the page looks as without one. Drawn anew for no theme, each window would come later.
  const isNone = theme !== undefined && !theme?.css.trim() && !theme?.colorScheme;
  if (activeTheme !== undefined || !isNone) draw(theme);
  activeTheme = theme;
  if (theme !== undefined) orvaneInvoke('app:set-color-scheme', { scheme: schemeOf(theme) }).catch(() => {});
  orvaneInvoke('app:sync-talk-glow-color', { color: colourOf(GLOWS[0]) }).catch(() => {});
}

function appearanceChanged(): void {
  applyAppearance();
  window.dispatchEvent(new CustomEvent('orvane-ui-appearance-changed'));
}

/** Writing one of the settings in any window is enough to change the look of all. */
export function followAppearanceSettings(): () => void {
  return followSetting([SCHEME, UI_FONT, CHAT_FONT, ...GLOWS.map((glow) => glow.key)], appearanceChanged);
}
