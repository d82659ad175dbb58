/*
 * Checks how a stored type and content become a preview. The first test demands one exact result
 * for the same text held as markdown and as blocks, which keeps the two readers in step. The cases
 * after it use `toMatchObject`, so a field that a case leaves out is not checked.
 */
import { expect, test } from 'vitest';
import { markdownToDocument } from '#main/lib/index.ts';
import { buildArtifactPreview } from './buildArtifactPreview.ts';

/**
 * The underscores of `snake_case_name` must stay while those around `_Lit_` go, and the row of
 * dashes and the code fences must yield no line.
 */
const MARKDOWN = `# **Offer** for [Ada](https://example.com)

1. snake_case_name
   - _Lit_

| Item | Size | Price |
| --- | --- | --- |
| Sign | L | 12 |

\`\`\`
code
\`\`\``;

test('a text has the same lines as markdown and as blocks', () => {
  for (const content of [MARKDOWN, JSON.stringify(markdownToDocument(MARKDOWN))]) {
    expect(buildArtifactPreview({ type: 'report', content })).toEqual({
      kind: 'text',
      lines: [
        { kind: 'heading', text: 'Offer for Ada' },
        { kind: 'bullet', text: 'snake_case_name' },
        { kind: 'bullet', text: 'Lit' },
        { kind: 'row', text: 'Item', value: 'Size · Price' },
        { kind: 'row', text: 'Sign', value: 'L · 12' },
        { kind: 'paragraph', text: 'code' },
      ],
    });
  }
});

const SHEET = {
  name: 'Costs',
  columns: [{ field: 'a', headerName: 'Sum' }, { field: 'b' }],
  rows: [{ a: { formula: '=1+1', value: 2 } }],
};

// In the last case the tags go before the entities are decoded, so `&lt;b&gt;` survives as text,
// the heading that repeats the title is dropped, and the `x` after the body is ignored.
test.each<[string, string, object]>([
  ['folder', 'text', { kind: 'empty' }],
  ['note', '{"schemaVersion":1,"blocks":[7]}', { kind: 'empty' }],
  ['spreadsheet', JSON.stringify({ sheets: [SHEET] }), { columns: ['Sum', 'b'], rows: [['2', '']] }],
  ['slides', '# Plan\n## For 2027\n\n---\n\n# Two', { title: 'Plan', subtitle: 'For 2027', count: 2 }],
  ['slides', '- Only a point', { title: 'Only a point', subtitle: null }],
  ['html', '<p>One<script>two()', { title: null, lines: [{ text: 'One' }] }],
  [
    'html',
    '<head><TITLE>A &amp; B</TITLE></head><body><header><h1>A &amp; B</h1></header><p>1 &lt;b&gt; 2</p></body>x',
    { title: 'A & B', lines: [{ text: '1 <b> 2' }] },
  ],
])('the preview of a %s that holds %j', (type, content, preview) => {
  expect(buildArtifactPreview({ type, content })).toMatchObject(preview);
});
