/*
 * Pins down how a text is found and replaced across the runs of a Word paragraph, and which
 * operations of a model's answer are accepted. The cases are written as runs, wrapped in a
 * paragraph, changed as a tree and compared as XML, so a lost tab or format would show up as well.
 */
import { expect, test } from 'vitest';
import { parseXml, serializeXml } from '../office/xmlTree.ts';
import { parseOps } from './replaceOps.ts';
import { applyReplaceTextToTree } from './replaceText.ts';

/**
 * Writes a run just as the serializer does, since the comparison is by string: `xml:space` only
 * for a space at either end, and an empty text as a closed tag.
 */
const run = (text: string, properties = '') =>
  `<w:r>${properties}<w:t${/^ | $/.test(text) ? ' xml:space="preserve"' : ''}>${text}</w:t></w:r>`.replace(
    '<w:t></w:t>',
    '<w:t/>',
  );
const bold = (text: string) => run(text, '<w:rPr><w:b/></w:rPr>');
const TAB = '<w:r><w:tab/></w:r>';
/**
 * A text box holds a paragraph inside a run, so paragraphs can be nested.
 */
const inBox = (text: string) => `<w:r><w:txbxContent><w:p>${run(text)}</w:p></w:txbxContent></w:r>`;

function replace(runs: string, find: string, replacement: string) {
  const tree = parseXml(`<w:p>${runs}</w:p>`);
  const count = applyReplaceTextToTree(tree, { find, replacement });
  return { count, runs: serializeXml(tree).slice('<w:p>'.length, -'</w:p>'.length) };
}

// The new text goes into the first run that the match touches, with that run's format, and the
// others lose only their matched part: "an an", "nu", "al fee" become "an x", "" and " fee". Curly
// quotes, dashes and odd spaces match plain ones, but an exact match wins.
test.each([
  [bold('annual ') + run('report'), 'annual report', 'yearly summary', bold('yearly summary') + run('')],
  [run('an an') + bold('nu') + run('al fee'), 'annual', 'x', run('an x') + bold('') + run(' fee')],
  [run('A “big”\u00A0 deal – now'), ' "big" deal - ', '"small"', run('A &quot;small&quot; now')],
  [run('“a” or "a"'), '"a"', 'b', run('“a” or b')],
  [run('Wait… what'), 'Wait...', '', run(' what')],
  [run('R&amp;D&#8217;s 007'), 'R&D’s', '<A> &amp; $&\u0001', run('&lt;A&gt; &amp;amp; $&amp; 007')],
  [run('Sum') + TAB + run('100'), 'Sum 100', 'Total', run('Total') + TAB + run('')],
  [
    `<w:del>${run('50')}</w:del><w:ins>${run('50')}</w:ins>`,
    '50',
    '60',
    `<w:del>${run('50')}</w:del><w:ins>${run('60')}</w:ins>`,
  ],
  [run('Text') + inBox('Boxed'), 'Boxed', 'New', run('Text') + inBox('New')],
])('in %s replaces %j by %j', (runs, find, replacement, expected) => {
  expect(replace(runs, find, replacement)).toEqual({ count: 1, runs: expected });
});

// Case counts, blank searches find nothing, and a match cannot run from a paragraph into a box
// within it.
test.each([
  [run('Report'), 'report'],
  [run('a') + TAB + run('b'), '\t'],
  [run('Text') + inBox('Boxed'), 'TextBoxed'],
  [run('ab'), '  '],
])('leaves %s as it is for %j', (runs, find) => {
  expect(replace(runs, find, 'x')).toEqual({ count: 0, runs });
});

test('refuses a text that occurs twice, and changes nothing', () => {
  const xml = `<?xml version="1.0"?>\r\n<!-- a --><w:body><w:p w:id="a&amp;b">${run('fee')}</w:p> <w:p>${run('a fee')}</w:p></w:body>`;
  const tree = parseXml(xml);
  expect(() => applyReplaceTextToTree(tree, { find: 'fee', replacement: '' })).toThrow(
    expect.objectContaining({
      message: 'ambiguous: "fee" matched 2 times',
      code: 'ambiguous',
      matchCount: 2,
    }),
  );
  // Only the white space after the XML declaration may differ; the rest must be unchanged.
  expect(serializeXml(tree).replace(/\?>\s*/, '?>\r\n')).toBe(xml);
});

test('keeps the usable operations of what a model wrote', () => {
  const op = 'replace_text';
  const raw = [
    null,
    { op: 'delete', find: 'a' },
    { op, find: '' },
    { op, find: 5 },
    { op, find: 'a', scope: 'footers' },
    { op, find: 'b', replacement: 'c', scope: 'body' },
  ];
  expect(parseOps(raw)).toEqual([
    { op, find: 'a', replacement: '', scope: 'all' },
    { op, find: 'b', replacement: 'c', scope: 'body' },
  ]);
  // A single operation outside a list is not accepted.
  expect(parseOps({ op, find: 'a' })).toEqual([]);
});
