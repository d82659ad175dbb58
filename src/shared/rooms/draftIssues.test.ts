/*
 * Checks the rules that hold a card back: wording in its draft, unanswered questions, questions
 * without choices, and the key that marks two cards as copies. The draft samples go through
 * `issuesOf`, which sets no questions, so that only the wording can raise an issue.
 */
import { expect, test } from 'vitest';
import { cardTwinKey } from './cardTwinKey.ts';
import { draftIssues, questionChoicesRefusal } from './draftIssues.ts';

const issuesOf = (draft: string, values = {}) =>
  draftIssues({ workType: 'draft', missing: [], values, draft });

// Each second cell holds several drafts split at "|", so a sample cannot contain that character.
// The sample with a line break shows that a promise is found across lines.
test.each([
  ['Replace draft', 'Hi [name]|See [2024]|Hi {{name}}|Price: tbd'],
  [
    'This reply has no',
    'It is attached|Attached are two|Please find the attached|see attached|I’ve attached|Ive attached|I have attached|Im attaching it|I am attaching it|Attaching an offer',
  ],
  [
    'This promises',
    'I’m available|I am finalizing|We get back to you|Let us circle back|Let me find out|I am looking into it|Jo will follow up|I’ll confirm|I will send the\nquote on Friday|I’ll do it EOD',
  ],
  ['Missing from reviewed', 'Your attachment didn’t come through|The attachment did not come through'],
  ['Write a draft', ' '],
])('"%s…" is the one issue of each such draft', (issue, drafts) => {
  // The draft stands in both arrays only to name the failing sample. Comparing whole arrays also
  // fails on a second issue.
  for (const draft of drafts.split('|'))
    expect([draft, ...issuesOf(draft)]).toEqual([draft, expect.stringContaining(issue)]);
});

test('citations, links, look-alikes and promises that rest on an answer pass', () => {
  // A bracketed number of up to three digits is a citation, so [12] passes while [2024] above does
  // not.
  expect(
    issuesOf('As agreed [12], see [our terms](https://example.com). This attached garage is nearby.'),
  ).toEqual([]);
  // The filler is 15 times 8, or 120 characters, which puts "Friday" beyond the 100 that a promise
  // may span.
  expect(issuesOf(`I will keep it. ${'Thanks. '.repeat(15)}Enjoy Friday.`)).toEqual([]);
  // Any answer that is not blank turns the promise check off.
  expect(issuesOf('I will send it by Friday.', { when: 'Friday' })).toEqual([]);
});

/**
 * `constructor` is a key that every plain object inherits, so it would seem answered if inherited
 * members counted.
 */
const missing = [
  { key: 'who', label: 'Who?' },
  { key: 'constructor', label: 'Which builder?' },
];

test('unanswered questions hold back every card but an action', () => {
  const card = { missing, values: { who: 'Jo' }, draft: '' };
  expect(draftIssues({ ...card, workType: 'decision' })).toEqual(['Which builder?']);
  expect(draftIssues({ ...card, workType: 'action' })).toEqual([]);
});

test('questions that make the owner type are refused unless they are marked open', () => {
  expect(questionChoicesRefusal(missing)).toMatch(/^Not saved: "who", "constructor" have no choices\./);
  expect(questionChoicesRefusal(missing.slice(0, 1))).toMatch(/^Not saved: "who" has no choices\./);
  expect(questionChoicesRefusal([{ key: 'sum', label: 'How much?', open: true }])).toBeNull();
});

test('only open cards about the same problem are twins', () => {
  const source = { kind: 'provided', reference: 'r', label: '', excerpt: '' } as const;
  const card = {
    programId: 'p',
    status: 'needs_input',
    workType: 'decision',
    title: 'Order 41: who?',
    source,
    missing,
  } as const;
  // Reversed questions and other punctuation give the same key, because question keys are sorted
  // and titles reduced to words and numbers.
  expect(cardTwinKey({ ...card, title: 'order 41 — Who', missing: missing.toReversed() })).toBe(
    'p|decision|constructor,who|order 41 who',
  );
  expect(cardTwinKey({ ...card, title: 'Order 42: who?' })).not.toBe(cardTwinKey(card));
  // There are two questions, so `slice(2)` leaves none, and a card that asks nothing has no twin.
  for (const other of [
    { status: 'deferred' },
    { workType: 'draft' },
    { missing: missing.slice(2) },
  ] as const) {
    expect(cardTwinKey({ ...card, ...other })).toBeNull();
  }
});
