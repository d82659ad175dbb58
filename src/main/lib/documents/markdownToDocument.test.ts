/*
 * Checks the way from markdown to a block document and back to text, using the real editor on its
 * headless page. Most tests convert a short text and compare blocks or plain text, with partial
 * matches that ignore ids and default props. The claim tests pin down where a placeholder becomes
 * an item or block and where it must stay text. The last ones cover the page's globals and the
 * choice between stored JSON and markdown.
 */
import { describe, expect, it } from 'vitest';
import {
  type Block,
  documentToMarkdownLossy,
  documentToPlainText,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import {
  markdownToDocument,
  normalizeKnowledgeContent,
  normalizeMemoryContent,
  withHeadlessDom,
} from './markdownToDocument.ts';

it('reads markdown as the editor does', () => {
  // The ticked box depends on the `checked` getter that the headless page adds, and the blank line
  // inside the code on its tree walker.
  const markdown = [
    '# Prices',
    'A **bold** [site](https://a.test/?a=1&b=2)',
    '- [x] sent\n- [ ] paid',
    '- one\n  - two',
    '> quoted',
    '```ts\nif (a < b) {\n\n  go();\n}\n```',
    '---',
    '| Item | Price |\n| --- | --- |\n| Tea | `3` |',
  ].join('\n\n');
  const document = markdownToDocument(markdown);
  // The lossy text has no blank lines between blocks.
  const lines = (text: string) => text.split('\n').filter((line) => line !== '');
  expect(lines(documentToMarkdownLossy(document))).toEqual(lines(markdown));
  // Reading the serialised form back shows that the document schema accepts what the conversion
  // produces, with no block lost.
  expect(parseDocumentJson(JSON.stringify(document)).blocks).toHaveLength(document.blocks.length);
  // The editor opens no document without a block.
  expect(markdownToDocument('').blocks).toMatchObject([{ type: 'paragraph', content: [] }]);
});

// Words in angle brackets that are no HTML tags survive, closed or not. Real tags and comments
// vanish, and the comment leaves the spaces on both sides of it, hence two between "under" and
// "y". A film has no text at all.
it.each([
  ['Dear <Customer>, your List<String>', 'Dear <Customer>, your List<String>'],
  ['if a<b then <your company', 'if a<b then <your company'],
  ['x <u>under</u> <!-- note <b> --> y', 'x under  y'],
  ['<!DOCTYPE html><html><body><h1>Hi</h1></body></html>', 'Hi'],
  ['<video src="https://a.test/v.mp4"></video>', ''],
])('loses no word to what looks like a tag: %s', (markdown, text) => {
  expect(documentToPlainText(markdownToDocument(markdown))).toBe(text);
});

it('keeps the address of a film', () => {
  // The address is read through the `src` getter that the headless page adds; without it the url
  // would be empty.
  const [film] = markdownToDocument('<video src="https://a.test/v.mp4"></video>').blocks;
  expect(film).toMatchObject({ type: 'video', props: { url: 'https://a.test/v.mp4' } });
});

describe('sourced claims', () => {
  const text = (value: string) => ({ type: 'text', text: value });
  const inline = (id: string, render = 'inline') => ({ type: 'sourcedClaimInline', props: { id, render } });
  const convert = (markdown: string) => markdownToDocument(markdown);

  it('become blocks of their own and items of a sentence', () => {
    const { blocks, warnings } = convert(
      'Sales:\n{{claim-block:a-1}}\n{{claim-block:a-2|table}}\n\nUp {{claim:b}} on **{{claim:c|chip}}** a year',
    );
    // A claim block splits the paragraph even after a single line break. Without a suffix its
    // render is "block", and an inline claim's is "inline"; the word after the bar replaces
    // either.
    expect(blocks).toMatchObject([
      { type: 'paragraph', content: [text('Sales:')] },
      { type: 'sourcedClaimBlock', props: { id: 'a-1', render: 'block' }, children: [] },
      { type: 'sourcedClaimBlock', props: { id: 'a-2', render: 'table' }, children: [] },
      { content: [text('Up '), inline('b'), text(' on '), inline('c', 'chip'), text(' a year')] },
    ]);
    // A partial match ignores extra keys, so the absence of content needs its own check.
    expect(blocks[1]).not.toHaveProperty('content');
    expect(warnings).toEqual([]);
  });

  // A link cannot hold a claim, so it is cut in two around it, both halves with the same address.
  // Where nothing but the claim was linked, the address itself becomes the link's text, so that it
  // is not lost.
  it.each<[string, string, Partial<Block>]>([
    [
      'a link, which goes on after it',
      '[now {{claim:a}} more](https://a.test)',
      {
        content: [
          { type: 'link', href: 'https://a.test', content: [text('now ')] },
          inline('a'),
          { type: 'link', href: 'https://a.test', content: [text(' more')] },
        ] as never,
      },
    ],
    [
      'a link of nothing else, which keeps its address',
      '[{{claim:a}}](https://a.test)',
      {
        content: [
          inline('a'),
          { type: 'link', href: 'https://a.test', content: [text('https://a.test')] },
        ] as never,
      },
    ],
    ['a list', '- first {{claim:a}}', { content: [text('first '), inline('a')] as never }],
  ])('stand in %s', (_where, markdown, block) => {
    expect(convert(markdown).blocks[0]).toMatchObject(block);
  });

  // A cell holds only inline items, so the block placeholder stays as written, and the warning
  // names its id to make it findable.
  it('stand in the cells of a table; one that needs a paragraph stays text there', () => {
    const { blocks, warnings } = convert(
      '| A | B |\n| --- | --- |\n| {{claim:a}} | is {{claim-block:b|table}} |',
    );
    expect(blocks).toMatchObject([
      {
        type: 'table',
        content: {
          rows: [
            {},
            { cells: [{ content: [inline('a')] }, { content: [text('is {{claim-block:b|table}}')] }] },
          ],
        },
      },
    ]);
    expect(warnings).toEqual([expect.stringContaining('"b"')]);
  });

  it.each([
    '```\nsay {{claim:a}} or {{claim-block:b}} here\n```',
    'in `{{claim:a}}` code',
    '![{{claim:a}}](https://a.test/i.png)',
    '[site](https://a.test/{{claim:a}})',
  ])('stay as they were written where none can stand: %s', (markdown) => {
    const stored = JSON.stringify(convert(markdown).blocks);
    expect(stored).toContain('{{claim:a}}');
    // No private-use character and no claim item may be left behind in the stored blocks.
    expect(stored).not.toMatch(/\uE000|sourcedClaim/);
    // Only the code sample also has a block placeholder, which must stay on its line instead of
    // splitting the code.
    if (markdown.startsWith('```')) expect(stored).toContain('say {{claim:a}} or {{claim-block:b}} here');
  });
});

it('takes the page away again, also when the work fails', () => {
  const names = ['window', 'document'];
  // One global exists beforehand and the other does not, so both ways of cleaning up are covered:
  // putting the old value back and deleting the name.
  Reflect.set(globalThis, 'window', 'mine');
  try {
    expect(() =>
      withHeadlessDom(() => {
        // The nested call finds a page in place and only runs its function, so the globals must
        // still be there after it.
        withHeadlessDom(() => null);
        expect(names.map((name) => typeof Reflect.get(globalThis, name))).toEqual(['object', 'object']);
        throw new Error('failed');
      }),
    ).toThrow('failed');
    expect(Reflect.get(globalThis, 'window')).toBe('mine');
    expect('document' in globalThis).toBe(false);
  } finally {
    // Later tests in this file would otherwise run with a string as their `window`.
    Reflect.deleteProperty(globalThis, 'window');
  }
});

it('stores documents as they are and everything else from markdown', () => {
  // The space after the comma would be lost in a new serialisation, so an equal `json` proves that
  // the stored string is passed through. The parsed document gains an empty list of warnings that
  // the string lacks.
  const stored = `{"schemaVersion":1, "blocks":[]}`;
  expect(normalizeMemoryContent(stored)).toEqual({
    json: stored,
    document: { schemaVersion: 1, warnings: [], blocks: [] },
  });
  const { json, document } = normalizeMemoryContent('**Likes** tea');
  expect(JSON.parse(json)).toMatchObject({ schemaVersion: 1, blocks: [{ type: 'paragraph' }] });
  expect(documentToPlainText(document)).toBe('Likes tea');

  // The schema refuses this text, so it is read as markdown and its whole JSON becomes readable
  // prose. The migration treats the same text differently and sets it aside.
  const broken = '{"schemaVersion":1,"blocks":[{"type":5}]}';
  expect(documentToPlainText(parseDocumentJson(normalizeKnowledgeContent(broken)))).toBe(broken);
});
