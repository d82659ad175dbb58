/*
 * These browser tests type, paste and undo in a real `DocumentEditor` and compare the text it
 * emits. Most go through `open`, which mounts the editor in a small host and returns a live
 * handle: `write` plays a change from outside, and `lines` outlines the latest content. Since
 * edits reach the host asynchronously, assertions that follow typing usually poll. The remaining
 * tests call the storage helpers directly, or mount the editor late to watch layout and focus.
 */
import { useBlockNoteEditor } from '@blocknote/react';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { type Block, blockSelfText, parseDocumentJson } from '#shared/documents/index.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DocumentEditor } from './DocumentEditor.tsx';
import { extractFirstHeadingLevel1PlainText, firstLineOf, serializeBlocks } from './storedBlocks.ts';

/**
 * `more` comes last and can replace the single plain run, as the table test does with its
 * `content`.
 */
const block = (id: string, text: string, more: Partial<Block> = {}): Block => ({
  id,
  type: 'paragraph',
  props: {},
  content: [{ type: 'text', text, styles: {} }],
  children: [],
  ...more,
});
const stored = (...blocks: Block[]) => JSON.stringify({ schemaVersion: 1, blocks });
/**
 * Each level adds two spaces to the lines it gets from below, so a child of a child ends up with
 * four.
 */
const outline = (blocks: Block[]): string[] =>
  blocks.flatMap((one) => [
    `${one.type}: ${blockSelfText(one)}`,
    ...outline(one.children).map((line) => `  ${line}`),
  ]);

/**
 * Returns an object that is rewritten at every render. Read `host.content` and `host.write` from
 * it when they are needed, since a destructured copy would go stale.
 */
async function open(initial: string) {
  const host = {
    content: initial,
    write: (_content: string) => {},
    editor: undefined as unknown as ReturnType<typeof useBlockNoteEditor>,
    onTitle: vi.fn(),
    lines: () => outline(parseDocumentJson(host.content).blocks),
  };
  // `useBlockNoteEditor` finds the editor through context, so this has to be drawn as a child of
  // the editor.
  function Reach() {
    Object.assign(host, { editor: useBlockNoteEditor() });
    return null;
  }
  function Host() {
    const [content, write] = useState(initial);
    // The same state setter serves both ways. Called by the editor it is an edit; called by a test
    // it hands over text that the editor never emitted, which counts as a change from outside.
    Object.assign(host, { content, write });
    return (
      <DocumentEditor
        isEditable
        content={content}
        onChange={write}
        syncNameFromFirstHeading
        onDerivedTitleChange={host.onTitle}
      >
        <Reach />
      </DocumentEditor>
    );
  }
  await renderInWindow(<Host />);
  return host;
}

const text = () => page.getByRole('textbox', { name: 'Document text' });

test('the cursor and the undo steps outlast a change from outside, which is not emitted as an edit', async () => {
  const given = stored(block('a', 'First'), block('b', 'Second'), block('c', 'Third'));
  const host = await open(given);
  await page.getByText('Second').click();
  await userEvent.keyboard('{End}!');
  await expect.poll(host.lines).toContain('paragraph: Second!');
  await userEvent.keyboard('{Control>}z{/Control}');
  // Exact equality holds because an editor whose document is back to what was loaded emits the
  // given string, not its own spelling of it.
  await expect.poll(() => host.content).toBe(given);

  const theirs = stored(block('a', 'First, at length'), block('b', 'Second'), block('c', 'Last'));
  host.write(theirs);
  await expect.element(page.getByText('Last')).toBeVisible();
  // An emission caused by the load would have put the editor's own spelling here.
  expect(host.content).toBe(theirs);
  // Typed without another click, so the words land after "Second" only if the cursor survived the
  // replaced text around it.
  await userEvent.keyboard(' half');
  await expect
    .poll(host.lines)
    .toEqual(['paragraph: First, at length', 'paragraph: Second half', 'paragraph: Last']);
});

test('numbers stand under each other by their ends, until one of them is no number', async () => {
  const row = (...texts: string[]) => ({
    cells: texts.map((cell) => [{ type: 'text', text: cell, styles: {} }]),
  });
  const rows = [row('Item', 'Price'), row('Sign', '$1,200.00'), row('Paint', '$20.00')];
  const content = { type: 'tableContent', columnWidths: [null, null], rows };
  await open(stored(block('a', '', { type: 'table', content } as unknown as Partial<Block>)));
  const cell = (name: string) => page.getByText(name, { exact: true });
  await expect.element(cell('$20.00')).toHaveStyle({ textAlign: 'right' });
  // The heading is no number but follows its column, while the first column keeps its side.
  await expect.element(cell('Price')).toHaveStyle({ textAlign: 'right' });
  await expect.element(cell('Paint')).not.toHaveStyle({ textAlign: 'right' });
  await cell('$20.00').click();
  // One cell that reads "$20.00 or so" is enough to take the alignment from the column.
  await userEvent.keyboard('{End} or so');
  await expect.element(cell('$20.00 or so')).not.toHaveStyle({ textAlign: 'right' });
});

test('a typed heading is reported as the title, and its removal too', async () => {
  const host = await open('');
  await text().click();
  await userEvent.keyboard('# Quote');
  // The title is reported after a pause in typing, so the mock is polled for its last call.
  await expect.poll(() => host.onTitle.mock.lastCall).toEqual(['Quote']);
  // Five presses delete the five letters of "Quote". The heading that remains is empty, which
  // counts as no title.
  await userEvent.keyboard('{Backspace>5/}');
  await expect.poll(() => host.onTitle.mock.lastCall).toEqual([null]);
});

test('a document with a kind of block that is not known is never opened for editing', async () => {
  const host = await open(stored(block('a', 'Known')));
  host.write(stored(block('a', 'Known'), block('b', 'New', { type: 'fromALaterVersion' })));
  // The editor was already open, so this also covers the switch to read-only text in mid-session.
  // The next write is readable and opens an editor again.
  await expect.element(page.getByText('it is read-only', { exact: false })).toBeVisible();
  host.write(stored(block('a', 'Known again')));
  await expect.element(text()).toHaveTextContent('Known again');
});

/**
 * Word marks a list item as an ordinary paragraph: the depth is in `mso-list` and the marker is
 * literal text inside an "Ignore" span. Below, "1." has to become a numbered item and "o" at level
 * 2 a bullet nested in it, with neither marker left in the words.
 */
const wordItem = (level: number, marker: string, words: string) =>
  `<p class=MsoListParagraph style='mso-list:l0 level${level} lfo1'><![if !supportLists]><span><span style='mso-list:Ignore'>${marker}<span>&nbsp;</span></span></span><![endif]>${words}<o:p></o:p></p>`;
/**
 * `blockSelfText` gives a table as Markdown, so the HTML and the tab-separated cells can be held
 * to the same expectation.
 */
const cells = '| Item | Price |\n| --- | --- |\n| Sign | 20 |';

// Each case gives a name, the clipboard's formats by MIME type, and the outline that the paste
// should leave.
test.each<[string, Record<string, string>, string[]]>([
  [
    'Word',
    {
      'text/plain': 'Plan\n1. One\n2. Two',
      'text/html': `<html><head><style>p{margin:0}</style></head><body><h2>Plan</h2>${wordItem(1, '1.', 'One')}\n${wordItem(2, 'o', 'Inner')}\n${wordItem(1, '2.', 'Two')}<p class=MsoNormal><span style='color:black'>End</span></p></body></html>`,
    },
    [
      'heading: Plan',
      'numberedListItem: One',
      '  bulletListItem: Inner',
      'numberedListItem: Two',
      'paragraph: End',
    ],
  ],
  [
    'a spreadsheet',
    {
      'text/plain': 'Item\tPrice\nSign\t20\n',
      'text/html': `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><body><table><col width=64 span=2><tr><td class=xl65>Item</td><td>Price</td></tr><tr><td>Sign</td><td align=right>20</td></tr></table></body></html>`,
    },
    [`table: ${cells}`],
  ],
  ['cells as plain text', { 'text/plain': 'Item\tPrice\r\nSign\t20\r\n' }, [`table: ${cells}`]],
  ['plain text', { 'text/plain': 'Dear <name>\n2 x 3' }, ['paragraph: Dear <name>', 'paragraph: 2 x 3']],
])('pastes from %s', async (_source, formats, expected) => {
  const host = await open(stored());
  await text().click();
  const clipboardData = new DataTransfer();
  for (const [format, data] of Object.entries(formats)) clipboardData.setData(format, data);
  // A constructed event carries its own data, so the system clipboard is not involved. It is
  // cancelable so that a handler can stop the browser's own paste.
  text()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  // Empty paragraphs beside the pasted blocks are dropped from the comparison, as they are not
  // what is tested.
  await expect.poll(() => host.lines().filter((line) => line !== 'paragraph: ')).toEqual(expected);
  // Only the Word case has a colour in it, and that must not reach the stored text.
  expect(host.content).not.toContain('black');
});

test('an edit that cannot be stored is shown as an error until the next one that can', async () => {
  const host = await open(stored(block('a', 'Text')));
  await page.getByText('Text', { exact: true }).click();
  // `emit` reads `editor.document`, so replacing that getter with a block that lacks its id makes
  // the serializer refuse while the real document goes on taking keys.
  const broken = vi
    .spyOn(host.editor, 'document', 'get')
    .mockReturnValue([{ type: 'paragraph', children: [] }] as never);
  await userEvent.keyboard('{End}1');
  await expect.element(page.getByText('cannot be stored', { exact: false })).toBeVisible();
  broken.mockRestore();
  await userEvent.keyboard('2');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  // The "1" typed during the refusal was never lost from the editor, so it is stored together with
  // the "2".
  expect(host.lines()).toEqual(['paragraph: Text12']);
});

test('proposals stay out of the stored text at any depth, and the title is the first heading with words', () => {
  // The words double as the id, so an id left behind by a dropped block would show in the stored
  // text too.
  const heading = (words: string, props = {}) => block(words, words, { type: 'heading', props });
  const result = serializeBlocks([
    block('proposal', '', { type: 'copilotEdit', children: [heading('Proposed')] }),
    heading('  '),
    heading('Deep', { level: 9 }),
    block('item', 'Item', {
      children: [block('ghost', 'Ghost', { type: 'aiGhost' }), heading(' Title ', { level: 0 })],
    }),
  ])!;
  expect(parseDocumentJson(result.text)).toEqual(result.document);
  expect(result.text).not.toMatch(/Ghost|Proposed/);
  // The blank heading is passed over and level 9 does not count, but level 0 does. The search goes
  // into children, and the title comes back trimmed.
  expect(extractFirstHeadingLevel1PlainText(result.document)).toBe('Title');

  const letter = [block('empty', ' '), block('first', `Dear Ines, ${'we thank you '.repeat(9)}`)];
  // The blank block is skipped. The line of 128 characters is cut to 58, at the end of a word; the
  // next word would have made it 62.
  expect(firstLineOf({ blocks: letter })).toBe('Dear Ines, we thank you we thank you we thank you we thank');
});

// With a root font of 16px, the bar's placeholder changes at 292px and 588px of inner width, so
// these widths cover three rows, two rows and one.
test.each([280, 420, 900])(
  'the text keeps its place when the bar above it is drawn (%i wide)',
  async (width) => {
    await page.viewport(width, 600);
    function Opened() {
      const [isOpen, setIsOpen] = useState(false);
      if (!isOpen) return <button onClick={() => setIsOpen(true)}>Open</button>;
      return (
        <DocumentEditor isEditable aiEnabled content={stored(block('a', 'First'))} onChange={() => {}} />
      );
    }
    await renderInWindow(<Opened />);
    const places: [buttons: number, top: number | undefined][] = [];
    // A mutation observer runs before the browser paints, so it also catches the short state in
    // which the placeholder stands in for the buttons. A place is noted whenever the number of
    // buttons changes.
    const observer = new MutationObserver(() => {
      const { length } = document.querySelectorAll('.quick-bar button');
      const top = document.querySelector('.bn-editor')?.getBoundingClientRect().top;
      if (top !== undefined && places.at(-1)?.[0] !== length) places.push([length, top]);
    });
    observer.observe(document.body, { childList: true, subtree: true });
    await page.getByRole('button', { name: 'Open' }).click();
    await expect.poll(() => places.length).toBeGreaterThan(1);
    observer.disconnect();
    // Without a first record of zero buttons the comparison of heights would prove nothing, as the
    // placeholder would not have been seen.
    expect(places[0]?.[0]).toBe(0);
    expect(new Set(places.map(([, top]) => top)).size).toBe(1);
  },
);

// Filling the field focuses it in both cases. With words in it the "!" stays there; empty, it
// gives way, and the "!" lands at the end of the document.
test.each([
  { typed: 'Price list', field: 'Price list!', text: 'Brass letters' },
  { typed: '', field: '', text: 'Brass letters!' },
])('an editor that loads late takes the focus unless the owner writes elsewhere: "$typed"', async (shown) => {
  const content = stored(block('a', 'Brass letters'));
  // Replaced at each render of `Page`, so it does nothing until the page has been drawn.
  let finishLoading = () => {};
  function Page() {
    const [isLoaded, setIsLoaded] = useState(false);
    finishLoading = () => setIsLoaded(true);
    return (
      <>
        <input aria-label="Name" />
        {isLoaded && <DocumentEditor autoFocus isEditable content={content} onChange={() => {}} />}
      </>
    );
  }
  await renderInWindow(<Page />);
  const name = page.getByRole('textbox', { name: 'Name' });
  await name.fill(shown.typed);
  finishLoading();
  await expect.element(text()).toBeVisible();
  await userEvent.keyboard('!');
  await expect.element(text()).toHaveTextContent(shown.text);
  await expect.element(name).toHaveValue(shown.field);
});
