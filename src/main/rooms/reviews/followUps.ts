/*
 * Stores what the owner does with a review: corrections, standing rule proposals, and opening or
 * completing a deliverable. Each operation reads the session, checks the request, builds a changed
 * copy and saves it through writeFollowUp, which also stamps the time of activity. A correction
 * rebuilds the deliverables because it can alter how their members are treated; opening and
 * completing replace one deliverable and recount the progress. The line action update and
 * writeFollowUp also serve the code that calls the mail source.
 */
import { track } from '#main/analytics/index.ts';
import { getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type {
  CorrectionKind,
  ProgramWorkDeliverable,
  ProgramWorkLineAction,
  ProgramWorkSession,
} from '#shared/rooms/index.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import { buildProgramWorkDeliverables, deliverableProgress } from './deliverables.ts';
import { trackCompleted } from './refresh.ts';
import { oneLine } from './rules/texts.ts';
import { writeSession } from './sessionRows.ts';
import { readRow } from './sessionStore.ts';

/** What the owner does with a review without leaving Tavrin. */

export const NO_SUGGESTED_ACTION = 'This email has no suggested action.';

/**
 * The stamp is applied last, so it overrides any lastActivityAt in the session passed in.
 */
export const writeFollowUp = (
  workspaceId: string,
  id: string,
  session: ProgramWorkSession,
): ProgramWorkSession => writeSession(workspaceId, id, { ...session, lastActivityAt: timestamp() });

export function recordProgramWorkCorrection(
  workspaceId: string,
  id: string,
  input: {
    sourceItemId?: string | undefined;
    sourceItemIds?: readonly string[] | undefined;
    kind: CorrectionKind;
    note?: string | null | undefined;
  },
): ProgramWorkSession {
  const { kind } = input;
  const session = readRow(workspaceId, id);
  // Accepts the single id, the list or both, and keeps each id once: 'a' together with 'a' and 'b'
  // gives two corrections, not three.
  const targets = [...new Set([input.sourceItemId ?? [], input.sourceItemIds ?? []].flat())];
  if (targets.length === 0) throw new ServiceError('BAD_REQUEST', 'At least one source item is required');
  const classified = new Set(session.classifications.map(({ sourceItemId }) => sourceItemId));
  // One unknown id rejects the whole request before anything is stored.
  if (!targets.every((target) => classified.has(target)))
    throw new ServiceError('NOT_FOUND', 'Source item is not part of this review');

  // A note of blanks becomes null, and all corrections from one request share the same time.
  const [note, at] = [input.note?.trim() || null, timestamp()];
  const corrections = [
    ...session.corrections,
    ...targets.map((sourceItemId) => ({ sourceItemId, kind, note, at })),
  ];
  // The rebuild carries a keep_unread correction into the treatment of the source references,
  // which the marking step reads. No aggregates are passed, so the stored proposals stay.
  const written = writeFollowUp(
    workspaceId,
    id,
    buildProgramWorkDeliverables(workspaceId, { ...session, corrections }),
  );
  // Tracked after the write, so a correction that could not be saved is not counted.
  track('program_work', 'program_work.correction', {
    program_id: session.programId,
    kind,
    count: targets.length,
    false_negative_discovery: kind === 'should_be_action',
  });
  return written;
}

/**
 * The callback receives the action as stored now, not as the caller last saw it. That matters
 * after a call to the source, when the session may have changed.
 */
export function updateProgramWorkLineAction(
  workspaceId: string,
  id: string,
  sourceItemId: string,
  change: (action: ProgramWorkLineAction) => ProgramWorkLineAction,
): ProgramWorkSession {
  const session = readRow(workspaceId, id);
  const item = session.classifications.find((candidate) => candidate.sourceItemId === sourceItemId);
  if (!item?.proposedAction) throw new ServiceError('NOT_FOUND', NO_SUGGESTED_ACTION);
  const changed = { ...item, proposedAction: change(item.proposedAction) };
  // Compared by identity with the item found above, so exactly that entry is replaced and the
  // order is kept.
  const classifications = session.classifications.map((other) => (other === item ? changed : other));
  return writeFollowUp(workspaceId, id, { ...session, classifications });
}

export function proposeProgramWorkRule(
  workspaceId: string,
  id: string,
  input: { sourceItemId: string; text: string },
): ProgramWorkSession {
  const { sourceItemId } = input;
  const session = readRow(workspaceId, id);
  // A rule has to grow out of a correction: any correction of this item will do, whatever its
  // kind.
  if (!session.corrections.some((correction) => correction.sourceItemId === sourceItemId)) {
    throw new ServiceError('PRECONDITION_FAILED', 'Correct this item before proposing a standing rule.');
  }
  const text = oneLine(input.text);
  // Tested after oneLine, so a text that it reduces to nothing is refused as well.
  if (!text) throw new ServiceError('BAD_REQUEST', 'A proposed rule needs some text.');
  const proposal = {
    id: generateId(),
    sourceItemId,
    text,
    createdAt: timestamp(),
    resolvedAt: null,
    standingRuleId: null,
  };
  // This only records the proposal. The standing rule itself is added by resolveProgramWorkRule,
  // once the owner accepts.
  return writeFollowUp(workspaceId, id, {
    ...session,
    ruleProposals: [...session.ruleProposals, { ...proposal, status: 'proposed' }],
  });
}

export function resolveProgramWorkRule(
  workspaceId: string,
  id: string,
  proposalId: string,
  accept: boolean,
): ProgramWorkSession {
  const session = readRow(workspaceId, id);
  const proposal = session.ruleProposals.find((candidate) => candidate.id === proposalId);
  if (!proposal) throw new ServiceError('NOT_FOUND', 'Rule proposal not found');
  // A proposal is settled once. Repeating the request, even with the opposite answer, returns the
  // session unchanged and does not add the standing rule a second time.
  if (proposal.status !== 'proposed') return session;
  // One transaction covers adding the rule and storing its id on the proposal, so the two belong
  // together. Dismissing leaves standingRuleId null.
  return getDb().transaction(() => {
    const resolved: typeof proposal = {
      ...proposal,
      status: accept ? 'accepted' : 'dismissed',
      resolvedAt: timestamp(),
      standingRuleId: accept ? addStandingRule(workspaceId, session.programId, proposal.text).rule.id : null,
    };
    const ruleProposals = session.ruleProposals.map((other) => (other === proposal ? resolved : other));
    return writeFollowUp(workspaceId, id, { ...session, ruleProposals });
  });
}

function requireDeliverable({ deliverables }: ProgramWorkSession, id: string): ProgramWorkDeliverable {
  const deliverable = deliverables.find((candidate) => candidate.id === id);
  if (!deliverable) throw new ServiceError('NOT_FOUND', 'Work deliverable not found');
  return deliverable;
}

function withDeliverable(session: ProgramWorkSession, changed: ProgramWorkDeliverable): ProgramWorkSession {
  // The progress is recounted from the new list: completing one of three active deliverables gives
  // handled 1 and remaining 2.
  const deliverables = session.deliverables.map((other) => (other.id === changed.id ? changed : other));
  return { ...session, deliverables, deliverableCoverage: deliverableProgress(deliverables) };
}

export function openProgramWorkDeliverable(
  workspaceId: string,
  id: string,
  deliverableId: string,
  revision: number,
  surface: string,
): ProgramWorkSession {
  const session = readRow(workspaceId, id);
  const deliverable = requireDeliverable(session, deliverableId);
  if (deliverable.revision !== revision)
    throw new ServiceError('CONFLICT', 'This deliverable changed. Reload it before opening.');
  // The first opening counts. Later ones neither move the time nor track another event, though a
  // stale revision is refused even then.
  if (deliverable.openedAt) return session;
  const now = timestamp();
  // The revision stays the same, so a window that shows this deliverable can still complete it
  // afterwards.
  const written = writeFollowUp(
    workspaceId,
    id,
    withDeliverable(session, { ...deliverable, openedAt: now, updatedAt: now }),
  );
  track('program_work', 'program_work.deliverable_opened', {
    program_id: session.programId,
    kind: deliverable.kind,
    surface,
  });
  return written;
}

export function completeProgramWorkDeliverable(
  workspaceId: string,
  id: string,
  deliverableId: string,
  revision: number,
): ProgramWorkSession {
  const session = readRow(workspaceId, id);
  const deliverable = requireDeliverable(session, deliverableId);
  // An action's status is derived from its card at each build, so a completion stored only here
  // would be lost at the next one.
  if (deliverable.kind === 'action')
    throw new ServiceError('BAD_REQUEST', 'Complete action cards through their typed action endpoint');
  if (deliverable.revision !== revision)
    throw new ServiceError('CONFLICT', 'This deliverable changed. Reload it before completing.');
  // Completing twice keeps the first completion time and does not track the event again.
  if (deliverable.status === 'completed') return session;
  const now = timestamp();
  const completed = { ...deliverable, status: 'completed' as const, completedAt: now, updatedAt: now };
  // The completion outlasts later rebuilds, because digest takes status and completedAt from the
  // stored deliverable with the same id.
  const written = writeFollowUp(workspaceId, id, withDeliverable(session, completed));
  trackCompleted(written, completed);
  return written;
}
