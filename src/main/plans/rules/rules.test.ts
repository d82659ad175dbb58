/*
 * Checks that a declaration outranks a tool's name in deciding whether it fetches from outside,
 * and that the end of a field's name decides whether it is consequential.
 */
import { expect, test } from 'vitest';
import { isConsequentialField } from './fieldRules.ts';
import { isFetchTool } from './toolRoles.ts';

// In the last row the two declarations disagree: a single true is enough, because the rule asks
// for true before false.
test.each([
  ['search_bids', undefined, undefined, true],
  ['mcp_a1_searchMessages', undefined, undefined, true],
  ['research_plan', undefined, undefined, false],
  ['search_workspace', undefined, undefined, false],
  ['search_bids', false, undefined, false],
  ['list_bids', undefined, true, true],
  ['list_bids', true, false, true],
])('%s (declared: %s, by contract: %s) fetches from outside: %s', (name, declared, promised, expected) => {
  const of = (producesExternalRecords?: boolean) =>
    producesExternalRecords === undefined ? {} : { producesExternalRecords };
  expect(isFetchTool({ name, definition: of(declared), contract: of(promised) })).toBe(expected);
});

test('a field is consequential by what its name ends in', () => {
  const yes = [
    'to',
    'bcc',
    'toRecipients',
    'to_email',
    'emailAddress',
    'account_id',
    'amount_cents',
    'channel',
  ];
  // `toDate` becomes `to_date`, and a bare `to` counts only as the whole name.
  const no = ['photo', 'date_to', 'toDate', 'email_body', 'accountType', 'url', 'items'];
  expect([...yes, ...no].filter(isConsequentialField)).toEqual(yes);
});
