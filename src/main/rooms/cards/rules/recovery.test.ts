/*
 * Tests how a card blocked by a lost QuickBooks connection is resumed, and when that is refused.
 * The first test takes one card through a failed run, a refused repair, the reconnection and a
 * second run. The table then changes one field at a time on a card that could otherwise be
 * resumed, and expects the matching refusal.
 */
import { expect, test } from 'vitest';
import { QUICKBOOKS_REALM_ID, storeConnectionCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, programSourceBindings, timestamp } from '#main/db/index.ts';
import { withoutRunReports } from '#main/engine/realEngine.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { importOf, candidateOf } from '#shared/expenses/expense.fixture.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '../../requests/roomRuns.fixture.ts';
import { addCard } from '../store/cards.fixture.ts';
import { getRoomRecord } from '../store/records.ts';
import { listRoomAppProblems } from './appProblems.ts';
import { assertRecoverableRoomItem, recoverRoomItem } from './recovery.ts';

useTestDatabase();
const { models } = useRoomRuns();

/**
 * Both rows are needed: the connection itself and its binding to the room as the QuickBooks
 * source. The realm id is stored as a credential of the connection, which is why the test provides
 * a keychain first.
 */
function reconnectBooks(workspaceId: string, programId: string) {
  const row = { id: 'books', workspaceId, createdAt: timestamp() };
  const integrationId = 'quickbooks';
  const config = { transport: 'builtin', integrationId } as const;
  getDb()
    .insert(connections)
    .values({ ...row, name: 'Books', type: 'Books', status: 'connected', config })
    .run();
  getDb()
    .insert(programSourceBindings)
    .values({
      ...row,
      programId,
      integrationId,
      sourceKey: 'quickbooks',
      connectionId: 'books',
      updatedAt: timestamp(),
    })
    .run();
  storeConnectionCredential('books', QUICKBOOKS_REALM_ID, '4620816365');
}

test('a run that loses its connection blocks the card, which is resumed once after the repair', async ({
  onTestFinished,
}) => {
  onTestFinished(provide(keychain, testKeychain()));
  withoutRunReports();
  const room = addRoom();
  const { workspaceId, programId } = room;
  const id = addCard(workspaceId, programId, { sourceRevision: 'first' });
  const card = () => getRoomRecord(workspaceId, programId, id).result;
  useTool({
    name: 'search_workspace',
    // The word "reconnect" is what makes the blocker one of kind "connection".
    execute: () => Promise.reject(new Error('Please reconnect QuickBooks.')),
  });
  // The model calls the failing tool and then only talks, so the run ends without a publication.
  models.reply({ calls: [{ name: 'search_workspace', input: {} }] });
  models.reply('I could not finish.');
  models.reply('I have nothing to publish.');

  const blocked = askRoom(room, 'Book it', { target: { kind: 'record', id, revision: 1 } });
  await requestReaches(room, blocked, 'failed');
  expect(card().resolutionBlocker).toMatchObject({
    kind: 'connection',
    runId: blocked.runId,
    sourceRevision: 'first',
  });
  // No connection exists yet that could need a new sign-in, so the reason is "connection" and not
  // "auth".
  expect(listRoomAppProblems(workspaceId, programId)).toMatchObject([{ reason: 'connection', cardId: id }]);

  // The run was asked for at revision 1, and storing the blocker moved the card on to 2.
  const repair = {
    workspaceId,
    programId,
    id,
    revision: 2,
    blockedRunId: blocked.runId,
    connectionId: 'books',
  };
  // The same repair is refused before the account is back and accepted afterwards, so the
  // connection alone makes the difference.
  expect(() => recoverRoomItem(repair)).toThrow('Reconnect this QuickBooks account');
  reconnectBooks(workspaceId, programId);
  const { request } = recoverRoomItem(repair);
  expect(card().resolutionBlocker).toBeUndefined();
  // Repeating the repair returns the request already made instead of starting another run,
  // although the blocker is gone by now.
  expect(recoverRoomItem(repair)).toMatchObject({ deduplicated: true, request: { id: request.id } });

  // The model does not answer the second run at all, which blocks the card too.
  await requestReaches(room, request, 'failed');
  // No tool was called this time, so the blocker comes from the missing publication, which is what
  // sets `retryRequired`.
  expect(card().resolutionBlocker).toMatchObject({ retryRequired: true, runId: request.runId });
});

/**
 * Fits the run and source revision used below, so a row fails only for the field that it changes.
 */
const lost = {
  kind: 'connection',
  explanation: '',
  nextAction: '',
  runId: 'run',
  sourceRevision: 'first',
} as const;

// The second and third rows expect the same refusal: another kind of blocker and a blocker from
// another run are both not the one to be repaired.
test.each<[Partial<RoomResult>, string]>([
  [{ revision: 2 }, 'This card changed'],
  [{ resolutionBlocker: { ...lost, kind: 'unconfirmed_external_write' } }, 'not waiting on a QuickBooks'],
  [{ resolutionBlocker: { ...lost, runId: 'later' } }, 'not waiting on a QuickBooks'],
  [{ sourceRevision: 'second' }, 'The source changed'],
  [{ expenseCandidate: candidateOf({ action: importOf('pending_approval') }) }, 'has a saved action'],
  [{ ownerAgentId: 'stranger' }, 'The card lead is unavailable'],
])('a card is not resumed with %o', (fields, refusal) => {
  const { workspaceId, programId, agentId } = addRoom();
  // The row's fields come last, so they replace the fitting ones.
  const id = addCard(workspaceId, programId, { sourceRevision: 'first', resolutionBlocker: lost, ...fields });
  // Asks for revision 1 and the run "run", which is why a card at revision 2 or a blocker of the
  // run "later" is refused.
  expect(() => assertRecoverableRoomItem(workspaceId, programId, id, 1, 'run', agentId)).toThrow(refusal);
});
