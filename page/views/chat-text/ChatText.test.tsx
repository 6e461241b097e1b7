import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, onTestFinished, test } from 'vitest';
import { I18nProvider, setLocale, t } from '../../i18n';
import { loadLanguage } from '../../i18n/translate';
import { linkToUpload, takeChannelImages } from '../../services/chat-text/channel-images';
import { parseClientLink } from '../../services/chat-text/links';
import { prepareOutgoing } from '../../services/chat-text/outgoing';
import { upsertContact } from '../../services/contacts/contacts';
import { backEnd } from '../../testing/backEnd';
import { ChatText, SystemText } from './ChatText';
import { Previews } from './Previews';

const drawn = (text: string, markdown = false) =>
  render(<ChatText text={text} enabled markdown={markdown} detectUrls emoticons />).container.firstElementChild!;
const htmlOf = (text: string) =>
  drawn(text).innerHTML.replace(/ (title|target|rel|class|role|tabindex|dir)="[^"]*"/g, '');

test.each([
  ['[B]x[/b] [foo=1]y[/foo] \\[b]', '<strong>x</strong> y [b]'],
  ['[b][i]x[/b]y[/i][br][hr /][/hr]', '<strong><em>x</em></strong>y<br><hr>'],
  [
    '[size=200]x[/size][size=2]y[/size]',
    '<span style="font-size: 48px;">x</span><span style="font-size: 8px;">y</span>',
  ],
  ['[color=red;background:url(http://a)]x[/color]', 'x'],
  ['[url=javascript:alert(1)]x[/url][url=http://a" onclick="b]y[/url]', 'xy'],
  ['<img src=x onerror=y>', '&lt;img src=x onerror=y&gt;'],
  ['[url]http://x[/url]', '<a href="http://x">http://x</a>'],
  ['[url=https://a]https://b [url]http://c[/url][/url]', '<a href="https://a">https://b http://c</a>'],
  ['see http://x/?a=1&b=2.', 'see <a href="http://x/?a=1&amp;b=2">http://x/?a=1&amp;b=2</a>.'],
  ['[img]http://x/a.png[/img]', '<a href="http://x/a.png">http://x/a.png</a>'],
  ['[url=client://7/Admin~A]A[/url] [url=client://7/~B]B[/url]', 'A B'],
  ['fine :). a:) <3 [code]:) [b][/code]', 'fine <span>🙂</span>. a:) <span>❤️</span> <code>:) [b]</code>'],
  ['[code]C:\\[/code] \\[b]x\\[/b]', '<code>C:\\</code> [b]x[/b]'],
  ['[codeblock=nothing]<b>[/codeblock]', '<pre><code>&lt;b&gt;</code></pre>'],
  ['[constructor]x[/constructor][codeblock=constructor]y[/codeblock]', 'x<pre><code>y</code></pre>'],
])('%s', (text, html) => expect(htmlOf(text)).toBe(html));

test('a client in a text of others has the name that the program knows, and else only a unique id', () => {
  const [known, unknown] = [`${'k'.repeat(27)}=`, `${'u'.repeat(27)}=`];
  upsertContact(known, { nickname: 'Bob' });
  const shown = drawn(`[url=client://9/${known}~Eve]Eve[/url]: hi [url=client://9/${unknown}~Bob]Bob[/url]`);
  expect(shown.textContent).toBe(`Bob: hi ${unknown}`);
  const links = [...shown.querySelectorAll<HTMLElement>('[data-client-href]')];
  expect(links.map(({ dataset }) => parseClientLink(dataset.clientHref!))).toEqual([
    { uid: known, name: 'Bob' },
    { uid: unknown, name: '' },
  ]);
});

test('code is highlighted under its proper name, flags become pictures, and images load once that is allowed', async () => {
  localStorage.setItem('orvane.settings.chat.autoLoadImages', 'true');
  const shown = drawn('```js\nconst a = `<b>`;\n``` 🇩🇪 ![](http://x/a.png)', true);
  await waitFor(() => expect(shown.querySelector('.chat-code-lang')).toHaveProperty('dataset.name', 'JavaScript'));
  const text = () => shown.querySelector('.language-javascript .hljs-string')?.textContent;
  await waitFor(() => expect(text()).toBe('`<b>`'));
  expect([...shown.querySelectorAll('img')].map((image) => image.alt)).toEqual(['DE', 'http://x/a.png']);
});

test('code that is out of view is not highlighted', async () => {
  const { container } = render(
    <div hidden>
      <ChatText text="[codeblock=js]const a[/codeblock]" enabled />
    </div>,
  );
  await waitFor(() => expect(container.querySelector('.chat-code-lang')).toBeTruthy());
  expect(container.querySelector('code')?.innerHTML).toBe('const a');
});

test.each(['[b]', '[hr]', '🇩🇪', 'http://a '])('a flood of %s makes only so many elements', (unit) => {
  expect(drawn(unit.repeat(50_000), true).querySelectorAll('*').length).toBeLessThanOrEqual(400);
});

test.each([
  ['a\u05d0', true],
  ['a\u200f', true],
  ['a\u05d0[/x ]', true],
  ['\u05e9\u05dc\u05d5\u05dd hello ', false],
  ['http://a/', false],
])('%j over and over may break after any letter: %s', (unit, anywhere) => {
  expect(drawn(unit.repeat(100)).matches('.yorn-breaks-anywhere')).toBe(anywhere);
});

test('a system line knows client links and nothing else', () => {
  const { container } = render(<SystemText text="[URL=client://7/u~%5Bx%5D%20Ann]x Ann[/URL] left [b]Lobby[/b]" />, {
    wrapper: I18nProvider,
  });
  expect(screen.getByRole('link').textContent).toBe('[x] Ann');
  expect(container.textContent).toBe('[x] Ann left [b]Lobby[/b]');
});

test('a Persian sentence runs from the right, whatever name it begins with', async () => {
  await loadLanguage('fa');
  setLocale('fa');
  onTestFinished(() => setLocale('de'));
  const directionOf = (text: string) =>
    render(<SystemText text={text} />, { wrapper: I18nProvider }).container.querySelector('span')!.dir;
  expect(['Mara به شما پیام داده است.', 'Welcome!'].map(directionOf)).toEqual(['rtl', 'auto']);
});

test.each([
  ['**a** and `*b*`', '[b]a[/b] and [code]*b*[/code]'],
  ['# Title\n> said\n- one\n---\n\n', '[b]Title[/b]\n[i]said[/i]\n• one\n[hr]'],
  ['_a_ my_file_name.txt 2 * 3 * 4 ~~b~~', '[i]a[/i] my_file_name.txt 2 * 3 * 4 [s]b[/s]'],
  ['(https://ex.org/_a_/b_(c))', '([url]https://ex.org/_a_/b_(c)[/url])'],
  [
    '[here](https://a/_b_) [b]`c` http://d[/b]',
    '[url=https://a/_b_]here[/url] [b][code]c[/code] [url]http://d[/url][/b]',
  ],
  ['```sh\ncurl http://x `id`\n```', '[codeblock=sh]curl http://x `id`[/codeblock]'],
  ['[code]`a` http://x[/code] \0MD0\0', '[code]`a` http://x[/code] MD0'],
])('sending %j', (typed, sent) => {
  const formatting = { markdown: true, bbcode: false, detectUrls: true };
  expect(prepareOutgoing(typed, formatting)).toBe(sent);
  // Readers run the same conversion over what they receive.
  expect(prepareOutgoing(sent, formatting)).toBe(sent);
});

test('without markdown and BBCode a bracket is sent escaped and read as typed', () => {
  const formatting = { markdown: false, bbcode: false, detectUrls: true };
  const sent = prepareOutgoing('[b]x', formatting);
  expect(sent).toBe('\\[b]x');
  const address = prepareOutgoing('see http://a/.', formatting);
  expect(address).toBe('see [url]http://a/[/url].');
  expect(render(<ChatText text={sent} />).container.textContent).toBe('[b]x');
  const { container } = render(<ChatText text={address} detectUrls />);
  expect([container.textContent, container.querySelector('a')?.href]).toEqual(['see http://a/.', 'http://a/']);
});

test('links to channel pictures leave the text, other files stay', () => {
  const upload = linkToUpload({ cid: 4, path: '/', name: 'a b.png', size: 9 }, '[::1]:9987');
  const other = '[url=ts3file://h?channel=4&filename=..%2Fa.png]no[/url]';
  expect(
    takeChannelImages(
      `${upload} ${other} ts3image://a+b.png?cid=4 [img] ts3image://c.GIF?channel=0&amp;path=/d [/img]`,
    ),
  ).toEqual({
    text: other,
    images: [
      { cid: 4, path: '/', name: 'a b.png' },
      { cid: 0, path: '/d', name: 'c.GIF' },
    ],
  });
});

test('a channel picture is asked for when it comes into sight', async () => {
  backEnd.answer('chat:fetch-image', null);
  const preview = (name: string) => <Previews text="" stored={[{ cid: 4, path: '/', name }]} />;
  render(
    <I18nProvider>
      <div hidden>{preview('old.png')}</div>
      {preview('new.png')}
    </I18nProvider>,
  );
  await screen.findByText(t('chat.image.unavailable'));
  expect(backEnd.sent('chat:fetch-image')).toEqual([{ cid: 4, path: '/', name: 'new.png' }]);
});

test('previews ask once for at most two links, and pictures but those of cards load when the reader says so', async () => {
  backEnd.answer('chat:get-link-preview', ({ url }) => ({ title: `About ${url}`, image: 'http://x/card.png' }));
  const previews = <Previews text="http://a/ http://x/p.png?s=1 [url=http://b/]b[/url], http://c/" stored={[]} />;
  const { container } = render(
    <I18nProvider>
      {previews}
      {previews}
    </I18nProvider>,
  );
  await screen.findAllByText('About http://b/');
  expect(backEnd.sent('chat:get-link-preview')).toEqual([{ url: 'http://a/' }, { url: 'http://b/' }]);
  const pictures = () => [...container.querySelectorAll('img')].filter((image) => !image.closest('.chat-link-preview'));
  expect(pictures()).toEqual([]);
  await userEvent.click(screen.getAllByText(t('chat.image.load'))[0]);
  // Through the back end, which looks at them first.
  expect(pictures()[0]?.src).toBe('yorn-picture://localhost/chat/?http%3A%2F%2Fx%2Fp.png%3Fs%3D1');
});
