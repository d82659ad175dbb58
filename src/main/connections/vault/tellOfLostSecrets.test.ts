/*
 * Takes one database through three keychains: one that works, one that is unavailable and one that
 * refuses to decrypt. The stored rows stay the same throughout, so only the keychain decides which
 * notice stands after each call of tellOfLostSecrets.
 */
import { expect, it, onTestFinished } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { unreadDataNotices } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { storeConnectionCredential } from './connectionCredentials.ts';
import { upsertCredentialRow } from './credentialRows.ts';
import { storeNamedCredential } from './namedCredentials.ts';
import { tellOfLostSecrets } from './tellOfLostSecrets.ts';

useTestDatabase();

it('tells a keychain that is missing from one that is new, and lists once what to enter again', () => {
  onTestFinished(provide(keychain, testKeychain()));
  addConnection('books', { transport: 'builtin', integrationId: 'quickbooks' });
  upsertCredentialRow('apikey:anthropic', 'sk-one');
  storeConnectionCredential('books', 'access_token', 'secret');
  // No connection has this id, so the lookup by id finds no name to list for it.
  storeConnectionCredential('removed', 'access_token', 'secret');
  storeNamedCredential('workspace', 'Supplier: portal', 'password', 'long enough');
  storeNamedCredential('workspace', 'mcp:tavrin-rfp-apis:govcon.api', 'apiKey', 'long enough');
  tellOfLostSecrets();
  expect(unreadDataNotices()).toEqual([]);

  // Vitest runs these callbacks last first, so the stacked keychains are taken back in reverse
  // order.
  onTestFinished(provide(keychain, testKeychain({ isAvailable: false })));
  tellOfLostSecrets();
  expect(unreadDataNotices()).toMatchObject([
    { text: expect.stringMatching(/still there.+install GNOME Keyring/) as string },
  ]);

  const refuse = () => {
    throw new Error('Encrypted with another key.');
  };
  // Encryption still counts as available here, so the rows are tried one by one and each reads as
  // null.
  onTestFinished(provide(keychain, { ...testKeychain(), decryptString: refuse }));
  tellOfLostSecrets();
  // The second call raises the notice under the same id, and one entry must remain.
  tellOfLostSecrets();
  expect(unreadDataNotices()).toMatchObject([
    {
      text: expect.stringMatching(
        /in Settings: the Anthropic key, the sign-in to .+, “Supplier: portal”, the GovCon key\.$/,
      ) as string,
    },
  ]);
});
