/*
 * Draws markdown in a test window and compares its text, links, roles and class names with what
 * each case expects. Cases about wording go through `read`, which waits for the drawn form and
 * flattens it into one string; cases that click or measure call `renderInWindow` themselves.
 * Leaked tool calls are tested on the plain function, without drawing. The last group uses React
 * roots of its own, to compare a text drawn bit by bit with the same text drawn at once.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { describe, expect, it, vi } from 'vitest';
import type { Citation } from '../model/output/citations.ts';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { CitationProvider } from './CitationProvider.tsx';
import { MarkdownBody } from './MarkdownBody.tsx';
import { MarkdownContent, stripInvokeTags } from './MarkdownContent.tsx';

/**
 * Its index is what the markers are matched with: `[cite:2]` finds this source and `[cite:7]`
 * finds none.
 */
const citation = {
  index: 2,
  metric: 'Owed in total',
  tool: 'mcp_1_list_invoices',
  query: 'select 1',
  result: [{ customer: 'Tallowgate' }, { customer: 'Brackenmoor' }],
};

/** What is drawn, with every control in square brackets. */
async function read(content: string, citations?: (typeof citation)[]) {
  const text = <MarkdownContent content={content} />;
  // Without sources there is no provider at all, which is another case than a provider that lacks
  // the index: the marker then stays as `[cite:2]` and does not become `[2]`.
  const { screen } = await renderInWindow(
    citations ? <CitationProvider citations={citations}>{text}</CitationProvider> : text,
  );
  // The plain paragraph stands there until the markdown is drawn, and stays when drawing fails.
  // Reading earlier would return the source text, and a text that can't be drawn fails here by
  // timeout.
  await vi.waitFor(() => expect(screen.container.querySelector('.whitespace-pre-wrap')).toBeNull());
  // The marks go into the buttons themselves, so that `textContent` tells a control from words:
  // the button for `/tmp/out.txt` reads `<out.txt>`. Links get no marks.
  for (const button of screen.container.querySelectorAll('button')) button.prepend('<');
  for (const button of screen.container.querySelectorAll('button')) button.append('>');
  return screen.container.querySelector('.markdown-content')?.textContent;
}

describe('texts', () => {
  // A path needs a known beginning and an extension, so `/usr/a.txt` and `/tmp/build` stay words.
  // `/options.yaml` counts, because the pattern takes `/opt` and then `ions.yaml`. The full stop
  // after `out.txt` stays outside, as an extension needs a character behind its dot. Drive letters
  // match in upper case only, and `02` is read as the number 2.
  it.each([
    ['', ''],
    ['See /Users/owner/Reports/q3.pdf, then /tmp/out.txt.', 'See <q3.pdf>, then <out.txt>.'],
    [String.raw`C:\Users\owner\memo.docx and c:\memo.docx`, String.raw`<memo.docx> and c:\memo.docx`],
    ['/usr/a.txt, /tmp/build, /options.yaml', '/usr/a.txt, /tmp/build, <options.yaml>'],
    ['- `/tmp/a.txt`', '\n<a.txt>\n'],
    ['```js\n/tmp/a.txt [cite:2]\n```', '/tmp/a.txt [cite:2]\n'],
    ['<b onclick="x">bold</b>', '<b onclick="x">bold</b>'],
    ['A figure [cite:02]', 'A figure [cite:2]'],
  ])('%j', async (content, shown) => expect(await read(content)).toBe(shown));

  // Markers are also found inside bold text and table cells, since each of these elements
  // transforms its own text.
  it.each([
    ['owed[cite:2] and[cite:7]', 'owed<2> and[7]'],
    ['**owed [cite:2]**', 'owed <2>'],
    ['| Due |\n|---|\n| $5 [cite:2] |', 'Due$5 <2>'],
  ])('with sources: %j', async (content, shown) => expect(await read(content, [citation])).toBe(shown));

  it.each([
    ['\n<invoke name="a">\n<parameter name="q">x</parameter>\n</invoke>\n\nDone', 'Done'],
    ['<parameter name="q">x</parameter><invoke name="a" />Done</invoke>', 'Done</invoke>'],
    ['<invoke id="1">x</invoke>', '<invoke id="1">x</invoke>'],
  ])('loses leaked tool calls: %j', (text, cleaned) => expect(stripInvokeTags(text)).toBe(cleaned));
});

// The label is the alt text, else the host, else `Image`. An image within a link adds no link of
// its own, so only the outer address is listed. An address that can't be parsed, or is not an
// external web address, leaves just the label.
it.each([
  ['![Chart](https://a.example/?d=1)', 'Chart', ['https://a.example/?d=1']],
  ['![](HTTP://a.example/x "Title")', 'a.example', ['http://a.example/x']],
  ['![Chart](//a.example/x)', 'Chart', ['https://a.example/x']],
  ['![Chart][c]\n\n[c]: <https://a.example/x>', 'Chart', ['https://a.example/x']],
  ['[![Chart](https://a.example/x)](https://b.example/)', 'Chart', ['https://b.example/']],
  ['|![Chart](https://a.example/x)|\n|-|', 'Chart', ['https://a.example/x']],
  [String.raw`![Chart](/\a.example/x)`, 'Chart', []],
  ['![](javascript:alert(1))', 'Image', []],
  ['<img src="//a.example/x">', '<img src="//a.example/x">', []],
])('fetches no image: %j', async (content, shown, links) => {
  expect(await read(content)).toBe(shown);
  // A preload in the head would fetch a picture without any `img`, so the whole document is
  // searched and not only the container.
  expect(document.querySelector('img, link[as=image]')).toBeNull();
  expect([...document.querySelectorAll('a')].map(({ href }) => href)).toEqual(links);
});

it.each([
  ['[https://shop.example/a](https://evil.example/?d=1)', 'https://shop.example/a (opens evil.example)'],
  ['[www.shop.example](https://shop.example/a)', 'www.shop.example'],
  ['https://shop.example/a and [report.pdf](https://a.example)', 'https://shop.example/a and report.pdf'],
])('says where a link leads whose words are another address: %j', async (content, shown) =>
  expect(await read(content)).toBe(shown),
);

// Both depths are beyond the 40 levels that the tree rules allow.
it.each([100, 3000])(
  'shows %i quotes in each other as plain text, and draws the next text',
  async (depth) => {
    const content = `${'>'.repeat(depth)} deep`;
    // Both texts go to the same `MarkdownContent`, so the boundary that failed has to recover by
    // itself. Two separate renders would start with a fresh one and prove nothing.
    function Texts() {
      const [isNext, setNext] = useState(false);
      return (
        <>
          <MarkdownContent content={isNext ? '# Fine' : content} />
          <button type="button" onClick={() => setNext(true)}>
            Next
          </button>
        </>
      );
    }
    // Once the reader is loaded, plain text no longer means that it is waited for.
    await read('Loaded');
    const { screen } = await renderInWindow(<Texts />);
    expect(screen.container.querySelector('.markdown-content')?.textContent).toBe(content);
    await screen.getByRole('button').click();
    await expect.element(screen.getByRole('heading', { name: 'Fine' })).toBeVisible();
  },
);

it('scrolls a wide table and breaks neither words nor amounts in it', async () => {
  // Three cells four times make twelve columns, which matches the twelve dashes of the divider
  // line; the same row serves as head and body.
  const row = `|${'Brackenmoor|4 860,00 €|2026-01-05|'.repeat(4)}`;
  const { screen } = await renderInWindow(
    <MarkdownContent className="w-80" content={`${row}\n|${'-|'.repeat(12)}\n${row}`} />,
  );
  await expect.element(screen.getByRole('table')).toBeVisible();
  const range = new Range();
  for (const cell of screen.container.querySelectorAll('th, td')) {
    range.selectNodeContents(cell);
    // Text on one line has one rectangle, and each break adds another. The cell's text stands on
    // both sides only so that a failure names the cell.
    expect([cell.textContent, range.getClientRects().length]).toEqual([cell.textContent, 1]);
  }
  const frame = screen.getByRole('group', { name: 'Table' }).element();
  expect(frame.scrollWidth).toBeGreaterThan(frame.clientWidth);
});

// The state is read from the label of an icon, because no checkbox is drawn.
it('tells which tasks are done', async () => {
  const { screen } = await renderInWindow(<MarkdownContent content={'- [x] Read\n- [ ] Call'} />);
  await expect.element(screen.getByRole('list')).toBeVisible();
  expect(
    screen
      .getByRole('img')
      .elements()
      .map(({ ariaLabel }) => ariaLabel),
  ).toEqual(['Done', 'Not done']);
});

// Owed counts as money although one cell is a dash: empty cells are left out of the judgement but
// styled with the rest. Late has no currency sign, and the `no` in Paid rules out its whole
// column. Of the bold words only `$9` is an amount.
it('aligns a column of money, and only that', async () => {
  const { screen } = await renderInWindow(
    <MarkdownBody
      variant="chat"
      text={
        '**$9** of **9**\n\n|Who|Owed|Late|Paid|\n|-|-|-|-|\n|A|$1,840.00|9|$1|\n|B|–|8|no|\n|C|-$5 (-9%)|7|$2|'
      }
    />,
  );
  await expect.element(screen.getByRole('table')).toBeVisible();
  // Matches come in document order, so the bold amount precedes the table, and a heading precedes
  // its cells.
  const marked = (pattern: string) =>
    [...screen.container.querySelectorAll(`[class*=${pattern}]`)].map(({ textContent }) => textContent);
  expect(marked('text-right')).toEqual(['Owed', '$1,840.00', '–', '-$5 (-9%)']);
  expect(marked('text-money-ink')).toEqual(['$9', '$1,840.00', '–', '-$5 (-9%)']);
});

it('shows a file in the file manager, and takes it well when that fails', async () => {
  const { screen, main } = await renderInWindow(<MarkdownContent content="In /tmp/a.txt" />, {
    answers: {
      'artifacts.revealInFinder': () => {
        // The link has to catch this itself: Vitest fails a run that leaves a rejected promise
        // unhandled.
        throw new Error('Gone');
      },
    },
  });
  await screen.getByRole('button', { name: 'a.txt' }).click();
  await vi.waitFor(() =>
    expect(main.calls).toContainEqual({
      path: 'artifacts.revealInFinder',
      input: { filePath: '/tmp/a.txt' },
    }),
  );
});

it('opens a source', async () => {
  const { screen } = await renderInWindow(
    <CitationProvider citations={[citation]}>
      <MarkdownContent content="Owed[cite:2]" />
    </CitationProvider>,
  );
  await screen.getByRole('button', { name: 'View source [2]' }).click();
  const dialog = screen.getByRole('dialog', { name: 'Source [2]' });
  await expect.element(dialog.getByText('Owed in total')).toBeVisible();
  // `textContent` puts nothing between elements, so labels and values run together. The tool's
  // name is shown in readable form, without its prefix.
  expect(dialog.element().textContent).toContain('ToolList invoicesQueryselect 1Result');
  await expect.element(dialog.getByRole('cell', { name: 'Tallowgate' })).toBeVisible();
  // The check covers the whole body, while the dialog is still open.
  expect(accessibilityFindings(document.body)).toEqual([]);
  await dialog.getByRole('button', { name: 'Close' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
});

// With a handler of its own, the screen gets the citation and the scope of the text, and no dialog
// may open beside it.
it('leaves a source to the screen that wants to show it', async () => {
  const onCitationClick = vi.fn<(shown: Citation, scopeId?: string) => void>();
  const { screen } = await renderInWindow(
    <CitationProvider citations={[citation]} onCitationClick={onCitationClick}>
      <MarkdownContent content="Owed[cite:2]" citationScopeId="message" />
    </CitationProvider>,
  );
  await screen.getByRole('button', { name: 'View source [2]' }).click();
  expect(onCitationClick).toHaveBeenCalledExactlyOnceWith(citation, 'message');
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

/**
 * Many lines change their meaning as more arrives: `Setext` is a paragraph until the dashes below
 * make it a heading, and a row of cells is no table before its divider line. The fence holds lines
 * that would be a heading and a list outside it.
 */
const ANSWER = `Intro line
***bold*** start

# Prices
- one
- two

  more of two
1) first

| a | b |
|---|:-:|
| 1 | 2 |
text after

~~~js
# no heading

- no list
~~~
> quote
lazy

Setext
---
    code by indent

***
last *word*`;

describe('a text that grows', () => {
  const container = document.createElement('div');
  const draw = (root: ReturnType<typeof createRoot>, text: string) => {
    // Without `flushSync` React could draw later, and the HTML read below would be that of the
    // text before.
    flushSync(() => root.render(<MarkdownBody text={text} variant="chat" />));
    // Line breaks between blocks are not drawn; ids differ from text to text.
    return container.innerHTML.replaceAll(/>\s+</g, '><').replaceAll(/_r_\w+_/g, '');
  };

  // In the second case the end reaches back: `[link][x]` is plain text until its address is
  // defined two lines on, so a block drawn long ago must still change.
  it.each([
    ['with everything', ANSWER],
    [
      'whose links and notes are explained at the end',
      `${ANSWER}\n\nA [link][x] and a note.[^1]\n\n[x]: https://a.example\n[^1]: Noted.`,
    ],
  ])('reads like one that came whole: %s', (_, answer) => {
    const growing = createRoot(container);
    // `Array.from` counts whole characters and `slice` counts UTF-16 units. They agree while the
    // answer is plain ASCII; an emoji in it would leave the last states short of the end.
    const states = Array.from(answer, (__, index) => draw(growing, answer.slice(0, index + 1)));
    // The container is shared, so each root must let go of it before the next one is created.
    growing.unmount();
    for (const [index, state] of states.entries()) {
      const whole = createRoot(container);
      const text = answer.slice(0, index + 1);
      // The text is compared with itself so that a failure shows at which prefix the two drawings
      // part.
      expect([text, state]).toEqual([text, draw(whole, text)]);
      whole.unmount();
    }
  });
});
