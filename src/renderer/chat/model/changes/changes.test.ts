import { describe, expect, it } from 'vitest';
import { labelFor, parseApprovalJsonText, updateApprovalArgAtPath, type ArgPath } from './approvalArgs.ts';
import { computeDiff, diffWords } from './diffTokens.ts';
import { buildCopilotChanges, describeDocOp, type DocumentOperation } from './documentOperations.ts';

describe('word differences', () => {
  const marks = { same: '', removed: '-', added: '+' };
  const brief = (before: string, after: string) =>
    diffWords(before, after).map(({ type, value }) => `${marks[type]}${value}`);

  it.each([
    ['a b c', 'a x c', ['a ', '-b', '+x', ' c']],
    ['a\nb', 'a\nb', ['a\nb']],
    ['', '', []],
    ['', 'new', ['+new']],
    ['old', '', ['-old']],
    ['one two', 'two one', ['-one ', 'two', '+ one']],
  ])('%j to %j', (before, after, segments) => expect(brief(before, after)).toEqual(segments));

  it('replaces long texts whole', () => {
    const long = 'word '.repeat(3000);
    expect(brief(long, `${long}end`)).toEqual([`-${long}`, `+${long}end`]);
  });
});

describe('line differences', () => {
  const marks = { same: ' ', remove: '-', add: '+' };
  const brief = (original: string, proposed: string) =>
    computeDiff(original, proposed).map(({ kind, text }) => marks[kind] + text);

  it.each([
    ['a\nb\nc', 'a\nx\nc', [' a', '-b', '+x', ' c']],
    ['', 'new', ['-', '+new']],
    ['a\nb', 'a\nb', [' a', ' b']],
    ['a\na', 'a\na\na', ['+a', ' a', ' a']],
    ['a\nb\nc', 'c\na', ['-a', '-b', ' c', '+a']],
  ])('%j to %j', (original, proposed, lines) => expect(brief(original, proposed)).toEqual(lines));

  it('still answers for texts that are too long to compare', () => {
    const lines = (word: string) => Array.from({ length: 9000 }, (_, index) => word + index).join('\n');
    const diff = computeDiff(`${lines('a')}\nend`, `${lines('b')}\nend`);
    expect(diff.map(({ kind }) => kind).filter((kind, index, all) => kind !== all[index - 1])).toEqual([
      'remove',
      'add',
      'same',
    ]);
    expect(diff).toHaveLength(18_001);
  });
});

describe('changes to a document', () => {
  const text = (content: string) => [{ type: 'text', text: content }];
  const bullet = { type: 'bulletListItem', content: text('Call Ines') };
  const empty = { type: 'paragraph', content: [] };

  it.each<[DocumentOperation, string, string | undefined]>([
    [{ op: 'update_block', type: 'paragraph', content: [] }, 'Edit paragraph', '(cleared)'],
    [{ op: 'update_block', block: { content: 'Hello' } }, 'Edit block', '"Hello"'],
    [{ op: 'update_block', type: 'heading', props: { level: 2 } }, 'Reformat heading 2', undefined],
    [{ op: 'insert_blocks', blocks: [empty, bullet, empty] }, 'Add bullet', '"Call Ines"'],
    [{ op: 'insert_blocks', blocks: [empty, empty] }, 'Add 2 blocks', undefined],
    [{ op: 'remove_blocks' }, 'Remove 0 blocks', undefined],
    [
      { op: 'replace_blocks', ids: ['1'], blocks: [bullet, empty, bullet] },
      'Replace 1 block with 3 new',
      'bullet: "Call Ines"\nbullet: "Call Ines"',
    ],
    [{ op: 'move_block' }, 'Move block', undefined],
    [{ op: 'sort' }, 'sort', undefined],
  ])('%j', (operation, title, preview) => {
    const described = describeDocOp(operation);
    expect([described.title, described.preview]).toEqual([title, preview]);
  });

  it('shows the texts before and after', () => {
    const old: Record<string, string> = { 1: 'A', 2: ' ', 3: 'B' };
    const operations: DocumentOperation[] = [
      { op: 'remove_blocks', ids: ['1', '2', '3'] },
      { op: 'update_block', id: '1', content: text('C') },
      { op: 'replace_blocks', ids: ['3'], blocks: [bullet] },
      { op: 'move_block', id: '1' },
      { op: 'insert_after', find: 'Pay', content: ' now' },
    ];
    expect(buildCopilotChanges(operations, (id) => old[id] ?? '')).toEqual([
      { label: 'Remove 3 blocks', before: 'A\n\nB' },
      { label: 'Edit block', before: 'A', after: 'C' },
      { label: 'Replace 1 block with 1 new', before: 'B', after: 'Call Ines' },
      { label: 'Move block' },
      { label: 'Add text', before: 'Pay', after: 'Pay now' },
    ]);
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
    const before = structuredClone(args);
    expect(updateApprovalArgAtPath(args, path, value)).toEqual({ ...args, ...changed });
    expect(args).toEqual(before);
  });

  it.each<[ArgPath, string]>([
    [[], 'Choose a field to edit'],
    [['to', 0, 'x'], 'This text does not contain editable fields'],
    [['to', 2], 'The selected field is no longer in this request'],
    [['to', 'length'], 'The selected field is no longer in this request'],
    [['constructor'], 'The selected field is no longer in this request'],
    [['amount', 'x'], 'The selected field is no longer in this request'],
  ])('refuses %j', (path, message) => expect(() => updateApprovalArgAtPath(args, path, 1)).toThrow(message));

  it('edits a text whose numbers would not survive as plain text', () => {
    expect(parseApprovalJsonText('{"id":12345678901234567891}')).toBeUndefined();
    expect(parseApprovalJsonText(' [1]')).toEqual([1]);
    expect(parseApprovalJsonText('"a"')).toBeUndefined();
  });

  it.each([
    ['DisplayName', 'Display Name'],
    ['vendor_ref', 'Vendor ref'],
    ['APAccountRef', 'APAccount Ref'],
    ['__', '__'],
    [0, 'Item 1'],
  ])('labels %s', (step, label) => expect(labelFor(step)).toBe(label));
});
