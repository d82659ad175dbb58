/** The owner's approval of several purchases at once. Each is shown, approved and posted as if it were the only one. */
import { setTimeout as pause } from 'node:timers/promises';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { listRoomResults } from '#main/rooms/cards/index.ts';
import { awaitsPosting, docNumberOf, isReadyToPost } from '#shared/expenses/index.ts';
import type { ListedCard } from '#shared/rooms/index.ts';
import { approveExpenseAction } from './approve.ts';
import { readCard, type CardAddress } from './expenseCard.ts';
import { prepareExpenseAction } from './prepare.ts';

const log = createLogger('expense-import');

/** So long the owner is kept waiting for what QuickBooks says to the last of them. */
const OUTCOME_MS = 30_000;
const LOOK_EVERY_MS = 200;

interface NotPosted {
  id: string;
  reason: string;
}

/** Prepares what can be posted, and gives every purchase that then waits for the owner's word. */
export function prepareReadyExpenses(workspaceId: string, programId: string): ListedCard[] {
  const cards = () => listRoomResults(workspaceId, programId);
  for (const { id, record } of cards()) {
    // One that waits already keeps its entry: it may have been mailed for approval.
    if (awaitsPosting(record) || !isReadyToPost(record)) continue;
    try {
      prepareExpenseAction(workspaceId, programId, id, record.revision, { automatic: true });
    } catch (err) {
      // Its own card says what it lacks.
      if (!(err instanceof ServiceError)) throw err;
    }
  }
  return cards().filter(({ record }) => awaitsPosting(record));
}

/** One after the other, so that a vendor of two purchases is added once. Gives those that were not posted, and why. */
export async function approveExpenses(
  workspaceId: string,
  programId: string,
  cards: readonly { id: string; revision: number }[],
): Promise<NotPosted[]> {
  const left: NotPosted[] = [];
  const sent: CardAddress[] = [];
  // Two that are alike, such as parking on two days, stood on the same list: the one is no duplicate of the other.
  const references = new Set<string>();
  for (const { id, revision } of cards) {
    try {
      const card = await approveExpenseAction(workspaceId, programId, id, revision, references);
      const { action, possibleDuplicateOf } = card.expenseCandidate ?? {};
      if (action) {
        sent.push({ workspaceId, programId, id });
        references.add(docNumberOf(action) ?? '');
      } else left.push({ id, reason: `May be a duplicate of ${possibleDuplicateOf}.` });
    } catch (err) {
      const isForOwner = err instanceof ServiceError;
      if (!isForOwner) log.error({ err, id }, 'An expense could not be approved');
      left.push({
        id,
        reason: isForOwner ? err.message : 'Something went wrong. Open its card and try again.',
      });
    }
  }
  return [...left, ...(await notConfirmed(sent))];
}

async function notConfirmed(sent: readonly CardAddress[]): Promise<NotPosted[]> {
  const until = Date.now() + OUTCOME_MS;
  const importOf = (at: CardAddress) => readCard(at).expenseCandidate?.action;
  const isOnItsWay = (at: CardAddress) => importOf(at)?.state === 'submitting';
  while (Date.now() < until && sent.some(isOnItsWay)) await pause(LOOK_EVERY_MS);
  return sent.flatMap((at) => {
    const { state, error } = importOf(at) ?? {};
    if (state === 'confirmed') return [];
    if (state === 'submitting')
      return [{ id: at.id, reason: 'QuickBooks has not answered yet. Its card will say how it ends.' }];
    const isUnknown = state === 'outcome_unknown';
    const reason = isUnknown
      ? 'QuickBooks did not confirm this purchase. It will not be sent again: check its status.'
      : `This expense was not posted${error ? `: ${error}` : '.'}`;
    return [{ id: at.id, reason }];
  });
}
