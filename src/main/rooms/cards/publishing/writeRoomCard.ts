/*
 * Stores a publication as the card of its source item. writeRoomCard looks for a card that the
 * item already has, builds the card as a first publication would, and then either inserts it or
 * merges it into the stored one through republication.ts. The fresh card is built in both cases,
 * because the refusal and the merge compare it with the stored one. Everything runs synchronously,
 * so the record that is read at the start is still the current one when it is changed.
 */
import { and, eq } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import {
  cardIsClosed,
  resultStatus,
  roomResultSchema,
  type RoomResult,
  type RoomWorkType,
} from '#shared/rooms/index.ts';
import { roomQuickBooksCompany } from '../../requests/caseQueue.ts';
import { screenProposedActions } from '../../reviews/screenProposedActions.ts';
import { processingProgramWorkSessionForRun } from '../../reviews/sessionStore.ts';
import { canonicalRoomResultBinding } from '../answers/binding.ts';
import { placeOpenCard, reopenRoomRecord } from '../owner/cardOperations.ts';
import { scrubRoomBookkeeping } from '../rules/scrubRoomBookkeeping.ts';
import { workCardVerdictFor } from '../rules/verdicts.ts';
import { changeCard, refreshReviewOf } from '../store/changeCard.ts';
import { roomDraftHashOf } from '../store/ownerWork.ts';
import {
  announceCard,
  cardsOf,
  findRoomRecord,
  ROOM_RESULT,
  type CardEventSource,
} from '../store/records.ts';
import { leadRunId, roomCardActions, wasObserved, wholeSource, type ResolvedSource } from './cardSource.ts';
import type { Publication } from './publication.ts';
import { republicationRefusal, republished } from './republication.ts';

/**
 * The sentence is also the mark by which firstCard recognises an earlier mismatch among the
 * cautions. With other wording, the mark on cards already stored would no longer be found.
 */
const UNMATCHED_EXCERPT =
  'The quoted source could not be matched word for word. Check it before you rely on it.';

/**
 * firstCard spreads this into the card, so its fields are card fields too.
 */
interface Room {
  programId: string;
  sessionId: string;
}

/**
 * Callers tell the two apart by the `error` key. With an error, the id is that of the standing
 * card, which was left unchanged.
 */
export type WrittenCard = { id: string; isNew: boolean; card: RoomResult } | { id: string; error: string };

/** Creates the card of a source item, or revises the one that it has. Nothing here waits. */
export function writeRoomCard(
  context: ToolExecutionContext,
  room: Room,
  publication: Publication,
  resolved: ResolvedSource,
): WrittenCard {
  const { workspaceId } = context;
  const { programId } = room;
  const runId = leadRunId(context);
  // The card that the run is bound to goes before the one that holds the key.
  const heldBy = resolved.boundCardId ?? idUnderKey(workspaceId, resolved.dedupKey);
  // The key is looked up in the whole workspace, so the id may belong to a card that this lookup
  // does not find. It then counts as no card, and storeNewCard takes the key over.
  const record = heldBy ? findRoomRecord(workspaceId, programId, heldBy) : undefined;
  const item = wholeSource(resolved, record?.result);
  const fresh = firstCard(context, room, publication, item, record?.result);
  const eventSource = eventSourceOf(context);

  if (!record) {
    const id = storeNewCard(workspaceId, item.dedupKey, fresh, runId ?? null);
    announceCard(workspaceId, programId, id, eventSource);
    refreshReviewOf(workspaceId, fresh);
    return { id, isNew: true, card: fresh };
  }

  const { row, result: prior } = record;
  const { id } = row;
  // Decided before anything is written, so a refused publication leaves no trace on the card.
  const error = republicationRefusal(prior, fresh);
  if (error) return { id, error };
  const at = timestamp();
  const binding = runId ? canonicalRoomResultBinding(workspaceId, runId) : null;
  // Made only if the request that this run answers is about this very card. publishedRevision is
  // the number that the change below is to get: a card at revision 4 gives 5.
  const receipt = runId &&
    binding?.id === id && {
      runId,
      requestId: binding.requestId,
      acceptedRevision: binding.revision,
      publishedRevision: prior.revision + 1,
      at,
    };
  // isAskedFor decides about an edited draft: a run about this card may replace the owner's text,
  // any other run keeps it while the source content is the same.
  const change = (): RoomResult => {
    const next = republished(prior, fresh, { at, isAskedFor: item.boundCardId === id || binding?.id === id });
    // New content is not what the run was asked about: it has to look at the card again.
    return receipt && next.sourceRevision === prior.sourceRevision
      ? { ...next, lastResolution: receipt }
      : next;
  };
  // Hands over the revision that the merge was worked out from.
  const card = changeCard({ workspaceId, programId, id }, prior.revision, change, eventSource);
  // New mail can bring back a card that was completed and archived; one that is still closed after
  // the merge, such as a confirmed import, stays where it is.
  if (!cardIsClosed(card.status)) reopenRoomRecord(workspaceId, programId, id);
  // The card has moved on to another work session, so the review that it leaves is refreshed too.
  // `prior` is what still names that session.
  if (prior.lastSeenWorkSessionId !== card.lastSeenWorkSessionId) refreshReviewOf(workspaceId, prior);
  return { id, isNew: false, card };
}

/** For an item that has no card in the room. One of the room's earlier session keeps its record and gives up the key. */
export function storeNewCard(
  workspaceId: string,
  dedupKey: string,
  card: RoomResult,
  runId: string | null,
): string {
  // Releasing the key and inserting the card belong together: if the insert fails, the old record
  // gets its key back.
  return getDb().transaction(() => {
    const heldBy = idUnderKey(workspaceId, dedupKey);
    // The old record gets an item key made from its own id, which cannot collide with that of
    // another record.
    if (heldBy) {
      getDb()
        .update(feedItems)
        .set({ dedupKey: null, itemKey: `record:${ROOM_RESULT}:${heldBy}` })
        .where(eq(feedItems.id, heldBy))
        .run();
    }
    const { title } = card;
    const created = upsertRecordFeedItem({
      workspaceId,
      recordType: ROOM_RESULT,
      title,
      dedupKey,
      payload: card,
      runId,
    });
    if (!created) throw new Error('The card could not be stored.');
    placeOpenCard(created.id, card);
    return created.id;
  });
}

/**
 * Searches the cards of the workspace without regard to the room, so a caller must check for
 * itself whose card it found.
 */
export const idUnderKey = (workspaceId: string, dedupKey: string): string | undefined =>
  getDb()
    .select({ id: feedItems.id })
    .from(feedItems)
    .where(and(cardsOf(workspaceId), eq(feedItems.dedupKey, dedupKey)))
    .get()?.id;

/** So that a job which fires on changed cards does not fire on its own. */
function eventSourceOf(context: ToolExecutionContext): CardEventSource {
  // The run is named just for card actions; other runs pass on at most their responsibility.
  const sourceRunId = leadRunId(context);
  const { roomResponsibilityId, roomCardAction } = context.task.runInputs ?? {};
  return {
    ...(typeof roomResponsibilityId === 'string' && { sourceResponsibilityId: roomResponsibilityId }),
    ...(roomCardAction && sourceRunId ? { sourceRunId } : {}),
  };
}

function workTypeOf(
  { workType, expenseCandidate, draft, missing }: Publication,
  prior?: RoomResult,
): RoomWorkType {
  // A reading of an expense settles the type even if the agent named another one.
  if (expenseCandidate) return 'expense_candidate';
  // The stated type wins, then the type that the card had, and only then a guess. With neither, no
  // draft and one open question give 'decision'; a card that was an 'action' stays one when a
  // draft is added.
  return workType ?? prior?.workType ?? (draft ? 'draft' : missing.length > 0 ? 'decision' : 'action');
}

/** The card as a first publication writes it. */
function firstCard(
  context: ToolExecutionContext,
  room: Room,
  publication: Publication,
  { source, sourceItemId, sourceRevision, gmail, connectionId, boundCardId }: ResolvedSource,
  prior: RoomResult | undefined,
): RoomResult {
  const { workspaceId, task } = context;
  const { programId } = room;
  const { title, finding, draft, missing, cautions, expenseCandidate } = publication;
  const workType = workTypeOf(publication, prior);
  const { actions, blocker } = screenProposedActions(publication.proposedActions, workspaceId, programId);
  const runId = leadRunId(context);
  // Fills both session fields below. On republication the first keeps its old value, while
  // lastSeenWorkSessionId moves on.
  const workSessionId = (runId && processingProgramWorkSessionForRun(workspaceId, runId)) ?? undefined;
  // If the source was taken over from the card, nothing was quoted anew and the earlier finding
  // stands. The comparison is by identity, so it relies on wholeSource handing on the same object.
  // Otherwise a provided excerpt that is not empty must have been observed in this run.
  const isUnmatched =
    boundCardId || source === prior?.source
      ? prior?.cautions.includes(UNMATCHED_EXCERPT)
      : source.kind === 'provided' && source.excerpt && !wasObserved(context, source.excerpt);

  // Throws on a card that does not fit, before anything is stored. The finding falls back to its
  // original text if scrubbing leaves nothing, and the set keeps a caution that the agent copied
  // from the card from appearing twice.
  const card = roomResultSchema.parse({
    ...room,
    revision: 1,
    status: 'needs_review',
    workType,
    priority: publication.priority ?? prior?.priority,
    title,
    finding: scrubRoomBookkeeping(finding, { allowEmpty: true }) || finding,
    draft,
    draftedAt: draft ? timestamp() : undefined,
    roomDraftHash: roomDraftHashOf(draft),
    missing,
    cautions: [...new Set([...cautions, ...(isUnmatched ? [UNMATCHED_EXCERPT] : [])])],
    source,
    sourceItemId,
    sourceRevision,
    gmail,
    connectionId,
    availableActions: roomCardActions(connectionId, workType, gmail),
    proposedActions: actions,
    resolutionBlocker: blocker,
    expenseCandidate: expenseCandidate && {
      ...expenseCandidate,
      sourceRevision,
      // The agent may have copied the ids from the card as it stood.
      companyId: prior?.expenseCandidate?.companyId ?? roomQuickBooksCompany(workspaceId, programId),
    },
    ownerAgentId: task.agentId,
    workSessionId,
    lastSeenWorkSessionId: workSessionId,
  });
  // Verdict and status are derived from the finished card, so the 'needs_review' given above is
  // replaced: an unanswered question, for instance, can make it 'needs_input'.
  const workCardVerdict = workCardVerdictFor(workspaceId, programId, card, runId);
  return { ...card, status: resultStatus(card), workCardVerdict };
}
