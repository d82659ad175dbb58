/** Once for each workspace: cards whose questions were asked without choices are asked again. */
import { getAppSetting, setAppSetting, timestamp } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { listRoomRows } from '#main/rooms/definitions/index.ts';
import { openCardRun, stableId, submitProgramRoomRequest } from '#main/rooms/requests/index.ts';
import { programCardIsLocked, questionsWithoutChoices } from '#shared/rooms/index.ts';
import { expenseChoicesFor } from '../books/questionChoices.ts';
import { isExpenseCard } from '../posting/expenseCard.ts';
import { submitExpenseResolution } from './admission.ts';

const log = createLogger('question-refresh');

const REFRESH_KEY = 'rooms.questionChoicesRefresh';
/**
 * The newest cards go first. With 12 fitting cards in a room, 10 are asked again and 2 are left,
 * because the stored setting keeps a later pass from starting.
 */
const MAX_CARDS_OF_A_ROOM = 10;
const OBJECTIVE =
  'Ask the open questions of this card again so that the owner can pick the answers. Look up the real possibilities, give each question 2 to 4 options and your best guess, or mark it open when it needs their own words. Change nothing else, and publish_room_result for the same source item.';

/**
 * Leaves out cards that are locked, have a saved action or already have an open run. Questions are
 * judged after the choices from the books have been worked out.
 */
function cardsToRefresh(workspaceId: string) {
  const readsInOneCall = getProgramFlag(workspaceId, 'programs.expenseSingleCallResolver');
  return listRoomRows(workspaceId).flatMap(({ programId }) =>
    listRoomRecords(workspaceId, programId)
      .filter(
        ({ row, result: card }) =>
          !programCardIsLocked(card.status) &&
          !card.expenseCandidate?.action &&
          questionsWithoutChoices(expenseChoicesFor(workspaceId, programId, card)).length > 0 &&
          !openCardRun(workspaceId, row.id),
      )
      .toSorted((a, b) => b.row.createdAt.localeCompare(a.row.createdAt))
      .slice(0, MAX_CARDS_OF_A_ROOM)
      .map(({ row: { id }, result }) => {
        // Only an expense card in a workspace that reads in one call goes the expense way. The
        // others get a room request with the objective above.
        return { programId, id, revision: result.revision, expense: readsInOneCall && isExpenseCard(result) };
      }),
  );
}

function refreshCardQuestions(workspaceId: string) {
  const counts = { queued: 0, failed: 0 };
  for (const { programId, id, revision, expense } of cardsToRefresh(workspaceId)) {
    // The same card at the same revision gives the same id, so a repeated request can be
    // recognised. Once the card is at another revision, the id differs too.
    const clientRequestId = stableId(`question-refresh:${id}:${revision}`);
    try {
      const { deduplicated } = expense
        ? submitExpenseResolution({ workspaceId, programId, id }, revision, clientRequestId)
        : submitProgramRoomRequest({
            workspaceId,
            programId,
            clientRequestId,
            objective: OBJECTIVE,
            displayText: 'Ask this card’s questions again, with choices.',
            target: { kind: 'record', id, revision },
          });
      if (!deduplicated) counts.queued++;
    } catch (err) {
      // One card that fails does not stop those after it. It is only counted, and the pass is
      // still stored as done.
      counts.failed++;
      log.warn({ err, cardId: id }, 'Could not ask the room to re-ask a card');
    }
  }
  return counts;
}

/** Answers what calls it off. */
export function startQuestionChoicesRefresh(workspaceId: string, delayMs = 120_000): () => void {
  const key = `${REFRESH_KEY}:${workspaceId}`;
  const timer = setTimeout(() => {
    try {
      // Any stored value means done, even one that counts failures. It is written only after the
      // pass, so if collecting the cards throws, a later start tries again.
      if (getAppSetting(key) !== null) return;
      const counts = refreshCardQuestions(workspaceId);
      setAppSetting(key, JSON.stringify({ ...counts, at: timestamp() }));
      log.info(counts, 'Asked rooms to re-ask old card questions with choices');
    } catch (err) {
      log.warn({ err, workspaceId }, 'Card question refresh failed');
    }
  }, delayMs).unref();
  // This stops a pass that has not begun. Once the timer has fired, it has no effect.
  return () => clearTimeout(timer);
}
