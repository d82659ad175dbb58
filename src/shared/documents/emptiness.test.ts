/*
 * Runs one table of stored contents, each with its type, through the check for emptiness. The
 * helpers build only the fields that the check reads, so blocks here have no ids or props.
 */
import { expect, test } from 'vitest';
import { isEffectivelyEmpty } from './emptiness.ts';

const blocks = (...list: object[]) => JSON.stringify({ schemaVersion: 1, blocks: list });
const paragraph = (item: object, children: object[] = []) => ({
  type: 'paragraph',
  content: [item],
  children,
});
const text = (value: string) => ({ type: 'text', text: value });
/**
 * All around the given cell is blank, so that cell alone decides the result.
 */
const sheet = (cell: unknown) => JSON.stringify({ sheets: [{ rows: [null, { A: '', B: null, C: cell }] }] });

// Zero and false are values and count as content. "2026." is kept because a bare list number has
// at most two digits.
test.each<[string, string | null, boolean]>([
  ['folder', 'text', true],
  ['html', '<p></p>', false],
  ['slides', '# Markdown', true],
  ['slides', 'null', true],
  ['dashboard', '{"slides":[]}', true],
  ['slides', '{"slides":[{}]}', false],
  ['spreadsheet', sheet(''), true],
  ['spreadsheet', sheet(0), false],
  ['spreadsheet', sheet(false), false],
  ['spreadsheet', sheet({ formula: '=A1' }), false],
  ['note', null, true],
  ['note', '# \n- [ ] \n> ', true],
  ['note', '- x', false],
  ['note', '2026.', false],
  ['document', blocks(paragraph(text(' ')), { type: 'heading', content: [] }), true],
  ['document', blocks(paragraph(text(''), [paragraph(text('Nested'))])), false],
  ['document', blocks({ type: 'image' }), false],
  ['document', blocks(paragraph({ type: 'sourcedClaimInline' })), false],
])('a %s that holds %j is empty: %s', (type, content, isEmpty) => {
  expect(isEffectivelyEmpty(content, type)).toBe(isEmpty);
});
