import { ServiceError } from '#main/lib/index.ts';
import type { ExpenseAction } from '#shared/expenses/index.ts';
import { programCardIsLocked, type RoomRecordTarget, type RoomResult } from '#shared/rooms/index.ts';
import { getRoomRecord } from '../cards/store/records.ts';

const MAX_SNAPSHOT_CHARS = 10_000;
const LOCKED = 'This card is locked for an action. Open its saved result before replying.';

/** What the owner can do about an import instead. */
const IMPORT_STEPS: Readonly<Record<ExpenseAction['state'], string>> = {
  pending_approval: 'To change the entry, choose “Change or close” there first.',
  failed_before_submission: 'To change the entry, choose “Change or close” there first.',
  submitting: '“Check status” there shows whether it has reached QuickBooks.',
  outcome_unknown: '“Check status” there shows whether it has reached QuickBooks.',
  confirmed: 'The purchase is in QuickBooks, and can be changed only there.',
};

export const takesNoReplies = (card: RoomResult): boolean =>
  programCardIsLocked(card.status) || Boolean(card.expenseCandidate?.action);

/** The card must still be what the owner saw, and open. */
export function validateRoomRecordTarget(
  workspaceId: string,
  programId: string,
  target: { id: string; revision: number },
): RoomRecordTarget {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  if (card.revision !== target.revision) {
    throw new ServiceError('CONFLICT', 'This card changed. Reload it before replying.');
  }
  if (takesNoReplies(card)) {
    const action = card.expenseCandidate?.action;
    throw new ServiceError('CONFLICT', action ? `${LOCKED} ${IMPORT_STEPS[action.state]}` : LOCKED);
  }
  return { kind: 'record', id: target.id, revision: card.revision, title: card.title };
}

const json = (value: unknown): string => JSON.stringify(value ?? null);

/** The card as it now stands, for the agent that works on it. */
export function roomTargetSnapshot(workspaceId: string, programId: string, target: { id: string }): string {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  return [
    `Current room card ${target.id} (revision ${card.revision}): ${card.title}`,
    `Source: ${json(card.source)}`,
    `Saved owner answers: ${json(card.values)}`,
    `Questions still open: ${json(card.missing)}`,
    `Current typed proposal: ${json(card.expenseCandidate)}`,
    `Current work draft: ${json(card.draft)}`,
    `Verified last publication: ${json(card.lastResolution)}`,
    `Blocker: ${json(card.resolutionBlocker)}`,
    'Current card state overrides any older conversation claim. Recheck mutable external references with tools.',
  ]
    .join('\n')
    .slice(0, MAX_SNAPSHOT_CHARS);
}
