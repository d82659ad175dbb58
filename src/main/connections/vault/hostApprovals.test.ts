/*
 * Checks how hosts are normalized and how approvals are stored and looked up per workspace-like
 * first argument and credential name, using a test database.
 */
import { expect, test } from 'vitest';
import { credentialHostBindings, getDb, getSqlite } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { approveCredentialHost, getApprovedHosts, normalizeHost } from './hostApprovals.ts';

useTestDatabase();

test.each([
  ['  Portal.EXAMPLE:8443 ', 'portal.example'],
  ['[::1]:8080', '[::1]'],
  ['portal.example..', 'portal.example'],
  [' :443 ', ''],
])('%j is the host %j', (host, normalized) => {
  expect(normalizeHost(host)).toBe(normalized);
});

test('the first approval of a host stays, and no host is no approval', () => {
  // The port and letter case are dropped, so the second call names the same host and leaves the
  // first row's source and run as they were. The blank host adds no row.
  approveCredentialHost('w', 'bank', 'API.Portal.example:443', { source: 'user_approval', runId: 'r1' });
  approveCredentialHost('w', 'bank', 'api.portal.example', { source: 'declared' });
  approveCredentialHost('w', 'bank', '  ', { source: 'declared' });
  expect(getDb().select().from(credentialHostBindings).all()).toEqual([
    expect.objectContaining({ host: 'api.portal.example', source: 'user_approval', originRunId: 'r1' }),
  ]);
  expect(getApprovedHosts('w', 'bank')).toEqual(['api.portal.example']);
  expect(getApprovedHosts('other', 'bank')).toEqual([]);
});

test('a lookup that fails approves nothing', () => {
  approveCredentialHost('w', 'bank', 'portal.example', { source: 'declared' });
  // Without its table the query fails, and the lookup must answer with an empty list instead of
  // throwing.
  getSqlite().exec('DROP TABLE credential_host_bindings');
  expect(getApprovedHosts('w', 'bank')).toEqual([]);
});
