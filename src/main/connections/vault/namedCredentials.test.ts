/*
 * Exercises the storing, reading, listing and deleting of credentials against a test database and
 * a test keychain. Named credentials are written through their own functions and then checked
 * either by reading them back or by looking at the rows. Two tests write rows past those
 * functions, to reach states that storeNamedCredential does not produce. Approved hosts are
 * checked along with deletion, because they must go with the last field.
 */
import { beforeEach, expect, test } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { credentials, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import {
  deleteConnectionCredentials,
  getConnectionCredential,
  storeConnectionCredential,
} from './connectionCredentials.ts';
import { upsertCredentialRow } from './credentialRows.ts';
import { approveCredentialHost, getApprovedHosts } from './hostApprovals.ts';
import {
  deleteNamedCredential,
  deleteNamedCredentialField,
  getNamedCredential,
  listNamedCredentials,
  storeNamedCredential,
} from './namedCredentials.ts';

useTestDatabase();
// The function that provide returns is handed on to Vitest, which runs it after the test as
// cleanup, so no keychain outlives its test.
beforeEach(() => provide(keychain, testKeychain()));

const storedRows = () => getDb().select().from(credentials).all();

test('a secret is kept encrypted, read back and replaced in place', () => {
  storeNamedCredential('w', 'portal', 'password', 'first secret');
  storeNamedCredential('w', 'portal', 'password', 'second secret');
  expect(getNamedCredential('w', 'portal', 'password')).toBe('second secret');
  // Both calls build the key named:w:portal:password, so the second must update the row and not
  // add one.
  expect(storedRows()).toHaveLength(1);
  const [row] = storedRows();
  // Base64 alone would hide the text, so it is undone first; latin1 then gives one character per
  // byte, and a plain secret would show.
  expect(Buffer.from(row!.encrypted, 'base64').toString('latin1')).not.toContain('second secret');
});

test('without the encryption of the system nothing is stored and everything reads as absent', () => {
  storeNamedCredential('w', 'portal', 'password', 'first secret');
  const takeBack = provide(keychain, testKeychain({ isAvailable: false }));
  // At 13 characters the value passes the length check, so the error comes from the keychain.
  expect(() => storeNamedCredential('w', 'other', 'password', 'second secret')).toThrow(
    'OS encryption is not available — cannot store credentials securely',
  );
  expect(getNamedCredential('w', 'portal', 'password')).toBeNull();
  takeBack();
  expect(storedRows()).toHaveLength(1);
});

test('a secret that no longer decrypts reads as absent', () => {
  getDb()
    .insert(credentials)
    .values({ key: 'named:w:portal:password', encrypted: 'AAAA', updatedAt: '2026-01-01T00:00:00.000Z' })
    .run();
  expect(getNamedCredential('w', 'portal', 'password')).toBeNull();
});

test('names are listed with their fields, for exactly one workspace', () => {
  // In an SQLite LIKE pattern the underscore stands for any character and case is ignored, so axb
  // and A_B would slip in if keys were matched that way.
  storeNamedCredential('a_b', 'mcp:svc:src', 'apiKey', '12345678');
  storeNamedCredential('a_b', 'Bank', 'user.name', '12345678');
  storeNamedCredential('a_b', 'Bank', 'password', '12345678');
  storeNamedCredential('axb', 'foreign', 'password', '12345678');
  storeNamedCredential('A_B', 'foreign', 'password', '12345678');
  // After the workspace prefix only "lonely" is left, with no colon to part name from field, so
  // the listing skips it.
  upsertCredentialRow('named:a_b:lonely', 'no field');
  expect(listNamedCredentials('a_b')).toEqual([
    { name: 'Bank', fields: ['password', 'user.name'] },
    { name: 'mcp:svc:src', fields: ['apiKey'] },
  ]);
});

test('deleting takes every field and every approved host of that name and of no other', () => {
  // The key of svc:src also starts with named:w:svc:, but its rest, src:user, holds a colon and is
  // left out.
  const names = ['svc', 'SVC', 'svc:src', 'svc2'];
  for (const name of names) {
    storeNamedCredential('w', name, 'user', 'somebody');
    storeNamedCredential('w', name, 'password', '12345678');
    approveCredentialHost('w', name, 'portal.example', { source: 'declared' });
  }
  deleteNamedCredential('w', 'svc');
  expect(listNamedCredentials('w').map(({ name }) => name)).toEqual(expect.arrayContaining(names.slice(1)));
  expect(names.map((name) => getApprovedHosts('w', name).length)).toEqual([0, 1, 1, 1]);

  // One of two stored fields goes, so the approval stays; the next deletion takes the last one and
  // the approval with it.
  deleteNamedCredentialField('w', 'SVC', 'user');
  expect(getApprovedHosts('w', 'SVC')).toEqual(['portal.example']);
  deleteNamedCredentialField('w', 'SVC', 'password');
  expect(getApprovedHosts('w', 'SVC')).toEqual([]);
});

test('the credentials of one connection go together', () => {
  storeConnectionCredential('c1', 'path', '/');
  storeConnectionCredential('c1', 'token', 't1');
  // The id c10 begins with c1, so a deletion by bare prefix would take this one too.
  storeConnectionCredential('c10', 'token', 't10');
  deleteConnectionCredentials('c1');
  expect(getConnectionCredential('c1', 'token')).toBeNull();
  expect(getConnectionCredential('c1', 'path')).toBeNull();
  expect(getConnectionCredential('c10', 'token')).toBe('t10');
});
