/*
 * Checks how accounts get bound to the sources of a room and how far a search of such a source may
 * reach. The cases cover the three ways to a binding: resolving it on demand, taking it from an
 * installed pack, and mirroring it from a setup that is ready. They run against a test database,
 * and within a case the steps build on each other, so their order matters. The last table covers
 * the item limit of a work contract.
 */
import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { selectProgramRoomSetupConnection } from './bindings.ts';
import { bindPackSources } from './packSources.ts';
import { addAccount, addSetup, GMAIL_CONTRACT, planOf, sourceOf } from './setup.fixture.ts';
import { enforceProgramWorkSourceLimit } from './sourceLimit.ts';
import {
  getProgramSourceBinding,
  isProgramSourceReady,
  mirrorReadySetupBindings,
  resolveProgramSourceBinding,
  setupSourceKey,
  upsertProgramSourceBinding,
} from './sources.ts';

useTestDatabase();

const inbox = ['default', 'orders', 'primary-inbox'] as const;

// The columns are the usable Gmail accounts, the account named at creation, and the one expected.
// In the last row the named account belongs to Slack, so it is no candidate, and two others remain
// without a choice between them.
it.each([
  ['the only account', ['a'], undefined, 'a'],
  ['none of two', ['a', 'b'], undefined, undefined],
  ['the one that the room was created with', ['a', 'b'], 'b', 'b'],
  ['no account of another service', ['a', 'b'], 'team', undefined],
])('binds %s, unverified', (_what, accounts, connectionId, expected) => {
  const firstRun = { originalIntent: '', sourceMode: 'connected' as const, sourceText: '', connectionId };
  addRoom({ definition: { workContract: GMAIL_CONTRACT, firstRun } });
  // These two exist in every row and must not count. If either did, the first row would have more
  // than one candidate and bind nothing.
  addAccount('team', 'slack');
  addAccount('revoked', 'google-workspace', { revoked: 1 });
  for (const id of accounts) addAccount(id, 'google-workspace');
  expect(resolveProgramSourceBinding(...inbox)?.connectionId).toBe(expected);
  // Holds for the bound rows too, since resolving writes no verification time.
  expect(isProgramSourceReady(...inbox)).toBe(false);
});

it('gives a ready-made room the only account of its pack, and leaves a choice to the owner', async () => {
  const { workspaceId, programId } = addRoom({ programId: 'stock-watch' });
  const bound = async () => {
    await bindPackSources(workspaceId, programId);
    return getProgramSourceBinding(workspaceId, programId, 'tavrin-finance-apis')?.connectionId;
  };
  addAccount('prices', 'tavrin-finance-apis');
  // The account is there, but the pack is not installed yet and so names no services.
  expect(await bound()).toBeUndefined();
  installSolutionPack('stock-watch', workspaceId);
  addAccount('more-prices', 'tavrin-finance-apis');
  // Now the pack is installed, but two accounts fit.
  expect(await bound()).toBeUndefined();
  getDb().delete(connections).where(eq(connections.id, 'more-prices')).run();
  expect(await bound()).toBe('prices');
});

it('mirrors a ready account once, and takes it for ready only while it is connected', () => {
  const { workspaceId, programId } = addRoom();
  // Nothing is ever chosen for Notion, so it stays unready and must not be mirrored.
  const at = addSetup(planOf({ sourceRequirements: [sourceOf('slack'), sourceOf('notion')] }), programId);
  const choose = (id: string) =>
    selectProgramRoomSetupConnection({ ...at, integrationId: 'slack', connectionId: id });
  const slack = { workspaceId, programId, sourceKey: 'slack', integrationId: 'slack' };
  // An earlier binding under the same key but to another account. Its sendReady must not pass to
  // the new account.
  upsertProgramSourceBinding({
    ...slack,
    connectionId: addAccount('old', 'slack'),
    config: { sendReady: true },
  });

  const readiness = choose(addAccount('team', 'slack'));
  // The second run finds the same account with the same check time and writes nothing.
  expect([1, 2].map(() => mirrorReadySetupBindings(workspaceId, programId, readiness))).toEqual([1, 0]);
  // An exact comparison, so a leftover sendReady would fail it.
  expect(getProgramSourceBinding(workspaceId, programId, 'slack')?.config).toEqual({
    identityLabel: 'team',
    setupId: at.setupId,
    setupRevision: 1,
  });
  expect(isProgramSourceReady(workspaceId, programId, 'slack')).toBe(true);

  const books = { ...slack, connectionId: addAccount('books', 'quickbooks') };
  // The account is a QuickBooks one while the source still says Slack.
  expect(() => upsertProgramSourceBinding(books)).toThrow('does not match this source');
  // The company key is used only once a binding exists under it, which the next line adds.
  expect(setupSourceKey(workspaceId, programId, 'quickbooks')).toBe('quickbooks');
  upsertProgramSourceBinding({ ...books, sourceKey: 'quickbooks-company', integrationId: 'quickbooks' });
  expect(setupSourceKey(workspaceId, programId, 'quickbooks')).toBe('quickbooks-company');

  // Revokes all accounts. The binding keeps its verification time, so readiness has to come from
  // the state of the account.
  getDb().update(connections).set({ revoked: 1 }).run();
  expect(isProgramSourceReady(workspaceId, programId, 'slack')).toBe(false);
  expect(() => upsertProgramSourceBinding({ ...slack, connectionId: 'team' })).toThrow(
    'Select a connected source.',
  );
});

// The last two columns are the number asked for and the number let through. A plain request may go
// up to the page size, so 500 becomes 50, while zero or a string counts as no number and gets the
// usual 20. With both scan phrases the full scan wins: 200 cut to 50, not 30. The last tool merely
// resembles the search tool, as its name lacks the underscore before gmail_search, and keeps its
// 500.
it.each([
  ['mcp_a_gmail_search', 'Look', 40, 40],
  ['mcp_a_gmail_search', 'Look', 500, 50],
  ['mcp_a_gmail_search', `First: ${GMAIL_CONTRACT.firstTask.prompt}`, 40, 20],
  ['mcp_a_gmail_search', 'Look', 10, 10],
  ['mcp_a_gmail_search', 'Look', 0, 20],
  ['mcp_a_gmail_search', 'Look', '5', 20],
  ['mcp_a_gmail_search', 'this is an INCREMENTAL scan: go', 500, 30],
  ['mcp_a_gmail_search', 'This is an incremental scan: This is a full scan:', 500, 50],
  ['mcp_a_mygmail_search', 'Look', 500, 500],
])('bounds %s for "%s" from %j to %j', (toolName, request, asked, allowed) => {
  addRoom({ programId: 'another-of-the-same-agent' });
  const { workspaceId, agentId, programId, roomId } = addRoom({
    definition: { workContract: GMAIL_CONTRACT },
  });
  // The limit has to be the same whether the room is given or has to be found through the agent.
  for (const roomScope of [{ programId, roomId }, undefined]) {
    const call = {
      workspaceId,
      agentId,
      toolName,
      request,
      roomScope,
      args: { query: 'q', maxResults: asked },
    };
    // Strict inequality also counts the string '5' turned into 20 as a change.
    expect(enforceProgramWorkSourceLimit(call)).toMatchObject({
      args: { query: 'q', maxResults: allowed },
      changed: asked !== allowed,
    });
  }
});
