/*
 * Moves a digest's mail to Work as a card, or marks its members read or unread in Gmail. Both
 * paths check the stored session and the digest before calling Gmail, and afterwards build on a
 * newly read session, because other requests may have written to it during the call. A move stores
 * the card and the session in one transaction and then announces the card. Marking stores a
 * receipt for success and failure alike, and later requests consult those receipts to leave out
 * messages already in the wanted state.
 */
import { getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { countOf } from '#shared/countOf.ts';
import { gmailSnapshotSchema, type GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { generateId } from '#shared/ids.ts';
import {
  cardIsClosed,
  isFactBacked,
  MAX_CARD_TITLE,
  programWorkProviderState,
  resultStatus,
  roomResultSchema,
  type ProgramWorkClassification,
  type ProgramWorkDeliverable,
  type ProgramWorkSession,
  type ProviderAction,
  type ProviderActionReceipt,
  type RoomResult,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import { placeOpenCard, reopenRoomRecord } from '../cards/owner/cardOperations.ts';
import { gmailCardDedupKey, roomCardActions } from '../cards/publishing/cardSource.ts';
import { idUnderKey, storeNewCard } from '../cards/publishing/writeRoomCard.ts';
import { callGmailJson } from '../cards/replies/sourceConnection.ts';
import { changeCardAsItIsNow } from '../cards/store/changeCard.ts';
import { announceCard, findRoomRecord } from '../cards/store/records.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { readStoredRoom } from '../workspace/readStoredRoom.ts';
import { projectSession } from './deliverables.ts';
import { writeFollowUp } from './followUps.ts';
import { clipLine } from './rules/texts.ts';
import { readRow } from './sessionStore.ts';
import { callForOwner, sourceConnection } from './sourceCalls.ts';

/** What the owner does with the members of a digest through Gmail. Each reads the review again after the wait. */

const READ_TOOL = 'gmail_read_thread';
/**
 * The state serves twice: it is compared with what earlier receipts say about a message, and it is
 * the word used in the error texts.
 */
const MARKING = {
  mark_members_read: { tool: 'gmail_mark_read', state: 'read' },
  mark_members_unread: { tool: 'gmail_mark_unread', state: 'unread' },
} as const;

const notAMember = () => new ServiceError('NOT_FOUND', 'Source item is not part of this card');

function requireDigest(
  { deliverables }: ProgramWorkSession,
  id: string,
  action: string,
): ProgramWorkDeliverable {
  // An unknown id, an action deliverable and a digest that does not offer the action all end in
  // the same NOT_FOUND.
  const digest = deliverables.find((deliverable) => deliverable.id === id);
  if (digest && digest.kind !== 'action' && digest.availableActions.includes(action)) return digest;
  throw new ServiceError('NOT_FOUND', 'Aggregate Work card not found');
}

const itemOf = ({ classifications }: ProgramWorkSession, id: string) =>
  classifications.find(({ sourceItemId }) => sourceItemId === id);
/**
 * Both conditions count: an item that needs the user but has no card can still be moved.
 */
const isOnWork = (item: ProgramWorkClassification | undefined) =>
  item?.disposition === 'needs_user' && item.workItemId !== null;

/** "Move to Work". */
export async function promoteProgramWorkMember(
  workspaceId: string,
  id: string,
  { deliverableId, sourceItemId }: { deliverableId: string; sourceItemId: string },
): Promise<ProgramWorkSession> {
  const before = readRow(workspaceId, id);
  const digest = requireDigest(before, deliverableId, 'promote_member');
  const member = itemOf(before, sourceItemId);
  // This comes before the membership check because an item already on Work may have left the
  // digest. Repeating the request then returns the session unchanged instead of failing.
  if (isOnWork(member)) return before;
  if (!member || !digest.memberSourceItemIds.includes(sourceItemId)) throw notAMember();
  const messageId = member.sourceMessageId;
  if (!messageId)
    throw new ServiceError('BAD_REQUEST', 'This source item cannot be opened as a connected Work card.');
  const connection = sourceConnection(workspaceId, before, READ_TOOL);
  if (!connection)
    throw new ServiceError('PRECONDITION_FAILED', 'Reconnect Gmail before moving this item to Work.');
  // A failed call and an answer that does not fit the snapshot schema end in the same error, with
  // the original kept as its cause. Nothing has been stored by then.
  const gmail = await callGmailJson(connection.id, READ_TOOL, { messageId })
    .then((answer) => gmailSnapshotSchema.parse(answer))
    .catch((cause: unknown) => {
      throw new ServiceError('PRECONDITION_FAILED', 'Gmail could not load this message for Work.', { cause });
    });

  // Nothing below awaits, so no other request in this process can change the session between this
  // read and the write. Building on the copy from before the call would undo whatever was stored
  // meanwhile.
  const session = readRow(workspaceId, id);
  // A second request for the same item may have finished during the call; its result stands.
  if (isOnWork(itemOf(session, sourceItemId))) return session;
  const { programId } = session;
  const dispositions = localProgramDefinition(workspaceId, programId)?.workContract?.dispositions;
  // The contract's first disposition in the needs_user bucket supplies the key, with the plain
  // 'needs_user' when there is no contract or no such entry.
  const reasonKey = dispositions?.find(({ bucket }) => bucket === 'needs_user')?.key ?? 'needs_user';
  const fresh = workCard(
    workspaceId,
    { id, session },
    { member, messageId, gmail, reasonKey, connectionId: connection.id },
  );
  // The key is built from the thread, not the message, so moving two messages of one thread leads
  // to the same card.
  const dedupKey = gmailCardDedupKey(workspaceId, programId, connection.id, gmail.threadId);

  // Card and session change together: if the follow-up cannot be written, the transaction rolls
  // back and no card is left that the review does not know.
  const { cardId, written } = getDb().transaction(() => {
    const card = placeOnWork(workspaceId, dedupKey, fresh, session.runId);
    const work = {
      disposition: 'needs_user',
      reasonKey,
      workItemId: card.id,
      workItemRevision: card.revision,
      claimed: null,
    } as const;
    const moved: ProgramWorkSession = {
      ...session,
      classifications: session.classifications.map((item) =>
        item.sourceItemId === sourceItemId ? { ...item, ...work } : item,
      ),
      corrections: [
        ...session.corrections,
        { sourceItemId, kind: 'should_be_action', note: 'Moved to Work by the user.', at: timestamp() },
      ],
      // "Completed" says that nothing waits.
      status: session.status === 'completed' ? 'ready' : session.status,
    };
    // The projection loads the cards from the database, so it has to run after placeOnWork for the
    // moved item to appear among the actions. No aggregates are passed, which keeps the stored
    // proposals.
    return {
      cardId: card.id,
      written: writeFollowUp(workspaceId, id, projectSession(workspaceId, moved, session.rankingProvisional)),
    };
  });
  // Announced only after the transaction has committed, so that listeners do not hear of a card
  // that was rolled back.
  announceCard(workspaceId, programId, cardId);
  return written;
}

interface MovedMail {
  member: ProgramWorkClassification;
  messageId: string;
  gmail: GmailSnapshot;
  reasonKey: string;
  connectionId: string;
}

function workCard(
  workspaceId: string,
  { id, session }: StoredWorkSession,
  { member, messageId, gmail, reasonKey, connectionId }: MovedMail,
): RoomResult {
  const { programId } = session;
  // A card must belong to a room session. Without one the move stops here, before the transaction
  // begins.
  const sessionId = readStoredRoom(workspaceId, programId).session?.id;
  if (!sessionId) throw new ServiceError('PRECONDITION_FAILED', 'Could not move this message to Work.');
  // The title falls back step by step, and empty strings count as absent: no title but the actor
  // Ann gives "Review message from Ann", and neither gives "Review message from Gmail". clipLine
  // receives MAX_CARD_TITLE as the limit. The parse throws if the card does not fit the schema.
  return roomResultSchema.parse({
    programId,
    sessionId,
    revision: 1,
    status: 'needs_review',
    workType: 'action',
    title: clipLine(
      member.sourceTitle || `Review message from ${member.sourceActor || 'Gmail'}`,
      MAX_CARD_TITLE,
    ),
    finding: 'You moved this message to Work for manual review and follow-up.',
    source: { kind: 'gmail', messageId },
    sourceItemId: member.sourceItemId,
    sourceRevision: gmail.contentVersion ?? gmail.version,
    gmail,
    connectionId,
    availableActions: roomCardActions(connectionId, 'action', gmail),
    workSessionId: id,
    lastSeenWorkSessionId: id,
    reasonKey,
  });
}

/** A thread has one card. One that an earlier review made keeps its draft, its answers and its receipts. */
function placeOnWork(
  workspaceId: string,
  dedupKey: string,
  fresh: RoomResult,
  runId: string | null,
): { id: string; revision: number } {
  const { programId, lastSeenWorkSessionId } = fresh;
  const id = idUnderKey(workspaceId, dedupKey);
  // A new card is stored when the key has no id yet, or when it has one but the program holds no
  // record under it.
  if (!id || !findRoomRecord(workspaceId, programId, id)) {
    return { id: storeNewCard(workspaceId, dedupKey, fresh, runId), revision: fresh.revision };
  }
  reopenRoomRecord(workspaceId, programId, id, { ownerAsked: true });
  const card = changeCardAsItIsNow({ workspaceId, programId, id }, (current) => {
    // An open card gets only the marker of the review that last saw it; the fresh content is not
    // copied over the owner's work.
    if (!cardIsClosed(current.status)) return { ...current, lastSeenWorkSessionId };
    // Its reply has left. It comes back as something to look at, which cannot send that reply again.
    const { workType, finding, source, sourceRevision, gmail, availableActions } = fresh;
    const next = {
      ...current,
      workType,
      finding,
      source,
      sourceRevision,
      gmail,
      availableActions,
      reviewed: false,
    };
    // The status is worked out from the merged card, so the new work type, the new actions and the
    // cleared reviewed flag are already in place when resultStatus looks at it.
    return { ...next, lastSeenWorkSessionId, status: resultStatus(next) };
  });
  placeOpenCard(id, card);
  // The caller stores this revision as the item's workItemRevision, so it must be the one from
  // after the change.
  return { id, revision: card.revision };
}

/**
 * The revision is that of the digest as the owner saw it, not of the session or of a card.
 */
export interface ProviderActionRequest {
  deliverableId: string;
  revision: number;
  action: ProviderAction;
  /**
   * Three cases: 'members' takes exactly the named items, 'fact_backed' takes those whose evidence
   * class passes isFactBacked, and no scope takes every member.
   */
  scope?: { kind: 'members'; sourceItemIds: readonly string[] } | { kind: 'fact_backed' } | undefined;
}

/** Marks members read or unread in Gmail; without a scope, all of them. Doing it twice does no harm. */
export async function applyWorkProviderAction(
  workspaceId: string,
  id: string,
  { deliverableId, revision, action, scope }: ProviderActionRequest,
): Promise<ProgramWorkSession> {
  const { tool, state } = MARKING[action];
  const session = readRow(workspaceId, id);
  const digest = requireDigest(session, deliverableId, action);
  // A digest's revision rises when its reach changes, so this stops a request that was made while
  // looking at a different set of messages.
  if (digest.revision !== revision)
    throw new ServiceError('CONFLICT', 'This deliverable changed. Reload it before marking its messages.');
  const named = scope?.kind === 'members' ? new Set(scope.sourceItemIds) : undefined;
  // A single id from outside the digest rejects the whole request; nothing is marked in part.
  if (named && !named.isSubsetOf(new Set(digest.memberSourceItemIds))) throw notAMember();

  const states = programWorkProviderState(session.providerActionReceipts);
  // The scope is applied first, then the owner's wish to keep mail unread, then what the receipts
  // already show. Marking A, B and C as read, with B set to keep_unread and C already read by
  // receipt, sends only A. Marking as unread ignores the keep_unread treatment.
  const messageIds = digest.sourceRefs
    .filter(({ sourceItemId, evidence }) =>
      named ? named.has(sourceItemId) : !scope || isFactBacked(evidence.class),
    )
    .filter(({ treatment }) => state === 'unread' || treatment !== 'keep_unread')
    .flatMap(({ sourceMessageId }) =>
      sourceMessageId && states.get(sourceMessageId) !== state ? sourceMessageId : [],
    );
  // Checked before the connection, so a request with nothing left to do succeeds even when Gmail
  // is disconnected, and it adds no receipt.
  if (messageIds.length === 0) return session;
  const connection = sourceConnection(workspaceId, session, tool);
  if (!connection)
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `Reconnect Gmail with modify access to mark messages ${state}.`,
    );

  const { kind, text } = await callForOwner(workspaceId, {
    connectionId: connection.id,
    tool,
    input: { messageIds },
  });
  // Anything but 'done' is recorded as failed, for the whole batch, since the call gives one
  // outcome for all messages.
  const status = kind === 'done' ? 'completed' : 'failed';
  const itemReceipts = messageIds.map((sourceMessageId) => ({ sourceMessageId, status }) as const);
  // The receipt is written before the error is thrown below, so a failed attempt also stays on
  // record.
  const written = saveProviderReceipt(workspaceId, id, {
    idempotencyKey: generateId(),
    action,
    itemReceipts,
  });
  if (kind === 'done') return written;
  const message = `Gmail could not mark ${countOf(messageIds.length, 'message')} ${state}. Try again.`;
  throw new ServiceError('PRECONDITION_FAILED', message, { cause: text });
}

function saveProviderReceipt(
  workspaceId: string,
  id: string,
  receipt: ProviderActionReceipt,
): ProgramWorkSession {
  // Read again after the call, so that the receipt is added to the session as it stands now.
  const session = readRow(workspaceId, id);
  return writeFollowUp(workspaceId, id, {
    ...session,
    providerActionReceipts: [...session.providerActionReceipts, receipt],
  });
}
