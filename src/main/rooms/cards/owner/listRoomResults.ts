import { eq } from 'drizzle-orm';
import { getSqlite } from '#main/db/index.ts';
import {
  CLOSED_CARDS_PAGE,
  type CardAnswerProgress,
  type ListedCard,
  type RoomResult,
  type RoomWorkType,
} from '#shared/rooms/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { cardActionRuns, withProgress } from '../actions/actionRuns.ts';
import { buttonsOfCard, currentCardActionSets } from '../actions/actionSets.ts';
import { carriesReceipt } from '../answers/binding.ts';
import { withConnectChoices, withTeammateChoices } from '../rules/choices.ts';
import { roomChoiceContext } from '../rules/verdicts.ts';
import { offeredQuestions } from '../store/cardModules.ts';
import { BOUND_CARD_ID, ownerEditedDraft, WORKING_RUN_STATUSES } from '../store/ownerWork.ts';
import {
  cardField,
  cardsClosedLately,
  cardSourceView,
  closedCardIds,
  openCardIds,
  readRecordsOfSession,
  type CardPlace,
} from '../store/records.ts';
import { readStoredRoom } from '../../workspace/readStoredRoom.ts';

const INTERRUPTED_CARD_RUN = 'The work on this card was interrupted. Resume or dismiss it in the room.';

interface CardRun {
  cardId: string;
  runId: string;
  status: RunStatus;
  error: string | null;
  /** The bound revision, the request's id and the run's role, as a JSON list. */
  binding: string;
}

/** Enough to know from which account each of the owner's payment cards is paid. */
const MAX_SIBLINGS = 200;

/**
 * The room's cards as the window shows them: the open ones and the closed ones that are newest or were closed lately.
 * Asked for every few seconds, however many thousands the room has closed.
 */
export const listRoomResults = (workspaceId: string, programId: string): ListedCard[] =>
  listFound(workspaceId, programId, ({ sessionId }) => [
    ...openCardIds(workspaceId, sessionId),
    ...closedCardIds(workspaceId, sessionId, CLOSED_CARDS_PAGE),
    ...cardsClosedLately(),
  ]);

/** The page of closed cards that were made before this one. */
export const listOlderRoomResults = (
  workspaceId: string,
  programId: string,
  before: CardPlace,
): ListedCard[] =>
  listFound(workspaceId, programId, ({ sessionId }) =>
    closedCardIds(workspaceId, sessionId, CLOSED_CARDS_PAGE, { before }),
  );

/** Ids of other rooms are left out. */
export const listCards = (workspaceId: string, programId: string, ids: readonly string[]): ListedCard[] =>
  listFound(workspaceId, programId, () => ids);

interface CardRoom {
  workspaceId: string;
  programId: string;
  sessionId: string;
}

/** Each query serves all cards. */
function listFound(
  workspaceId: string,
  programId: string,
  find: (room: CardRoom) => readonly string[],
): ListedCard[] {
  const sessionId = readStoredRoom(workspaceId, programId).session?.id;
  if (!sessionId) return [];
  const room = { workspaceId, programId, sessionId };
  const records = readRecordsOfSession(room, find(room));
  if (records.length === 0) return [];
  const { connectContext, teammates } = roomChoiceContext(workspaceId, programId);
  const ids = records.map(({ row }) => row.id);
  const runs = newestRuns(workspaceId, ids);
  const sets = currentCardActionSets(workspaceId, ids);
  const actionRuns = cardActionRuns(workspaceId, ids);
  const siblings = siblingsOf(room);

  return records.map((record) => {
    const { row, result } = record;
    const run = runs.get(row.id);
    const presses = actionRuns.get(row.id) ?? [];
    const [cardAction] = presses;
    const proposedActions = buttonsOfCard(result, sets.get(row.id)).map((it) => withProgress(it, presses));
    // A button's run that has reported need not have changed the card: it has not failed to.
    const hasReported =
      cardAction?.runId === run?.runId && (cardAction?.state === 'done' || cardAction?.state === 'not_done');
    const answerProgress = run && !hasReported ? progressOf(run, result) : undefined;
    const questions = offeredQuestions(workspaceId, programId, result, () => siblings(result.workType));
    const missing = withTeammateChoices(withConnectChoices(questions, connectContext), teammates);
    return {
      ...cardSourceView(record),
      record: {
        ...result,
        missing,
        proposedActions,
        ...(cardAction && { cardAction }),
        ...(answerProgress && { answerProgress }),
        ownerEdited: ownerEditedDraft(result),
      },
    };
  });
}

/** The newest cards of a kind, read once for a listing and only when one of its cards asks for them. */
function siblingsOf(room: CardRoom) {
  const { workspaceId, sessionId } = room;
  const read = new Map<RoomWorkType, RoomResult[]>();
  return (workType: RoomWorkType): RoomResult[] => {
    const known = read.get(workType);
    if (known) return known;
    const where = eq(cardField('workType'), workType);
    const ids = [
      ...openCardIds(workspaceId, sessionId, where),
      ...closedCardIds(workspaceId, sessionId, MAX_SIBLINGS, { where }),
    ];
    const found = readRecordsOfSession(room, ids).map(({ result }) => result);
    read.set(workType, found);
    return found;
  };
}

/** Found in the index; only the newest run of each card is read. */
function newestRuns(workspaceId: string, cardIds: readonly string[]): Map<string, CardRun> {
  const runs = getSqlite()
    .prepare<[string, string], CardRun>(
      `SELECT card.value AS cardId, run.id AS runId, run.status, run.error,
         json_extract(run.inputs, '$.roomResultUpdate.revision', '$.roomRequestId', '$.roomWorkRole') AS binding
       FROM json_each(?) AS card
       CROSS JOIN workflow_runs AS run ON run.rowid = (
         SELECT rowid FROM workflow_runs WHERE ${BOUND_CARD_ID} = card.value
         ORDER BY start_time DESC, rowid DESC LIMIT 1)
       WHERE +run.workspace_id = ?`,
    )
    .all(JSON.stringify(cardIds), workspaceId);
  return new Map(runs.map((run) => [run.cardId, run]));
}

function progressOf(
  { runId, status, error, binding }: CardRun,
  card: RoomResult,
): CardAnswerProgress | undefined {
  const [revision, requestId, role]: [unknown, string | null, unknown] = JSON.parse(binding);
  if (typeof revision !== 'number') return undefined;
  const run = { runId, requestId, kind: role === 'case' ? 'case' : 'answer', runStatus: status } as const;
  if (WORKING_RUN_STATUSES.includes(status)) return { ...run, state: 'working' };
  if (requestId && carriesReceipt(card, runId, { revision, requestId })) return { ...run, state: 'applied' };
  if (status === 'interrupted') return { ...run, state: 'failed', error: INTERRUPTED_CARD_RUN };
  return {
    ...run,
    state: 'failed',
    error: error || 'The room finished without updating this card. Try resolving it again.',
  };
}
