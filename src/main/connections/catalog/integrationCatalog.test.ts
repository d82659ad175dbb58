/*
 * Checks the catalog from two sides. The real entries go through the validator and are compared
 * with what the solution packs and the Google server's tool lists name, so a change in those
 * places can fail here. The validator's rules are then tried on small made-up templates, and the
 * lookup by connection on rows in a test database.
 */
import { expect, test } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { channelTools } from '#main/mcp-servers/google-workspace/fixedQueries/channelTools.ts';
import { inboxTools } from '#main/mcp-servers/google-workspace/fixedQueries/inboxTools.ts';
import { pilotTools } from '#main/mcp-servers/google-workspace/fixedQueries/pilotTools.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  assertIntegrationCatalogValid,
  assertTemplatesValid,
  INTEGRATION_CATALOG,
  templateFor,
  validateTemplate,
} from './integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';

useTestDatabase();

/**
 * Sound as it stands: it has no `kind`, no remote field and no callback port. The given fields are
 * spread last and win, so a reported problem comes from them alone.
 */
const template = (fields: Partial<IntegrationTemplate>): IntegrationTemplate => ({
  id: 'x',
  name: 'X',
  description: '',
  skill: 'custom',
  trust: 'community',
  permissions: {},
  ...fields,
});

test('the catalog is sound and names every entry once', () => {
  expect(assertIntegrationCatalogValid).not.toThrow();
  // `findTemplate` returns the first match, so a second entry with the same id could never be
  // found.
  expect(new Set(INTEGRATION_CATALOG.map(({ id }) => id)).size).toBe(INTEGRATION_CATALOG.length);
});

test('the catalog has every service that a ready-made program works with', () => {
  const needed = SOLUTION_PACKS.flatMap((pack) => [
    ...pack.recommendedConnections,
    ...pack.playbookSources.map(({ mcpId }) => mcpId),
  ]);
  const known = new Set(INTEGRATION_CATALOG.map(({ id }) => id));
  // Compared with an empty list, and not by a yes or no, so that a failure names the ids that are
  // absent.
  expect(needed.filter((id) => !known.has(id))).toEqual([]);
});

test("no model is offered the Google tools of Tavrin's own programs", () => {
  // These come from outside the three tool lists and are named by hand. One that also stood in a
  // list would be counted twice and fail the comparison.
  const others = ['gmail_reply_checked', 'gmail_find_checked_reply', 'calendar_agenda', 'mail_written_since'];
  const fixed = [...pilotTools, ...channelTools, ...inboxTools].map(({ name }) => name);
  const google = INTEGRATION_CATALOG.find(({ id }) => id === 'google-workspace');
  // Sorting makes the order irrelevant, but a tool added to a list and not hidden in the template
  // still fails.
  expect(google?.agentHiddenTools?.toSorted()).toEqual([...fixed, ...others].toSorted());
});

test('every problem of every template is told at once', () => {
  // Two problems each for the first two: `oauthClientId` on a local template breaks both the rule
  // for remote-only fields and a rule of its own. The third adds none, which makes four.
  const faulty = [
    template({ id: 'hosted', kind: 'remote' }),
    template({ id: 'local', oauthClientId: 'c' }),
    template({ id: 'good' }),
  ];
  expect(() => assertTemplatesValid(faulty)).toThrow(
    [
      'Integration catalog validation failed (4 issues):',
      '- [hosted] remote integrations must set remoteUrl',
      '- [hosted] remote integrations must set remoteProtocol',
      '- [local] non-remote integrations must not set oauthClientId',
      '- [local] oauthClientId is only valid for remote integrations',
    ].join('\n'),
  );
});

test.each([
  [{ oauthRedirectUrl: 'https://a.example/' }, ['oauthRedirectUrl requires oauthCallbackPort']],
  [{ oauthCallbackPort: 1 }, ['oauthCallbackPort requires OAuth support (hasEmbeddedOAuth or oauth config)']],
  [{ kind: 'server-auth' }, ['server-auth integrations require serverAuth.toolName']],
  [
    { id: 'fixed', hasEmbeddedOAuth: true, oauthCallbackPort: 1 },
    ['oauthCallbackPort must be 7000 for fixed'],
  ],
  [{ id: 'fixed', hasEmbeddedOAuth: true, oauthCallbackPort: 7000 }, []],
] as const)('%o', (fields, problems) => {
  // The whole list is compared, so an unexpected further problem fails as well. Only the id
  // 'fixed' has a port prescribed; the default id 'x' has none.
  expect(validateTemplate(template(fields), { fixed: 7000 })).toEqual(problems);
});

test('a connection finds its template by its integration id', () => {
  const add = (id: string, integrationId: string) =>
    getDb()
      .insert(connections)
      .values({
        id,
        workspaceId: 'default',
        name: id,
        type: id,
        config: { transport: 'builtin', integrationId },
        createdAt: '2026-01-01T00:00:00.000Z',
      })
      .run();
  // The connection's id differs from its integration's id, so a lookup by the wrong one would not
  // pass.
  add('files', 'filesystem');
  add('gone', 'no-longer-offered');
  expect(templateFor('files')?.name).toBe('Local Files');
  expect(templateFor('gone')).toBeNull();
  // Here there is no row at all, while 'gone' has a row whose integration is not in the catalog.
  // Both end in null.
  expect(templateFor('missing')).toBeNull();
});
