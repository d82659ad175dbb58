/*
 * Pins down two readers of loosely shaped input: one drops values it can't use, the other gives up
 * on the whole text when its form differs.
 */
import { expect, it } from 'vitest';
import { approvalPresentationContext } from './approvalPresentationContext.ts';
import { replyToSend } from './replyToSend.ts';

it('builds the card from what the gate knows, and an empty list is a list', () => {
  const presentation = { browser: { allowedHosts: ['a.example'], offSite: 'b.example', realElement: '' } };
  // The numeric `connectionName` and the empty `realElement` must both be missing from the result.
  expect(approvalPresentationContext({ presentation, connectionName: 5 })).toEqual({
    allowedHosts: ['a.example'],
    offSiteHost: 'b.example',
  });
  // The empty list on the props must win over `a.example` in the presentation.
  expect(approvalPresentationContext({ presentation, allowedHosts: [] })).toMatchObject({ allowedHosts: [] });
  expect(approvalPresentationContext({})).toEqual({});
});

it('takes a reply apart only when nothing of it gets lost', () => {
  // Blank lines and a line starting with "To:" inside the draft must stay part of the words, not
  // be read as another fact.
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
  // Another closing note means another form, so nothing is taken apart and no attachment goes
  // unmentioned.
  expect(replyToSend(asked(draft, 'One attachment.'))).toBeUndefined();
  expect(replyToSend(draft)).toBeUndefined();
});
