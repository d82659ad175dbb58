/*
 * Checks that an owner can send a paused case run on its way again only when the card holds no
 * doubtful QuickBooks outcome. Each row builds a room, a card and a paused case run joined by a
 * request, then calls continueRoomCase. The proof lies in the run's stored inputs: either the
 * explicit mark is added, or they stay exactly as they were.
 */
import { expect, it } from 'vitest';
import { getDb, programRoomRequests, timestamp } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { readRun } from '#main/engine/index.ts';
import { candidateOf, importOf } from '#shared/expenses/expense.fixture.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { continueRoomCase } from './continueRoomCase.ts';

useTestDatabase();

/**
 * A blocker of this kind refuses the case by itself, with no import action on the card.
 */
const uncertainWrite = {
  kind: 'unconfirmed_external_write',
  explanation: 'Nobody knows',
  nextAction: 'Look',
} as const;

// An import still awaiting approval has sent nothing out, so it counts as certain; the two later
// states might already have reached QuickBooks.
it.each<[string, Partial<RoomResult>, boolean]>([
  ['nothing uncertain', { expenseCandidate: candidateOf({ action: importOf('pending_approval') }) }, true],
  ['a purchase on its way', { expenseCandidate: candidateOf({ action: importOf('submitting') }) }, false],
  ['an unknown outcome', { expenseCandidate: candidateOf({ action: importOf('outcome_unknown') }) }, false],
  ['an unconfirmed write', { resolutionBlocker: uncertainWrite }, false],
])('goes on with a case at the word of its owner: %s', (_what, card, isAllowed) => {
  const { workspaceId, programId, roomId } = addRoom();
  const inputs = { roomWorkRole: 'case' };
  const roomItemId = addCard(workspaceId, programId, card);
  const runId = storeQueuedRun({ status: 'paused', roomId, roomItemId, inputs });
  // The request ties the run to its room. Without a program id for the run, continueRoomCase would
  // throw the very error that the refused rows expect.
  getDb()
    .insert(programRoomRequests)
    .values({
      id: 'request',
      roomId,
      workspaceId,
      clientRequestId: 'asked',
      kind: 'conversation',
      objective: 'Go on',
      requesterKind: 'local_user',
      runId,
      acceptedAt: timestamp(),
    })
    .run();
  const goOn = () => continueRoomCase(readRun(runId)!);
  if (isAllowed) {
    goOn();
    // The earlier inputs must survive, since the role among them is what makes the run a case.
    expect(readRun(runId)?.inputs).toEqual({ ...inputs, roomCaseExplicitContinue: true });
  } else {
    expect(goOn).toThrow('Check the uncertain QuickBooks outcome on this card before continuing its case.');
    // Unchanged inputs show that the refusal came before anything was written.
    expect(readRun(runId)?.inputs).toEqual(inputs);
  }
});
