/*
 * Checks the round trip of a configuration through `sealConnectionConfig`, the database row and
 * `readConnectionConfig`, with a test keychain behind the vault. Each test writes its rows through
 * `addConnection`, sealed or deliberately unsealed, and compares what the accessor gives back.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import {
  MissingConfigSecretError,
  readConnectionConfig,
  sealConnectionConfig,
  STORED_SECRET,
} from './connectionConfig.ts';
import { addConnection } from './connectionRows.fixture.ts';

useTestDatabase();

let takeBack: () => void;
beforeEach(() => {
  takeBack = provide(keychain, testKeychain());
});
afterEach(() => takeBack());

const local = (env: Record<string, string>): ConnectionConfig => ({
  transport: 'stdio',
  command: 'node',
  args: [],
  env,
});

test('secrets go to the vault and come back only through the accessor', () => {
  // `EMPTY` has nothing to hide: it stays an empty string in the row and gets no entry in the
  // vault.
  const sealed = sealConnectionConfig('c', local({ KEY: 's3cret', EMPTY: '' }));
  addConnection('c', sealed);
  expect(JSON.stringify(getDb().select().from(connections).all())).not.toContain('s3cret');
  expect(readConnectionConfig('c')).toEqual(local({ KEY: 's3cret', EMPTY: '' }));
});

test('what the window sends back unchanged keeps its value, the rest is replaced', () => {
  sealConnectionConfig('c', local({ KEPT: 'one', GONE: 'two' }));
  // The reference for `KEPT` is resolved to `one` from the first sealing. `GONE` is not among the
  // new values, so the rewritten vault entry no longer has it.
  addConnection('c', sealConnectionConfig('c', local({ KEPT: STORED_SECRET, NEW: 'three' })));
  expect(readConnectionConfig('c')).toEqual(local({ KEPT: 'one', NEW: 'three' }));

  const http: ConnectionConfig = { transport: 'http', url: 'https://a.example/', headers: { 'X-Key': 'h' } };
  getDb()
    .update(connections)
    .set({ config: sealConnectionConfig('c', http) })
    .run();
  expect(readConnectionConfig('c')).toEqual(http);
});

test('an older row with its secrets written out is still read', () => {
  // Stored without sealing, so no value refers to the vault and none is looked up there.
  addConnection('old', local({ KEY: 'plain' }));
  expect(readConnectionConfig('old')).toEqual(local({ KEY: 'plain' }));
});

test('a secret that is not there is named instead of started without', () => {
  // The row refers to a value that was never put in the vault for this id.
  addConnection('copied', local({ KEY: STORED_SECRET }));
  expect(() => readConnectionConfig('copied')).toThrow(MissingConfigSecretError);
  expect(readConnectionConfig('missing')).toBeNull();
});
