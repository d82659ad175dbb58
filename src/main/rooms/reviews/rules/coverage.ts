/*
 * Works out how far a review has come and what still stands in its way. One part counts
 * classifications and the state of their cards; another compares the classified items with the
 * messages that the run opened. Scan results from successive runs are merged into one record,
 * which the final check reads from the session to find scanned messages without a classification
 * or pages not yet fetched. The functions change none of their arguments: they return new values,
 * a reason as text, or throw.
 */
import {
  cardIsClosed,
  classifiedIds,
  type ProgramWorkClassification,
  type ProgramWorkCoverage,
  type ProgramWorkSession,
  type ReadCoverage,
  type RoomResult,
  type SourceScan,
} from '#shared/rooms/index.ts';
import { countByReason } from './sections.ts';
import { listIds } from './texts.ts';

/** The counts and checks that keep a review honest. */

const MAX_SCAN_CANDIDATES = 1000;
const MAX_SCAN_UNREADABLE = 200;

type Items = readonly ProgramWorkClassification[];

/** An item whose card is gone stays among the remaining. */
export function coverageFor(
  classifications: Items,
  cards: ReadonlyMap<string, RoomResult>,
): ProgramWorkCoverage {
  const cleared = classifications.filter(({ disposition }) => disposition === 'cleared');
  const needsUser = classifications.filter(({ disposition }) => disposition === 'needs_user');
  // An item whose card is not in the map adds nothing, so this list can be shorter than needsUser.
  // A card that serves two items appears twice, which makes `handled` a count of items. With five
  // such items, one card missing and two closed, handled is 2 and remaining is 3.
  const theirCards = needsUser.flatMap(({ workItemId }) => cards.get(workItemId ?? '') ?? []);
  const handled = theirCards.filter(({ status }) => cardIsClosed(status)).length;
  // draftReady leaves out cards in needs_input even when they hold a draft, so no card counts
  // under both headings. A draft of nothing but spaces does not count as ready.
  return {
    reviewed: classifications.length,
    needsUser: needsUser.length,
    draftReady: theirCards.filter(({ draft, status }) => draft.trim() && status !== 'needs_input').length,
    needsInput: theirCards.filter(({ status }) => status === 'needs_input').length,
    cleared: cleared.length,
    handled,
    remaining: needsUser.length - handled,
    clearedByReason: countByReason(cleared),
  };
}

function unopened(items: Items, readItemIds: readonly string[]): string[] {
  // Opening either the item or its latest message is enough. The set's type admits null because
  // sourceMessageId may be null, but the ids put in are strings, so a null never matches.
  const read = new Set<string | null>(readItemIds);
  return items.flatMap(({ sourceItemId, sourceMessageId }) =>
    read.has(sourceItemId) || read.has(sourceMessageId) ? [] : sourceItemId,
  );
}

/** `readItemIds` is absent when the source has no read tools or the run never searched it. */
export function computeReadCoverage(
  session: ProgramWorkSession,
  classifications: Items,
  readItemIds: readonly string[] | undefined,
): ReadCoverage | null {
  // Without a list of reads there is nothing to judge by, so the stored coverage stands instead of
  // dropping to zero.
  if (!readItemIds) return session.readCoverage;
  // A resumed review has a new trace: what its earlier run opened stays opened.
  const unreadBefore = new Set(session.readCoverage?.unreadItemIds);
  // `total` is how many classifications the last coverage judged, so the slice takes just those
  // and relies on newer ones being appended. With items a, b, c, d, a total of 3 and b unread, a
  // and c count as read before, while d has to appear among the new reads.
  const readBefore = session.classifications
    .slice(0, session.readCoverage?.total ?? 0)
    .flatMap(({ sourceItemId }) => (unreadBefore.has(sourceItemId) ? [] : sourceItemId));
  const unreadItemIds = unopened(classifications, [...readItemIds, ...readBefore]);
  return {
    read: classifications.length - unreadItemIds.length,
    total: classifications.length,
    unreadItemIds,
  };
}

export function rejectUnreadNeedsUserClassifications(
  classifications: Items,
  readItemIds: readonly string[],
): void {
  // Cleared items may stay unopened; an item put before the owner may not. The error names the ids
  // so that the agent can open them and commit again.
  const ids = unopened(
    classifications.filter(({ disposition }) => disposition === 'needs_user'),
    readItemIds,
  );
  if (ids.length === 0) return;
  throw new Error(
    `${ids.length} ${ids.length === 1 ? 'message was' : 'messages were'} classified as needing you but never opened: ${listIds(ids)}. Read each with gmail_read (or gmail_read_thread) and commit again.`,
  );
}

export function mergeSourceScan(previous: SourceScan | null, run: SourceScan | undefined): SourceScan | null {
  if (!run) return previous;
  // A later entry for the same id replaces the earlier one but keeps its place, because a Map
  // holds the order of first insertion.
  const candidates = new Map(
    [...(previous?.candidates ?? []), ...run.candidates].map((entry) => [entry.id, entry]),
  );
  const unreadable = new Map(
    [...(previous?.unreadable ?? []), ...run.unreadable].map((entry) => [entry.sourceItemId, entry]),
  );
  // The slices keep the earliest entries once a list is full. An item that was unreadable and has
  // since turned up as a candidate leaves the unreadable list. advancesLastReview stays true only
  // while each merged run says so: true, false, true ends as false.
  return {
    candidates: [...candidates.values()].slice(0, MAX_SCAN_CANDIDATES),
    unreadable: [...unreadable.values()]
      .filter(({ sourceItemId }) => !candidates.has(sourceItemId))
      .slice(0, MAX_SCAN_UNREADABLE),
    lastPage: run.lastPage ?? previous?.lastPage ?? null,
    advancesLastReview: (previous?.advancesLastReview ?? true) && run.advancesLastReview,
  };
}

/** One classified message answers for its whole thread. */
function unclassifiedScanned(session: ProgramWorkSession): string[] {
  // The first pass collects the threads with a classified message, the second returns candidates
  // outside them. If m1 and m2 share a thread and m1 is classified, m2 is not reported.
  const candidates = session.sourceScan?.candidates ?? [];
  const classified = classifiedIds(session);
  const threads = new Set(
    candidates.flatMap(({ id, threadId }) =>
      classified.has(id) || classified.has(threadId) ? threadId : [],
    ),
  );
  return candidates.flatMap(({ id, threadId }) => (threads.has(threadId) ? [] : id));
}

/** Why the agent may not say that it has reached the end of the source. */
export function exhaustionBlocker(session: ProgramWorkSession): string | null {
  // Missing classifications are reported before missing pages, and null means that nothing blocks
  // the claim. A session with no recorded last page passes the second check.
  const ids = unclassifiedScanned(session);
  if (ids.length > 0) {
    const [noun, verb, pronoun] = ids.length === 1 ? ['message', 'has', 'it'] : ['messages', 'have', 'each'];
    return `${ids.length} ${noun} scan_source returned ${verb} no classification: ${listIds(ids)}. Classify ${pronoun} with commit_program_work_batch before finishing, or finish with limitReached.`;
  }
  const page = session.sourceScan?.lastPage;
  if (!page || page.sourceExhausted) return null;
  const cursor = page.nextCursor ? ` (next cursor "${page.nextCursor}")` : '';
  return `scan_source reported more pages${cursor}. Fetch the next page, or finish with limitReached and that nextCursor.`;
}
