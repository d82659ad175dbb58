/*
 * Grants the wishes one by one to a single business, which stays open from first to last.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { Business } from './Business.ts';
import { wishes } from './wishes.ts';

const business = new Business();
beforeAll(() => business.open());
afterAll(() => business.close());

it.each(wishes)('$name', async (wish) => {
  const { faults } = await business.grant(wish);
  expect(faults).toEqual([]);
});
