/*
 * Pins down how changes to a request are shown and made: differences by word, differences by line,
 * and edits at a path within the arguments. The two difference groups write each piece as a mark
 * and its text, so that the expected lists read like a diff.
 */
import { describe, expect, it } from 'vitest';
import {
  labelFor,
  parseApprovalJsonText,
  updateApprovalArgAtPath,
  type ArgPath,
} from '#shared/approval/index.ts';
import { computeDiff, diffWords } from './diffTexts.ts';

describe('word differences', () => {
  const marks = { same: '', removed: '-', added: '+' };
  const brief = (before: string, after: string) =>
    diffWords(before, after).map(({ type, value }) => `${marks[type]}${value}`);

  // Spaces between replaced words belong to both phrases, though they are the same in both texts.
  // A line break ends a phrase, so the price and the age stay apart.
  it.each([
    ['a b c', 'a x c', ['a ', '-b', '+x', ' c']],
    ['a\nb', 'a\nb', ['a\nb']],
    ['', '', []],
    ['', 'new', ['+new']],
    ['old', '', ['-old']],
    ['one two', 'two one', ['-one ', 'two', '+ one']],
    ['When you start it', 'Mondays at 9:00', ['-When you start it', '+Mondays at 9:00']],
    ['To a@tax.example.', 'To b@shop.example.', ['To ', '-a@tax.example', '+b@shop.example', '.']],
    ['Oakes,28.00,Elm 9', 'Oakes,30.80,Elm 9', ['Oakes,', '-28.00', '+30.80', ',Elm 9']],
    ['Price: 140\nAge: 5', 'Price: 155\nAge: 6', ['Price: ', '-140', '+155', '\nAge: ', '-5', '+6']],
  ])('%j to %j', (before, after, segments) => expect(brief(before, after)).toEqual(segments));

  it('replaces long texts whole', () => {
    // Words and spaces make 6000 tokens, above the limit of 2000, so nothing is compared although
    // only the end differs.
    const long = 'word '.repeat(3000);
    expect(brief(long, `${long}end`)).toEqual([`-${long}`, `+${long}end`]);
  });
});

describe('line differences', () => {
  const marks = { same: ' ', remove: '-', add: '+' };
  const brief = (original: string, proposed: string) =>
    computeDiff(original, proposed).map(({ kind, text }) => marks[kind] + text);

  // An empty text still has one line, an empty one, which is why it shows as removed.
  it.each([
    ['a\nb\nc', 'a\nx\nc', [' a', '-b', '+x', ' c']],
    ['', 'new', ['-', '+new']],
    ['a\nb', 'a\nb', [' a', ' b']],
    ['a\na', 'a\na\na', ['+a', ' a', ' a']],
    ['a\nb\nc', 'c\na', ['-a', '-b', ' c', '+a']],
  ])('%j to %j', (original, proposed, lines) => expect(brief(original, proposed)).toEqual(lines));

  it('still answers for texts that are too long to compare', () => {
    // The 18,000 changed lines are above the limit for a comparison; only the shared last line is
    // still recognised.
    const lines = (word: string) => Array.from({ length: 9000 }, (_, index) => word + index).join('\n');
    const diff = computeDiff(`${lines('a')}\nend`, `${lines('b')}\nend`);
    // Keeps the first of each run of equal kinds, which leaves just the order of the blocks.
    expect(diff.map(({ kind }) => kind).filter((kind, index, all) => kind !== all[index - 1])).toEqual([
      'remove',
      'add',
      'same',
    ]);
    // 9000 removed, 9000 added and the one shared line.
    expect(diff).toHaveLength(18_001);
  });
});

describe('edits of a request', () => {
  const args = { to: ['a', 'b'], body: '{"note":"x","rows":[1,2]}', amount: 4, empty: null };

  it.each<[ArgPath, unknown, object]>([
    [['to', 1], 'c', { to: ['a', 'c'] }],
    [['body', 'rows', 0], 9, { body: '{"note":"x","rows":[9,2]}' }],
    [['body'], 'plain', { body: 'plain' }],
    [['empty'], 'set', { empty: 'set' }],
  ])('changes %j', (path, value, changed) => {
    // A deep copy, since a shallow one would share the list in "to" and hide a change made in
    // place.
    const before = structuredClone(args);
    expect(updateApprovalArgAtPath(args, path, value)).toEqual({ ...args, ...changed });
    expect(args).toEqual(before);
  });

  // "length" and "constructor" can be read from any list or object, yet they are no fields of the
  // request.
  it.each<[ArgPath, string]>([
    [[], 'Choose a field to edit'],
    [['to', 0, 'x'], 'This text does not contain editable fields'],
    [['to', 2], 'The selected field is no longer in this request'],
    [['to', 'length'], 'The selected field is no longer in this request'],
    [['constructor'], 'The selected field is no longer in this request'],
    [['amount', 'x'], 'The selected field is no longer in this request'],
  ])('refuses %j', (path, message) => expect(() => updateApprovalArgAtPath(args, path, 1)).toThrow(message));

  it('edits a text whose numbers would not survive as plain text', () => {
    // The number is beyond what a JavaScript number holds exactly, so parsing and writing it back
    // would alter it.
    expect(parseApprovalJsonText('{"id":12345678901234567891}')).toBeUndefined();
    expect(parseApprovalJsonText(' [1]')).toEqual([1]);
    expect(parseApprovalJsonText('"a"')).toBeUndefined();
  });

  // A space goes only between a small letter and a capital, so "APA" stays whole. Positions count
  // from 1 for the reader.
  it.each([
    ['DisplayName', 'Display Name'],
    ['vendor_ref', 'Vendor ref'],
    ['APAccountRef', 'APAccount Ref'],
    ['__', '__'],
    [0, 'Item 1'],
  ])('labels %s', (step, label) => expect(labelFor(step)).toBe(label));
});
