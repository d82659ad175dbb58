/*
 * Turns a review session's status and counts into the wording shown to the owner, without changing
 * the session. `programWorkSummary` writes a compact line; `programReviewNarrative` recognises
 * that line in the session's summary by its pattern and tells it again in full sentences. The
 * opening of the one and the pattern of the other must therefore change together.
 */
import type { DeliverableProgress, ProgramWorkSession, UnreadableEmail } from './session.ts';
import { isFinalized } from './session.ts';

/** What the room, the list of rooms and Home say about a review. */

export interface WorkUnit {
  singular: string;
  plural: string;
}

export const DEFAULT_WORK_UNIT: WorkUnit = { singular: 'item', plural: 'items' };

/** The start of the line that `programWorkSummary` writes. */
const STANDARD_SUMMARY = /^\d+ .+ reviewed · \d+ need you ·/;
const NAMED_SENDERS = 3;

/** The ids under which the source may have returned the classified items. */
export const classifiedIds = ({
  classifications,
}: Pick<ProgramWorkSession, 'classifications'>): Set<string> =>
  new Set(classifications.flatMap((item) => [item.sourceItemId, item.sourceMessageId ?? item.sourceItemId]));

/**
 * Unreadable mail drops out once its own id or its thread's id has been classified, so a later
 * successful read clears the entry without the scan being edited.
 */
export function openUnreadableEmails(session: ProgramWorkSession): UnreadableEmail[] {
  if (!session.sourceScan?.unreadable.length) return [];
  const classified = classifiedIds(session);
  return session.sourceScan.unreadable.filter(
    ({ sourceItemId, threadId }) => !classified.has(sourceItemId) && !classified.has(threadId),
  );
}

export function unreadableReasonLabel(reason: string): string {
  if (/not found|\b404\b/i.test(reason)) return 'No longer in your inbox';
  return /timed? ?out/i.test(reason) ? 'Gmail took too long to load it' : "Gmail couldn't load it";
}

/**
 * Reaching the limit just as the source runs out leaves nothing behind, hence the second check.
 */
export const olderItemsRemain = ({ status, checkpoint }: ProgramWorkSession): boolean =>
  status === 'partial' || (checkpoint.limitReached && !checkpoint.sourceExhausted);

/** The one line of a review. One that stopped or failed keeps the sentence that says so. */
export function programWorkSummary(session: ProgramWorkSession, { plural }: WorkUnit): string {
  const { status, coverage } = session;
  if (status === 'interrupted' || status === 'source_error') return session.summary;
  const { reviewed, needsUser, draftReady, cleared, remaining } = coverage;
  const unreadable = openUnreadableEmails(session).length;
  const unread = unreadable > 0 ? [`${unreadable} could not be read`] : [];
  if (reviewed === 0 && status === 'processing') return [`Reviewing ${plural}…`, ...unread].join(' · ');
  // `remaining` shows only once it is below `needsUser`, since before that it would repeat the
  // number. With 12 reviewed, 3 for the owner, 2 drafts, 9 cleared and 1 remaining: "12 items
  // reviewed · 3 need you · 2 drafts ready · 9 cleared · 1 remaining".
  return [
    `${reviewed} ${plural} reviewed`,
    `${needsUser} need you`,
    `${draftReady} drafts ready`,
    `${cleared} cleared`,
    ...(remaining < needsUser ? [`${remaining} remaining`] : []),
    ...unread,
    ...(status === 'processing' ? ['scanning'] : olderItemsRemain(session) ? ['older items remain'] : []),
  ].join(' · ');
}

export function programReviewNarrative(
  session: ProgramWorkSession,
  unit: WorkUnit = DEFAULT_WORK_UNIT,
  includeBoundary = false,
): string {
  const { status, summary, coverage } = session;
  // A summary in other words, or a review that is still running, stopped or failed, is passed
  // through untouched.
  if (!(isFinalized(status) || status === 'partial') || !STANDARD_SUMMARY.test(summary)) return summary;
  const { reviewed, cleared, draftReady } = coverage;
  const sentences = [];
  if (reviewed === 0) sentences.push(`No ${unit.plural} were reviewed.`);
  else {
    sentences.push(
      `I reviewed ${reviewed} ${reviewed === 1 ? unit.singular : unit.plural}.`,
      attention(session),
    );
    // Left out when all were cleared: with 8 of 8 and none for the owner, `attention` has already
    // said so.
    if (cleared > 0 && cleared < reviewed) sentences.push(`${cleared} did not need action.`);
    if (draftReady > 0)
      sentences.push(`${draftReady} ${draftReady === 1 ? 'draft is' : 'drafts are'} ready for your review.`);
  }
  if (includeBoundary && olderItemsRemain(session)) {
    sentences.push('Older items remain unreviewed.');
    if (status === 'partial') sentences.push('Resume the scan to continue.');
  }
  return sentences.join(' ');
}

function attention({ coverage: { needsUser, remaining } }: ProgramWorkSession): string {
  if (needsUser === 0) return 'None of those need your attention.';
  // The verb follows `remaining`, not `needsUser`: 3 and 1 give "3 needed your attention; 1 still
  // needs a response or decision."
  const need = remaining === 1 ? 'needs' : 'need';
  return remaining < needsUser
    ? `${needsUser} needed your attention; ${remaining} still ${need} a response or decision.`
    : `${needsUser} ${need} your attention.`;
}

/**
 * Cuts a bracketed part at the end, so a sender that is nothing else becomes empty, as does null.
 */
const withoutAddress = (sender: string | null | undefined) =>
  (sender ?? '').replace(/<[^<>]*>\s*$/, '').trim();

/** Names the summarised senders that wrote most. */
export function reviewedSendersSummary(session: ProgramWorkSession, fallback: string): string {
  // Starting each summarised sender at zero keeps those without a classified item in the list.
  // Senders that share a name after the cut merge into one.
  const counts = new Map(session.senderSummaries.map(({ sender }) => [withoutAddress(sender), 0]));
  counts.delete('');
  if (counts.size === 0) return fallback;
  for (const { facts, sourceActor } of session.classifications) {
    const name = withoutAddress(facts?.fromName || sourceActor);
    const count = counts.get(name);
    // Items from senders without a summary are not counted, so they never appear among the names.
    if (count !== undefined) counts.set(name, count + 1);
  }
  // The sort is stable, so equal counts keep the order of the summaries. Five names give the first
  // three and "+2 more".
  const names = [...counts].toSorted(([, a], [, b]) => b - a).map(([name]) => name);
  const more = names.length > NAMED_SENDERS ? [`+${names.length - NAMED_SENDERS} more`] : [];
  return `${session.coverage.reviewed} emails reviewed: ${[...names.slice(0, NAMED_SENDERS), ...more].join(' · ')}`;
}

/**
 * A ranking replaces the plain order as a whole; ids missing from it are not appended.
 */
export const programWorkItemOrder = ({ rankedItemIds, itemIds }: ProgramWorkSession): string[] =>
  rankedItemIds.length > 0 ? rankedItemIds : itemIds;

export function programWorkDeliverableProgress(session: ProgramWorkSession): DeliverableProgress {
  // Without deliverables, progress counts the items that need the owner instead.
  if (session.deliverables.length > 0) return session.deliverableCoverage;
  const { needsUser, handled, remaining } = session.coverage;
  return { total: needsUser, handled, remaining };
}
