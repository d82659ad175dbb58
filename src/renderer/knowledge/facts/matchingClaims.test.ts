/*
 * Checks matchingClaims by the order of the statements it returns, for several pairs of status and
 * search text.
 */
import { expect, test } from 'vitest';
import { matchingClaims } from './matchingClaims.ts';

const claims = [
  { statement: 'Late', predicate: 'pays', status: 'active', confidence: 0.5 },
  { statement: 'Calls', predicate: 'prefers', status: 'active', confidence: 0.5 },
  { statement: 'Early', predicate: 'pays', status: 'disputed', confidence: 0.1 },
  { statement: 'Cash', predicate: 'pays', status: 'archived', confidence: 0.9 },
] as const;

// "Early" leads despite its 0.1 because it is disputed. "Late" and "Calls" tie at 0.5 and keep
// their input order.
test.each([
  ['active', '', ['Late', 'Calls']],
  ['all', '', ['Early', 'Cash', 'Late', 'Calls']],
  ['active', 'PAY', ['Late']],
  ['all', 'ca', ['Cash', 'Calls']],
])('%s claims with "%s" are %j', (status, search, statements) => {
  expect(matchingClaims(claims, status, search).map(({ statement }) => statement)).toEqual(statements);
});
