import './chat-text.css';
import { createElement, type CSSProperties, Fragment, lazy, memo, type ReactNode, Suspense } from 'react';
import { useI18n } from '../../i18n';
import { splitAtPairs } from '../../lib/tags';
import { wrapping } from '../../lib/wrapping';
import {
  BARE_LINK,
  clientLinkTo,
  parseClientLink,
  untagBareLinks,
  withoutPunctuation,
} from '../../services/chat-text/links';
import { markdownToBbcode } from '../../services/chat-text/markdown';
import { parseBbcode, type Piece, unescapeBrackets } from '../../services/chat-text/parse';
import { useChatSetting } from '../../services/chat-text/preferences';
import { useContactBook } from '../../services/contacts/contacts';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { useMainStore } from '../../store';
import { isUniqueId, nameOfAccount } from '../../store/accounts';
import { classes } from '../../ui';
import { flagUrl } from '../../ui/flags';

// With the highlighter, which is a seventh of all the code that a window would load.
const CodeBlock = lazy(() => import('./CodeBlock'));

// More than any server passes on in a message or a description. What goes beyond it is shown as it came.
const LONGEST_FORMATTED = 16_384;
// A stretch with more links, flags or emoji than this stays plain text.
const MOST_FINDS = 100;

const EMOTICON = /(?<=^|\s)(:-?[D()pPoO|]|;-?\)|<3)(?=$|[\s.,!?])/g;
const EMOJI: Record<string, string> = {
  ':D': '😄',
  ':)': '🙂',
  ':(': '🙁',
  ';)': '😉',
  ':P': '😛',
  ':O': '😮',
  ':|': '😐',
  '<3': '❤️',
};
const FLAG = /([\u{1F1E6}-\u{1F1FF}]{2})/u;
const PICTOGRAPHS = /((?:\p{Emoji_Presentation}\uFE0F?|\p{ExtPict}\uFE0F|\u200D\p{ExtPict}\uFE0F?)+)/u;

interface Rules {
  detectUrls: boolean;
  emoticons: boolean;
  loadImages: boolean;
  inLink?: boolean;
}

const together = (nodes: ReactNode[]) => createElement(Fragment, null, ...nodes);

/** Draws what a pattern with one group finds, and what lies between, in two ways. */
function alternating(text: string, pattern: RegExp, between: (text: string) => ReactNode, found: typeof between) {
  const parts = text.split(pattern);
  return parts.length === 1 || parts.length > 2 * MOST_FINDS + 1
    ? between(text)
    : together(parts.map((part, at) => (at % 2 ? found(part) : between(part))));
}

function flag(symbols: string): ReactNode {
  const code = String.fromCharCode(...[...symbols].map((symbol) => symbol.codePointAt(0)! - 0x1f1e6 + 65));
  const picture = flagUrl(code);
  if (!picture) return symbols;
  return (
    <img className="chat-bbcode-flag" src={picture} alt={code} title={code} width={18} height={12} draggable={false} />
  );
}

const withEmoji = (text: string) =>
  alternating(text, PICTOGRAPHS, String, (emoji) => <span className="chat-emoji">{emoji}</span>);

function link(address: string, content: ReactNode): ReactNode {
  return (
    <a href={address} title={address} target="_blank" rel="noreferrer">
      {content}
    </a>
  );
}

function words(text: string, { emoticons, detectUrls, inLink }: Rules): ReactNode {
  const smiling = (plain: string) => plain.replace(EMOTICON, (found) => EMOJI[found.replace('-', '').toUpperCase()]);
  const prose = (plain: string) => alternating(emoticons ? smiling(plain) : plain, FLAG, withEmoji, flag);
  if (!detectUrls || inLink) return prose(text);
  return alternating(text, BARE_LINK, prose, (found) => {
    const address = withoutPunctuation(found);
    return together([link(address, address), found.slice(address.length)]);
  });
}

/** The list around it opens the client's menu; it finds the client in `data-client-href`. */
export function ClientLink({ address, children }: { address: string; children: ReactNode }) {
  return (
    <span className="chat-client-link" dir="auto" role="link" tabIndex={0} data-client-href={address}>
      {children}
    </span>
  );
}

/** Somebody whom a text of others names: under the name that goes with the account, whatever the text says. */
function Account({ uniqueId, children }: { uniqueId: string; children: ReactNode }) {
  useContactBook();
  const name = useMainStore((state) => nameOfAccount(uniqueId, state));
  if (!name && !isUniqueId(uniqueId)) return children;
  return <ClientLink address={clientLinkTo({ uid: uniqueId, name: name ?? '' })}>{name ?? uniqueId}</ClientLink>;
}

const PlainCode = ({ text }: { text: string }) => (
  <pre className="chat-code">
    <code className="hljs">{text}</code>
  </pre>
);

function draw(piece: Piece, rules: Rules): ReactNode {
  if (typeof piece === 'string') return words(piece, rules);
  const inside = (children: Piece[], inner = rules) => together(children.map((child) => draw(child, inner)));
  switch (piece.kind) {
    case 'br':
      return <br />;
    case 'hr':
      return <hr className="chat-bbcode-hr" />;
    case 'code':
      return <code>{piece.text}</code>;
    case 'codeblock':
      return (
        <Suspense fallback={<PlainCode text={piece.text} />}>
          <CodeBlock text={piece.text} language={piece.language} />
        </Suspense>
      );
    case 'image':
      // Loading it tells its host the reader's address, so that is the reader's choice.
      if (!rules.loadImages) return rules.inLink ? piece.address : link(piece.address, piece.address);
      return <img className="chat-bbcode-image" src={strangersPicture('chat', piece.address)} alt={piece.address} />;
    case 'element':
      return createElement(piece.element, null, inside(piece.children));
    case 'size':
      return <span style={{ fontSize: piece.size }}>{inside(piece.children)}</span>;
    case 'colour':
      return (
        <span className="chat-bbcode-colour" style={{ '--written': piece.colour } as CSSProperties}>
          {inside(piece.children)}
        </span>
      );
    case 'link': {
      const content = inside(piece.children, { ...rules, inLink: true });
      return rules.inLink ? content : link(piece.address, content);
    }
    case 'client':
      return <Account uniqueId={piece.uniqueId}>{inside(piece.children, { ...rules, inLink: true })}</Account>;
  }
}

interface Props {
  text: string;
  /** BBCode; markdown turns it on too. */
  enabled?: boolean;
  markdown?: boolean;
  detectUrls?: boolean;
  emoticons?: boolean;
}

/** Any text that somebody else wrote: a message, a poke, a description. */
export const ChatText = memo(({ text, enabled, markdown, detectUrls = false, emoticons = false }: Props) => {
  const loadImages = useChatSetting('autoLoadImages', false);
  const start = text.slice(0, LONGEST_FORMATTED);
  const [tagged, rest] = [markdown ? markdownToBbcode(start) : start, text.slice(LONGEST_FORMATTED)];
  const pieces = markdown || enabled ? parseBbcode(tagged) : [unescapeBrackets(untagBareLinks(tagged))];
  const breaks = wrapping(tagged + rest);
  return (
    <span key={breaks} className={classes('chat-bbcode', breaks)} dir="auto">
      {together(pieces.map((piece) => draw(piece, { detectUrls, emoticons, loadImages })))}
      {rest}
    </span>
  );
});

const WRITTEN_FROM_THE_RIGHT = /[\p{Script=Arabic}\p{Script=Hebrew}]/u;

/** A line of the program's own: plain text in which clients are links. */
export const SystemText = memo(({ text }: { text: string }) => {
  const { rtl } = useI18n();
  // A sentence may begin with a name in Latin letters.
  const dir = rtl && WRITTEN_FROM_THE_RIGHT.test(text) ? 'rtl' : 'auto';
  return (
    <span className={wrapping(text)} dir={dir}>
      {together(
        splitAtPairs(text, ({ name, rest }) => name === 'url' && /^=client:\/\//i.test(rest)).map((part) => {
          if (typeof part === 'string') return part;
          const address = part.tag.rest.slice(1);
          // What stands between the tags lacks the brackets that a name may have.
          return <ClientLink address={address}>{parseClientLink(address)!.name || part.inner}</ClientLink>;
        }),
      )}
    </span>
  );
});
