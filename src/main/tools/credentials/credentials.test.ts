/*
 * Checks how agents get at saved credentials: use_credential answers with references, and
 * verifyCredential grades them without showing a value. Before each test the setup stores a login
 * named bank and an API key under a long source name, and puts in an audit trail that collects
 * events in accesses. The undo functions gathered in takeBack restore the shared state afterwards,
 * so a test that replaces more must add its own undo there.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { findTemplate, storeNamedCredential } from '#main/connections/index.ts';
import { type AuditEvent, type AuditTrail } from '#main/db/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { useCredential } from './useCredential.ts';
import { verifyCredential } from './verifyCredential.ts';

useTestDatabase();

let takeBack: (() => void)[];
const accesses: AuditEvent[] = [];
beforeEach(() => {
  accesses.length = 0;
  const log: AuditTrail = {
    auditStrict: () => null,
    auditLenient: (_workspaceId, event) => {
      accesses.push(event);
      return null;
    },
  };
  // The fallback is written onto the template object itself, so it has to be deleted again after
  // the test.
  const finance = findTemplate('tavrin-finance-apis')!;
  finance.sourceCredentialNamedFallbacks = { 'finance.api': ['finnhub'] };
  takeBack = [
    provide(keychain, testKeychain()),
    replaceAuditTrail(log),
    () => delete finance.sourceCredentialNamedFallbacks,
  ];
  // Storing has to come after the test keychain is provided, because the values can be read back
  // only with the keychain that was in place then.
  storeNamedCredential('w', 'bank', 'username', 'ann@example.org');
  storeNamedCredential('w', 'bank', 'password', 'correct horse');
  storeNamedCredential('w', 'mcp:tavrin-finance-apis:finance.api', 'apiKey', 'YOUR_API_KEY_HERE');
});
// Undone last to first, so a keychain that a test provided on top goes before the one from the
// setup.
afterEach(() => takeBack.toReversed().forEach((undo) => undo()));

test('an agent gets references, and its turn masks the values from then on', async () => {
  const context = toolContext();
  const answer = await useCredential.execute({ name: 'bank' }, context);
  expect(answer).toEqual({
    password: '{{credential:bank.password}}',
    username: '{{credential:bank.username}}',
  });
  expect(context.task.secretsAccessed?.get('correct horse')).toBe('[REDACTED:bank.password]');
  expect(accesses).toMatchObject([{ action: 'credential.access', details: { scope: 'all_fields' } }]);
  expect(JSON.stringify(accesses)).not.toContain('horse');
});

test('a credential is found under the name that it is stored under now', async () => {
  const answer = await useCredential.execute({ name: 'Finnhub', field: 'apiKey' }, toolContext());
  expect(answer).toEqual({ apiKey: '{{credential:mcp:tavrin-finance-apis:finance.api.apiKey}}' });
  expect(accesses).toMatchObject([{ objectName: 'mcp:tavrin-finance-apis:finance.api.apiKey' }]);
});

test('the type of a source finds a key that still stands under a former name', async () => {
  // No other entry has a field called token: the one from the setup holds apiKey. The answer can
  // therefore come only from the former name.
  storeNamedCredential('w', 'finnhub', 'token', 'an older key');
  const answer = await useCredential.execute({ name: 'Finance.API', field: 'token' }, toolContext());
  expect(answer).toEqual({ token: '{{credential:finnhub.token}}' });
});

test.each([
  [{}, 'name is required'],
  [{ name: 'gone' }, 'Credential "gone" not found'],
  [{ name: 'bank', field: 'pin' }, 'Credential "bank" field "pin" not found'],
])('%j is refused', async (input, error) => {
  expect(await useCredential.execute(input, toolContext())).toEqual({ error });
});

test('what can no longer be decrypted is not readable, and asking for it is still recorded', async () => {
  // A second keychain can't decrypt what the first one encrypted, while the names and fields stay
  // listed.
  takeBack.push(provide(keychain, testKeychain()));
  const answer = await useCredential.execute({ name: 'bank' }, toolContext());
  expect(answer).toEqual({ error: 'Credential "bank" has no readable fields' });
  expect(accesses).toHaveLength(1);
  expect(verifyCredential('w', { name: 'bank', field: 'password' }).level).toBe('present');
});

test('grades a reference without its value', () => {
  const grade = (name: string, field: string) => verifyCredential('w', { name, field });
  expect(grade('gone', 'password').level).toBe('missing');
  expect(grade('bank', 'pin').level).toBe('present');
  // This key decrypts but fits the first placeholder pattern, as it starts with "YOUR_" and goes
  // on to "KEY". The bank password fits none and gets the top grade.
  expect(grade('Finnhub', 'apiKey').level).toBe('decryptable');
  const real = grade('bank', 'password');
  expect(real).toMatchObject({ level: 'structurally_valid', source: 'workspace_byok' });
  expect(real.fingerprint).not.toBe(grade('bank', 'username').fingerprint);
});
