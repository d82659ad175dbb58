/*
 * Builders for review tests: mail facts, classified items, sessions and a room with its review
 * steps. Items and sessions go through the shared schemas, so defaults are filled in and a
 * malformed override fails in the test that made it. The room's helpers call the same begin,
 * commit and complete functions as the program, in that order, rather than writing session rows
 * themselves.
 */
import type { GmailFacts } from '#shared/email/gmailSnapshot.ts';
import {
  programWorkClassificationSchema,
  programWorkSessionSchema,
  type ProgramWorkClassificationInput,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { INBOX_WORK_CONTRACT } from '../definitions/inboxWorkContract.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { commitProgramWorkBatch } from './commitBatch.ts';
import { completeProgramWorkSession, type Completion } from './completeSession.ts';
import { beginProgramWorkSession, type BeginReview } from './sessionStore.ts';

/**
 * Every signal is off or unknown, so a test names just the fact that it depends on.
 */
export const factsOf = (more: Partial<GmailFacts> = {}): GmailFacts => ({
  listUnsubscribe: false,
  precedenceBulk: false,
  autoSubmitted: false,
  categories: [],
  latestFromUser: false,
  userRepliedAt: null,
  latestInboundAt: null,
  calendarInvite: null,
  fromAddress: null,
  fromName: null,
  ...more,
});

/** A cleared newsletter, unless `more` says otherwise. */
export const itemOf = (id: string, more: Partial<ProgramWorkClassificationInput> = {}) =>
  programWorkClassificationSchema.parse({
    sourceItemId: id,
    sourceMessageId: `m-${id}`,
    sourceTitle: `Subject ${id}`,
    sourceActor: 'Flour Weekly <news@flour.example>',
    disposition: 'cleared',
    reasonKey: 'newsletter',
    ...more,
  });

/**
 * Valid as it stands, with no items and zero coverage. A test that adds classifications must set
 * matching counts itself, since nothing is derived here.
 */
export const sessionOf = (more: Partial<ProgramWorkSession> = {}): ProgramWorkSession =>
  programWorkSessionSchema.parse({
    programId: 'orders',
    roomSessionId: 'chat',
    sourceKey: 'primary-inbox',
    sourceLabel: 'Gmail',
    title: 'Review',
    summary: '',
    status: 'ready',
    startedAt: '2026-03-01T08:00:00.000Z',
    classifications: [],
    itemIds: [],
    coverage: { reviewed: 0, needsUser: 0, cleared: 0 },
    ...more,
  });

/** A room that reviews its mail, with what its agent does there. */
export function addReviewingRoom() {
  const room = addRoom({ definition: { workContract: INBOX_WORK_CONTRACT } });
  const { workspaceId, programId, sessionId: roomSessionId } = room;
  // Counts per room, so successive reviews get run-1, run-2 and so on. Pass a runId to begin to
  // reuse one.
  let runs = 0;
  const begin = (more: Partial<BeginReview> = {}) => {
    const owner = { runId: `run-${++runs}`, turnId: null, unattended: false, quietRoutine: false };
    return beginProgramWorkSession({ workspaceId, programId, roomSessionId, ...owner, ...more }).id;
  };
  return {
    ...room,
    begin,
    /** An item that needs the owner, with a new card. */
    needing: (id: string, lastSeenWorkSessionId?: string) => {
      // The card carries the same source item id as the item, which is what lets the commit accept
      // it as being about that item.
      const workItemId = addCard(workspaceId, programId, { sourceItemId: id, lastSeenWorkSessionId });
      return { ...itemOf(id, { disposition: 'needs_user', reasonKey: 'reply_needed' }), workItemId };
    },
    /** Commits the items and reaches the end of the source. */
    finish(id: string, classifications: ProgramWorkClassificationInput[], completion: Completion = {}) {
      // The fixed fields follow the spread, so a completion cannot replace them. Evidence such as
      // sourceFacts reaches the batch this way.
      commitProgramWorkBatch(workspaceId, id, {
        ...completion,
        batchKey: 'last',
        classifications,
        sourceExhausted: true,
      });
      // After the commit, so the review ends with the last batch already in it.
      return completeProgramWorkSession(workspaceId, id, undefined, completion);
    },
  };
}
