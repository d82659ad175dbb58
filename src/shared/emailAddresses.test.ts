/*
 * Checks that parseAddressList returns the addresses of a clear list in order, an empty array for
 * a blank one, and undefined for the whole list as soon as one entry is ambiguous.
 */
import { expect, test } from 'vitest';
import { parseAddressList } from './emailAddresses.ts';

test.each<[string, string[] | undefined]>([
  ['a@x.org; Bob <b@x.org>,', ['a@x.org', 'b@x.org']],
  ['"Byron, Ada" <a@x.org>, "b@x.org" <b@x.org>', ['a@x.org', 'b@x.org']],
  [' ', []],
  ['"<b@x.org>, " <a@x.org>', undefined],
  ['b@x.org <a@x.org>', undefined],
  ['a@x.org b@x.org', undefined],
  ['"a@x.org', undefined],
  ['Team: <a@x.org>;', undefined],
  ['a@x.org (b@x.org)', undefined],
  ['a@x.org,\u2028b@x.org', undefined],
])('the list %j names %j', (list, addresses) => {
  expect(parseAddressList(list)?.map(({ address }) => address)).toEqual(addresses);
});
