/*
 * Runs the button filter and the link extraction against one small card about a van lease. The
 * table changes one field at a time in a candidate that would otherwise pass, and looks at the
 * rule of the first drop; `undefined` means that the candidate was kept. Two further tests cover
 * what the table cannot show: how several candidates compete, and which links of a text are
 * offered.
 */
import { expect, it } from 'vitest';
import { sourceLinks } from './cardForActions.ts';
import { filterGeneratedActions, type FilterContext } from './filterGeneratedActions.ts';
import type { CandidateAction } from './generatedAction.ts';

/**
 * The cases lean on these values: the phone number is written here with country code and brackets
 * but in a case as 555 010 2030, and the catalog has no `open_link`, so a proposed link fails.
 */
const context: FilterContext = {
  cardText:
    'The van lease ends. Ask dana@lease.example or call +1 (555) 010-2030; see https://lease.example/renew.',
  existingButtons: ['Send email', 'Mark read'],
  openQuestions: ['What is the current mileage of the van?'],
  roomTools: new Set(['search_mail']),
  catalog: { reconnect_source: [{ target: 'gmail', label: 'Gmail' }] },
};

/**
 * The defaults must break no rule, or a case could fail for a reason other than the field it
 * changes.
 */
const candidate = (more: Partial<CandidateAction>): CandidateAction => ({
  label: 'Compare the lease offers',
  objective: 'Compare them.',
  grounding: 'van lease',
  expectedTools: ['tavrin'],
  ...more,
});

// The first broken rule decides, so a row must pass the rules before its own. "Compare " six times
// is 47 characters once trimmed, above the limit of 40.
it.each<[Partial<CandidateAction>, string | undefined]>([
  [{ objective: ' ' }, 'malformed'],
  [{ label: 'Compare '.repeat(6) }, 'label_length'],
  [{ label: 'Review the details' }, 'generic_label'],
  [{ label: '?!' }, 'generic_label'],
  [{ label: 'Send the reply' }, 'duplicates_existing_button'],
  [{ label: 'Send the lease to Dana' }, undefined],
  [{ label: 'Lease offers' }, 'label_not_verb'],
  [{ label: 'Re-send the lease' }, undefined],
  [{ label: 'Archive 18c2f0a9b7d3e411' }, 'label_has_id'],
  [{ label: 'Track order 100200300400' }, undefined],
  [{ label: 'Merge the duplicate cards' }, 'room_homework'],
  [{ label: 'Look up the current mileage' }, 'room_homework'],
  [{ grounding: 'the overdue invoice' }, 'ungrounded'],
  [
    { objective: 'Write to Dana@lease.example, call 555 010 2030, read https://lease.example/renew.' },
    undefined,
  ],
  [{ objective: 'Save lease.pdf from lease.example by 2027-03-31.' }, undefined],
  [{ objective: 'Write to ana@lease.example.' }, 'unknown_address'],
  [{ objective: 'Write to dana@lease.example.net.' }, 'unknown_address'],
  [{ objective: 'Open https://lease.example/renew?balance=900' }, 'unknown_address'],
  [{ objective: 'Upload it to files.elsewhere.net' }, 'unknown_address'],
  [{ objective: 'Call 555 010 9999' }, 'unknown_address'],
  [{ expectedTools: [' '] }, 'no_tools'],
  [{ expectedTools: ['search_mail', 'send_mail'] }, 'tool_not_in_room'],
  [{ catalog: { entry: 'constructor', target: 'gmail' } }, 'catalog_invalid'],
  [{ catalog: { entry: 'open_link', target: 'https://elsewhere.net' } }, 'catalog_invalid'],
])('%j breaks the rule %s', (fields, rule) => {
  expect(filterGeneratedActions([candidate(fields)], context).dropped[0]?.rule).toBe(rule);
});

it('keeps a fix before all else, one primary button, and each label once', () => {
  // Empty objective and tools are allowed here because the candidate has a catalog entry.
  const fix = { objective: '', expectedTools: [], catalog: { entry: 'reconnect_source', target: 'gmail' } };
  const { kept, dropped } = filterGeneratedActions(
    [
      { label: 'Compare the offers', primary: true },
      { label: 'List the costs' },
      { label: 'Write a lease brief' },
      { label: 'Write lease brief!' },
      { label: ' Reconnect Gmail ', primary: true, ...fix },
    ].map(candidate),
    context,
  );
  // Four candidates are valid. The fix moves from last to first, which pushes "Write a lease
  // brief" out of the three places, and of the two that claim to be primary the first in the new
  // order wins.
  expect(kept.map(({ key, primary }) => [key, primary])).toEqual([
    ['reconnect-gmail', true],
    ['compare-the-offers', false],
    ['list-the-costs', false],
  ]);
  // The repeated label is found while the candidates are checked, the surplus only afterwards,
  // hence this order.
  expect(dropped.map(({ rule }) => rule)).toEqual(['duplicate_label', 'too_many']);
});

it('offers each real link once, under the host that it leads to', () => {
  // The same link stands twice with different punctuation behind it; the redirect and the
  // unsubscribe link must both vanish.
  const text = `(https://shop.example/a). https://shop.example/a, https://www.google.com/url?q=x
    https://shop.example/unsubscribe https://bank.example@thief.example/login`;
  expect(sourceLinks(text).map(({ label }) => label)).toEqual(['shop.example', 'thief.example']);
});
