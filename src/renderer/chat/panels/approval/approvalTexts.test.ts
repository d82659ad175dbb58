import { expect, it } from 'vitest';
import { approvalPresentationContext } from './approvalPresentationContext.ts';
import { documentEditOf, oldTextMapFromContent } from './DocumentEditApprovalBody.tsx';
import { replyToSend } from './replyToSend.ts';
import { describeSlideOp, isSlideEditArgs, type SlideOperation } from './slideOperations.ts';

it.each<[SlideOperation, string]>([
  [{ op: 'rewrite_text', plaintext: 'x'.repeat(60) }, `Change text to "${'x'.repeat(60)}"`],
  [{ op: 'rewrite_text', plaintext: 'x'.repeat(61) }, `Change text to "${'x'.repeat(57)}..."`],
  [{ op: 'rewrite_text' }, 'Change text to '],
  [
    { op: 'format_text', format: { fontSize: 24, bold: true, color: 'red' } },
    'Format text: Bold, Size 24, Color red',
  ],
  [{ op: 'format_text' }, 'Format text'],
  [{ op: 'add_element', role: 'title' }, 'Add new textbox (title)'],
  [{ op: 'reorder_slide', newIndex: 2 }, 'Move slide to position 3'],
  [{ op: 'reorder_slide' }, 'Move slide to position 1'],
  [{ op: 'set_cells' }, 'set_cells'],
  [
    { op: 'set_cells', row: 3, values: { Status: 'won', Note: null } },
    'Change row 3: Status: "won", Note: empty',
  ],
])('%j', (operation, text) => expect(describeSlideOp(operation)).toBe(text));

it('knows edits of slides from edits of documents', () => {
  const operations = [{ op: 'remove_blocks', ids: ['1'] }];
  const edit = (target: string, patch: object = { operations }) => ({ target, patch });
  expect(isSlideEditArgs('edit_slides', { operations })).toBe(true);
  expect(isSlideEditArgs('edit', edit('spreadsheet'))).toBe(true);
  expect(documentEditOf('edit', edit('spreadsheet'))).toBeUndefined();
  expect(documentEditOf('edit', edit('document'))).toEqual({ operations });
  const ops = [{ op: 'replace_text', find: 'the fee', replacement: 'the rate', scope: 'body' }];
  expect(documentEditOf('patch_document', { artifactId: 'a', ops })).toEqual({
    operations: [{ op: 'replace', find: 'the fee', content: 'the rate' }],
  });
  // What can't be read must show as it is, not as no change at all.
  expect(documentEditOf('edit', edit('document', { operations: [...operations, 'x'] }))).toBeUndefined();
});

it('reads what the blocks of a document say, at every depth', () => {
  const block = (id: string, text: string, children: object[] = []) => ({
    id,
    content: [{ type: 'text', text }],
    children,
  });
  const blocks = [block('1', 'One', [block('2', 'Two')])];
  const texts = { 1: 'One', 2: 'Two' };
  expect(Object.fromEntries(oldTextMapFromContent(JSON.stringify(blocks)))).toEqual(texts);
  expect(Object.fromEntries(oldTextMapFromContent(JSON.stringify({ blocks })))).toEqual(texts);
  expect(oldTextMapFromContent('Dear Ines').size).toBe(0);
});

it('builds the card from what the gate knows, and an empty list is a list', () => {
  const presentation = { browser: { allowedHosts: ['a.example'], offSite: 'b.example', realElement: '' } };
  expect(approvalPresentationContext({ presentation, connectionName: 5 })).toEqual({
    allowedHosts: ['a.example'],
    offSiteHost: 'b.example',
  });
  expect(approvalPresentationContext({ presentation, allowedHosts: [] })).toMatchObject({ allowedHosts: [] });
  expect(approvalPresentationContext({})).toEqual({});
});

it('takes a reply apart only when nothing of it gets lost', () => {
  const draft = 'Hi Ines,\n\nTo: be sure\n\nMarta';
  const asked = (words: string, note = 'No attachments. This sends one message to Gmail.') =>
    `Send this exact reply?\n\nFrom account: m@a.example\nTo: i@b.example\nSubject: Re: 1052\n\n${words}\n\n${note}`;
  expect(replyToSend(asked(draft))).toEqual({
    question: 'Send this exact reply?',
    facts: [
      ['From account', 'm@a.example'],
      ['To', 'i@b.example'],
      ['Subject', 'Re: 1052'],
    ],
    words: draft,
    note: 'No attachments. This sends one message to Gmail.',
  });
  expect(replyToSend(asked(draft, 'One attachment.'))).toBeUndefined();
  expect(replyToSend(draft)).toBeUndefined();
});
