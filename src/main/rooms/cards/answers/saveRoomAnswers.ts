import { ServiceError } from '#main/lib/index.ts';
import { applyExpensePicks, expenseRefPicksAmong } from '#shared/expenses/expensePicks.ts';
import { expenseVendorCreationRequested } from '#shared/expenses/importability.ts';
import type { CardQuestion } from '#shared/rooms/cardParts.ts';
import { roomResultSchema, type RoomResult } from '#shared/rooms/roomResult.ts';
import { programRoomIncludesAgent } from '../../definitions/roomAgents.ts';
import { leadOfCard, roomCardIsLocked } from '../store/ownerWork.ts';
import { findRecordOfSession, resultNotFound, writeAtRevision, type CardStore } from '../store/records.ts';
import { roomAddsVendorsOnApproval } from './vendorRule.ts';

export interface RoomAnswers {
  workspaceId: string;
  programId: string;
  sessionId: string;
  id: string;
  revision: number;
  values: Record<string, string>;
  /** The card's questions with the choices that the owner was shown. */
  choices?: CardQuestion[] | undefined;
  /** Leads the card when nobody does yet. */
  ownerAgentId: string;
  /** The run that saves them, if one does. */
  runId?: string;
}

const changed = () => new ServiceError('CONFLICT', 'This result changed. Reload it before sending answers.');

/** Lays answers over the saved ones, in the caller's transaction. The caller announces the change. */
export function saveRoomAnswers(tx: CardStore, input: RoomAnswers): RoomResult {
  const { workspaceId, programId, revision } = input;
  const stored = findRecordOfSession(input)?.result;
  if (!stored) throw resultNotFound();
  if (stored.revision !== revision) throw changed();
  const isExpense = stored.workType === 'expense_candidate';
  if (isExpense && !stored.expenseCandidate)
    throw new ServiceError('CONFLICT', 'This expense card has no expense to update.');
  // Before the picks, which work the status out anew.
  if (roomCardIsLocked(stored)) {
    throw new ServiceError(
      'CONFLICT',
      isExpense
        ? 'This expense is already locked for an import action.'
        : 'This card is already being acted on.',
    );
  }

  const answered = withAnswers(stored, input);
  const ownerAgentId = leadOfCard(workspaceId, programId, stored) ?? input.ownerAgentId;
  if (!programRoomIncludesAgent(workspaceId, programId, ownerAgentId))
    throw new ServiceError('PRECONDITION_FAILED', 'The agent responsible for this card is unavailable.');

  const next = roomResultSchema.parse({
    ...answered,
    ...(isExpense && vendorWishes(answered, () => roomAddsVendorsOnApproval(workspaceId, programId, tx))),
    ownerAgentId,
    reviewed: false,
    status: 'needs_review',
    error: undefined,
    // A run that has ended its reply and then saves answers has to publish the card after all.
    ...(input.runId && stored.lastResolution?.runId === input.runId && { lastResolution: undefined }),
    revision: revision + 1,
  });
  if (!writeAtRevision(tx, input, next)) throw changed();
  return next;
}

function withAnswers(stored: RoomResult, { values, choices }: RoomAnswers): RoomResult {
  const offered = { ...stored, missing: choices ?? stored.missing };
  const picks =
    stored.workType === 'expense_candidate' && choices ? expenseRefPicksAmong(offered, values) : {};
  const card = Object.keys(picks).length > 0 ? applyExpensePicks(offered, picks) : stored;

  // A pick has written its own answer.
  const given = Object.entries(values).filter(([key]) => !Object.hasOwn(picks, key));
  const isKnown = (key: string) =>
    stored.missing.some((question) => question.key === key) || Object.hasOwn(card.values, key);
  if (!given.every(([key]) => isKnown(key))) throw new ServiceError('BAD_REQUEST', 'Unknown result field');
  if (card.missing.length === 0 && given.some(([key, answer]) => card.values[key] !== answer))
    throw new ServiceError('BAD_REQUEST', 'Re-resolution may only use answers already saved on this card.');
  return { ...card, values: { ...card.values, ...Object.fromEntries(given) } };
}

function vendorWishes(card: RoomResult, addsOnApproval: () => boolean) {
  // Once the question is gone the mark is all that says so. While it stands, the newest answer decides.
  const asksAboutVendor = card.missing.some(
    ({ key, label }) => /vendor/i.test(`${key} ${label}`) && card.values[key],
  );
  const vendorCreationRequested = expenseVendorCreationRequested(
    asksAboutVendor ? { ...card, vendorCreationRequested: undefined } : card,
  );
  return {
    vendorCreationRequested,
    vendorAddedOnApproval: (vendorCreationRequested && addsOnApproval()) || undefined,
  };
}
