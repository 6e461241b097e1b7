import { createElement, type ReactNode } from 'react';
import { useI18n } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { CODE_LANGUAGES } from '../../services/chat-text/code-languages';
import { Button, IconButton } from '../../ui';
import { PopoverButton } from '../../ui/PopoverButton';
import { SpriteIcon } from '../../ui/SpriteIcon';

/** Goes around the selection, or around the placeholder where nothing is selected. */
export interface Insert {
  before: string;
  after: string;
  placeholder?: string;
}

const LAST_LANGUAGE = 'orvane.chat.lastCodeLanguage';
const STYLES = { b: 'B', i: 'I', u: 'U', s: 'S', sup: '2', sub: '2', code: '</>' };
const COLOURS = [
  '#ff5c5c',
  '#ff9f43',
  '#ffd93d',
  '#4cd964',
  '#39d9c0',
  '#5b9bff',
  '#a78bfa',
  '#f472b6',
  '#ffffff',
  '#8790a0',
];
const SIZES = [10, 12, 16, 20, 28];

const tag = (name: string, value?: string | number): Insert => ({
  before: value ? `[${name}=${value}]` : `[${name}]`,
  after: `[/${name}]`,
});

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <fieldset>
      <legend>{title}</legend>
      <div>{children}</div>
    </fieldset>
  );
}

function Choices({ markdown, insert }: { markdown: boolean; insert(what: Insert): void }) {
  const { t } = useI18n();
  const stored = useStoredText(LAST_LANGUAGE);
  const language = CODE_LANGUAGES.find(({ key }) => key === stored)?.key ?? 'php';
  const codeBlock = markdown ? { before: `\`\`\`${language}\n`, after: '\n```' } : tag('codeblock', language);
  return (
    <>
      <Section title={t('chat.format.text')}>
        {Object.entries(STYLES).map(([name, sign]) => (
          <IconButton key={name} label={t(`chat.format.style.${name}`)} onClick={() => insert(tag(name))}>
            <span>
              {name.startsWith('su') && 'x'}
              {createElement(name, null, sign)}
            </span>
          </IconButton>
        ))}
        <IconButton label={t('chat.format.style.hr')} onClick={() => insert({ before: '[hr]', after: '' })}>
          —
        </IconButton>
      </Section>
      <Section title={t('chat.format.color')}>
        {COLOURS.map((colour) => (
          <IconButton key={colour} label={colour} onClick={() => insert(tag('color', colour))}>
            <span className="chat-format-swatch" style={{ background: colour }} />
          </IconButton>
        ))}
      </Section>
      <Section title={t('chat.format.size')}>
        {SIZES.map((size) => (
          <Button key={size} onClick={() => insert(tag('size', size))}>
            {size}
          </Button>
        ))}
      </Section>
      <Section title={t('chat.format.insert')}>
        <Button onClick={() => insert({ ...tag('url', 'https://'), placeholder: t('chat.format.linkText') })}>
          {t('chat.format.link')}
        </Button>
        <Button onClick={() => insert({ ...tag('img'), placeholder: 'https://' })}>{t('chat.format.image')}</Button>
      </Section>
      <Section title={t('chat.format.codeBlock')}>
        <select
          className="yorn-input"
          aria-label={t('chat.format.codeLanguage')}
          value={language}
          onChange={(event) => writeSetting(LAST_LANGUAGE, event.target.value)}
        >
          {CODE_LANGUAGES.map(({ key, name }) => (
            <option key={key} value={key}>
              {name}
            </option>
          ))}
        </select>
        <Button onClick={() => insert(codeBlock)}>{t('chat.format.insertCode')}</Button>
      </Section>
    </>
  );
}

interface Props {
  disabled: boolean;
  markdown: boolean;
  onInsert(what: Insert): void;
}

export function FormatButton({ disabled, markdown, onInsert }: Props) {
  const { t } = useI18n();
  return (
    <PopoverButton
      label={t('chat.format.title')}
      icon={<SpriteIcon id="client-textformat" />}
      disabled={disabled}
      className="chat-format"
    >
      {(close) => <Choices markdown={markdown} insert={(what) => (close(), onInsert(what))} />}
    </PopoverButton>
  );
}
