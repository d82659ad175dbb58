/*
 * Checks how a recipient is judged against the owner's addresses, and which declared addresses
 * count as his.
 */
import { expect, test } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { classifyRecipient, resolveSelfAddresses } from './recipients.ts';

useTestDatabase();

// Dots and plus parts are ignored for googlemail.com but not for example.org. A list, or an
// address used as the display name of another, is no single address.
test.each([
  ['Ada <Ada@Example.org> ', 'recipient_is_self'],
  ['a.da+bills@googlemail.com', 'recipient_is_self'],
  ['a.da@example.org', 'recipient_external'],
  ['ada@example.org, bob@example.org', 'recipient_not_an_address'],
  ['bob@example.org <ada@example.org>', 'recipient_not_an_address'],
  ['#general', 'recipient_not_an_address'],
  ['{{customer.email}}', 'recipient_templated'],
  [' ', 'recipient_missing'],
  [7, 'recipient_missing'],
])('a message to %s: %s', (recipient, reasonCode) =>
  expect(classifyRecipient(recipient, ['ada@example.org', 'ada@googlemail.com'])).toMatchObject({
    reasonCode,
  }),
);

test('the owner declares further addresses as his own', () => {
  expect(resolveSelfAddresses('w')).toEqual([]);
  // The two spellings fold into one; the word without a domain and the number are dropped without
  // spoiling the rest.
  upsertSetting('w', 'self_addresses', '["Ada@Example.org", "ada@example.org", "nobody", 7]');
  expect(resolveSelfAddresses('w')).toEqual(['ada@example.org']);
  // Valid JSON that is no array counts as nothing declared, and does not throw.
  upsertSetting('w', 'self_addresses', '{"a":1}');
  expect(resolveSelfAddresses('w')).toEqual([]);
});
