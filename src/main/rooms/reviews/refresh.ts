import { track } from '#main/analytics/index.ts';
import { isFinalized, type ProgramWorkDeliverable, type ProgramWorkSession } from '#shared/rooms/index.ts';
import { projectSession } from './deliverables.ts';
import { sessionsOnHome, writeSession } from './sessionRows.ts';
import { readRow } from './sessionStore.ts';

/** Of a review that has reached the end of its source. */
export const finalStatus = ({ coverage }: ProgramWorkSession) =>
  coverage.remaining > 0 ? 'ready' : 'completed';

export function trackCompleted(
  session: ProgramWorkSession,
  { kind, openedAt, completedAt }: ProgramWorkDeliverable,
): void {
  const { total, handled } = session.deliverableCoverage;
  track('program_work', 'program_work.deliverable_completed', {
    program_id: session.programId,
    kind,
    duration_ms: openedAt
      ? (completedAt ? Date.parse(completedAt) : Date.now()) - Date.parse(openedAt)
      : null,
    completion_rate: total > 0 ? handled / total : 1,
  });
}

function recount(workspaceId: string, id: string, before: ProgramWorkSession): ProgramWorkSession {
  const projected = projectSession(workspaceId, before, before.status === 'processing');
  const status = isFinalized(before.status) ? finalStatus(projected) : before.status;
  return writeSession(workspaceId, id, { ...projected, status });
}

/** After one of the review's cards has changed. */
export function refreshProgramWorkSession(workspaceId: string, id: string): ProgramWorkSession {
  const before = readRow(workspaceId, id);
  const session = recount(workspaceId, id, before);
  // A card names only the last review that saw it. That may be a quiet one, while Home shows an earlier one.
  const cardIds = new Set(session.itemIds);
  for (const shown of sessionsOnHome(workspaceId, session.programId)) {
    if (shown.id !== id && shown.session.itemIds.some((cardId) => cardIds.has(cardId)))
      recount(workspaceId, shown.id, shown.session);
  }

  const wasActive = new Set(
    before.deliverables.flatMap((earlier) => (earlier.status === 'active' ? earlier.id : [])),
  );
  for (const deliverable of session.deliverables) {
    if (deliverable.status !== 'active' && wasActive.has(deliverable.id))
      trackCompleted(session, deliverable);
  }
  return session;
}
