/*
 * Saves one website credential against a test database and a test keychain, then asks for the
 * readiness of a workspace that the save never mentioned.
 */
import { expect, onTestFinished, test } from 'vitest';
import { saveWebsiteCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { packageReadiness } from './readiness.ts';

useTestDatabase();

test('a credential that the owner has saved is there for a plugin in every workspace', () => {
  onTestFinished(provide(keychain, testKeychain()));
  saveWebsiteCredential({ name: 'bank', field: 'password', value: 'correct horse' });
  // Only 'bank' has been saved, so 'shop' shows that a name without a stored credential comes back
  // as missing.
  const credentials = ['bank', 'shop'].map((name) => ({ name, usedBy: [] }));
  const { items } = packageReadiness('second', { connections: [], credentials, modelProviders: [] });
  expect(items.map(({ status }) => status)).toEqual(['ready', 'missing']);
});
