/*
 * Checks which states are read from a location and which domains come back. Matches follow the
 * order of the state table, not that of the text.
 */
import { expect, test } from 'vitest';
import { toolContext } from '../toolContext.fixture.ts';
import { resolveProcurementDomains } from './resolveProcurementDomains.ts';

const resolve = (location: string) => resolveProcurementDomains.execute({ location }, toolContext());

// Codes count only in capitals and as whole tokens: "tx" gives no Texas, and "INDEED" no Indiana.
test.each([
  ['TX/CA', ['California', 'Texas']],
  ['tx, ohio', ['Ohio']],
  ['West  Virginia; Arkansas', ['Arkansas', 'West Virginia']],
  ['Virginia and West Virginia', ['Virginia', 'West Virginia']],
  ['Washington, D.C.', ['District of Columbia']],
  ['Indianapolis, nationwide, INDEED', []],
])('the states of %s', async (location, matchedStates) => {
  expect(await resolve(location)).toMatchObject({ matchedStates });
});

test('a domain is listed once', async () => {
  // Arrays are compared in full, so a repeated domain would fail.
  expect(await resolve('ME OR')).toMatchObject({
    includeDomains: ['maine.gov', 'oregon.gov', 'oregonbuys.gov'],
  });
});
