import { type RunRow, writeRun } from '#main/engine/index.ts';
import { getRoomRecord } from '../cards/store/records.ts';
import { resolveProgramRoomRequestScope } from './executionScope.ts';
import { roomQueueEnabled } from './roomQueue.ts';

/** The owner must look at the card before the run may go on. The message is written for him. */
class UncertainOutcomeError extends Error {
  override readonly name = 'UncertainOutcomeError';

  constructor(cause?: unknown) {
    super('Check the uncertain QuickBooks outcome on this card before continuing its case.', { cause });
  }
}

/** Lets a case run start although its room does not process cases by itself. */
export function continueRoomCase(run: RunRow): void {
  const { id, workspaceId, roomId, roomItemId, inputs } = run;
  if (inputs.roomWorkRole !== 'case' || !roomId || !roomItemId || !roomQueueEnabled(roomId)) return;
  const programId = resolveProgramRoomRequestScope(workspaceId, id)?.programId;
  if (!programId) throw new UncertainOutcomeError();
  const { result: card } = getRoomRecord(workspaceId, programId, roomItemId);
  const state = card.expenseCandidate?.action?.state;
  if (
    card.resolutionBlocker?.kind === 'unconfirmed_external_write' ||
    state === 'submitting' ||
    state === 'outcome_unknown'
  ) {
    throw new UncertainOutcomeError();
  }
  writeRun(id, { inputs: { ...inputs, roomCaseExplicitContinue: true } });
}
