/** A program's review on Home: a card for each thing that needs the owner, and one for its digest. */
import { findProgramWorkSession } from '#main/rooms/reviews/index.ts';
import { localProgramDefinition } from '#main/rooms/definitions/index.ts';
import type { ProgramWorkProjection } from '#shared/home/index.ts';
import {
  reviewedSendersSummary,
  type ProgramWorkDeliverable,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';

const DIGEST_SCORE = { briefing: 65, clearance: 35 };
/**
 * The bands lie at least 4 apart, and the bonus in `homeScore` is at most 4. A high score can
 * therefore draw level with the next band (76 + 4 = 80) but never pass it.
 */
const BAND_SCORE = { urgent: 100, commitment: 94, request: 88, relationship: 80, other: 76 };
const REVIEW_SCORE = { stopped: 90, other: 70 };

export function homeScore({ kind, priority }: Pick<ProgramWorkDeliverable, 'kind' | 'priority'>): number {
  if (kind !== 'action') return DIGEST_SCORE[kind];
  // One point for each full 250 of the score: 600 gives 2, and 1000 or more gives 4. A missing
  // score counts as 0, and a negative one takes nothing away.
  const bonus = Math.floor((priority?.score ?? 0) / 250);
  return BAND_SCORE[priority?.band ?? 'other'] + Math.min(Math.max(bonus, 0), 4);
}

function actionLabelOf({ kind, presentation }: ProgramWorkDeliverable): string {
  if (kind === 'action') return presentation?.primary.label ?? 'Open action';
  return kind === 'briefing' ? 'Review mail' : 'Review clearance';
}

/**
 * Escaped, so that a slash or a space in the id stays within one segment of the path.
 */
const roomOf = ({ programId }: ProgramWorkSession) => `/programs/${encodeURIComponent(programId)}`;

/**
 * `sourceRank` is the card's place among those shown, which only the caller knows. It has no part
 * in `homeScore`.
 */
export function projectDeliverable(
  workSessionId: string,
  session: ProgramWorkSession,
  deliverable: ProgramWorkDeliverable,
  sourceRank: number,
): ProgramWorkProjection {
  const { id, kind, status, title, summary, revision, memberSourceItemIds, actionWorkItemId } = deliverable;
  // Only an action can lead to a result of its own. Without one, the link leaves `result` out and
  // opens just the deliverable.
  const resultId = kind === 'action' ? actionWorkItemId : null;
  const query = new URLSearchParams({ workSession: workSessionId, deliverable: id });
  if (resultId) query.set('result', resultId);
  return {
    workSessionId,
    programId: session.programId,
    canonicalCardId: id,
    resultId,
    kind,
    status,
    title,
    summary,
    sourceLabel: session.sourceLabel,
    memberCount: memberSourceItemIds.length,
    actionLabel: actionLabelOf(deliverable),
    href: `${roomOf(session)}?${query}`,
    revision,
    sourceRank,
    homeScore: homeScore(deliverable),
    critical: kind === 'action' && deliverable.priority?.band === 'urgent',
  };
}

/** With `senderCards`, what needs the owner stands on Home as the cards of its senders. */
export function projectProgramWorkHomeCards(
  workSessionId: string,
  session: ProgramWorkSession,
  { senderCards = false } = {},
): ProgramWorkProjection[] {
  const { homeVisibility, deliverables, status, title, summary, sourceLabel, coverage } = session;
  if (homeVisibility === 'quiet') return [];
  // Once a review has deliverables, they alone decide what is shown. When none is active the list
  // is empty, and the card for the whole review below doesn't step in.
  if (deliverables.length > 0) {
    const active = deliverables.filter((deliverable) => deliverable.status === 'active');
    const briefing = active.find(({ kind }) => kind === 'briefing');
    // Both branches make a new array, so the push below doesn't reach the session's own list.
    const shown = senderCards ? [] : active.filter(({ kind }) => kind === 'action');
    if (briefing) {
      // A copy carries the new summary. The parsed session may be handed out again, and a change
      // to it would show up on surfaces without sender cards.
      shown.push(
        senderCards ? { ...briefing, summary: reviewedSendersSummary(session, briefing.summary) } : briefing,
      );
    }
    // Ranks run from 0 without gaps, since they are given after filtering. The briefing was added
    // last and so ranks behind the actions.
    return shown.map((deliverable, rank) => projectDeliverable(workSessionId, session, deliverable, rank));
  }
  const hasStopped = status === 'interrupted' || status === 'source_error';
  // Nothing has been delivered yet, so the card stands for the session: it takes the session's id,
  // has no revision and is never critical. A review that stopped scores 90 instead of 70.
  return [
    {
      workSessionId,
      programId: session.programId,
      canonicalCardId: workSessionId,
      resultId: null,
      kind: 'review',
      status,
      title,
      summary,
      sourceLabel,
      memberCount: coverage.reviewed,
      actionLabel: status === 'processing' ? 'View progress' : 'Open Work',
      href: `${roomOf(session)}?workSession=${encodeURIComponent(workSessionId)}`,
      revision: null,
      sourceRank: 0,
      homeScore: REVIEW_SCORE[hasStopped ? 'stopped' : 'other'],
      critical: false,
    },
  ];
}

/** Whether the room reads mail by threads: then Home shows a card for each sender who waits. */
export const hasSenderCards = (workspaceId: string, programId: string): boolean =>
  localProgramDefinition(workspaceId, programId)?.workContract?.sourceAdapter?.threadReadTool !== undefined;

/** Undefined for a review that can't be read. Its parse is kept until the row changes. */
export function programWorkOf(
  workspaceId: string,
  workSessionId: string,
  surface: 'home' | 'all',
): ProgramWorkProjection[] | undefined {
  // The session is needed first, since its `programId` decides about sender cards. Those replace
  // the actions on Home only; for 'all' the actions stay.
  const session = findProgramWorkSession(workspaceId, workSessionId);
  return (
    session &&
    projectProgramWorkHomeCards(workSessionId, session, {
      senderCards: surface === 'home' && hasSenderCards(workspaceId, session.programId),
    })
  );
}
