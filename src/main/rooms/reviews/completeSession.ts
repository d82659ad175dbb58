/*
 * Ends a review session: commits a last batch if there is one, settles whether the source was read
 * to its end, derives the final status and decides whether Home shows the result. The last batch
 * must be committed before the checkpoint is settled, because the exhaustion check looks at the
 * merged session. A finalized session is returned as stored, unless it is handed classifications
 * that differ from its own. Reviews left open by a stopped run take the same path without new
 * classifications, or are interrupted if they hold nothing.
 */
import { track } from '#main/analytics/index.ts';
import { getDb, timestamp } from '#main/db/index.ts';
import { sha256 } from '#main/lib/index.ts';
import {
  isFinalized,
  programWorkClassificationSchema,
  type AggregateProposalInput,
  type ProgramWorkClassificationInput,
  type ProgramWorkSession,
  type SenderSummaryInput,
} from '#shared/rooms/index.ts';
import {
  classificationIdentity,
  commitProgramWorkBatch,
  elapsedMs,
  identitiesOf,
  type ReviewEvidence,
  type SourcePosition,
} from './commitBatch.ts';
import { projectSession, withRepairs } from './deliverables.ts';
import { normalizeClassifications } from './normalizeClassifications.ts';
import { finalStatus } from './refresh.ts';
import { computeReadCoverage, exhaustionBlocker, mergeSourceScan } from './rules/coverage.ts';
import { reconcileSenderSummaries } from './rules/senders.ts';
import {
  archiveOlderHomeSessions,
  processingSessionsOfRun,
  sessionsOnHome,
  writeSession,
} from './sessionRows.ts';
import { ALREADY_FINALIZED, interruptProgramWorkSession, readRow } from './sessionStore.ts';

export interface Completion extends ReviewEvidence, SourcePosition {
  /**
   * Excludes an exhausted source: claiming both throws.
   */
  limitReached?: boolean | undefined;
  aggregates?: readonly AggregateProposalInput[] | undefined;
  senderSummaries?: readonly SenderSummaryInput[] | undefined;
  /** The run tried to scan its source, and every try failed. */
  sourceFailed?: boolean | undefined;
}

/**
 * An empty list is not the same as undefined. When the options leave the end of the source open,
 * an empty list still counts as having reached it, while undefined leaves that to the checkpoint.
 */
type LastItems = readonly ProgramWorkClassificationInput[] | undefined;

/** `classifications`, when given, are committed first as one more batch. */
export function completeProgramWorkSession(
  workspaceId: string,
  id: string,
  classifications: LastItems,
  options: Completion,
): ProgramWorkSession {
  const stored = readRow(workspaceId, id);
  if (isFinalized(stored.status)) {
    if (classifications && !isRepeated(workspaceId, stored, classifications, options))
      throw new Error(ALREADY_FINALIZED);
    return stored;
  }
  // The last batch is already written when a check further down refuses the completion, so the
  // next try starts from a session that includes it.
  const session = classifications
    ? commitLastBatch(workspaceId, id, classifications, options)
    : {
        ...stored,
        sourceScan: mergeSourceScan(stored.sourceScan, options.sourceScan),
        // A message may have been opened since the last commit.
        readCoverage: computeReadCoverage(stored, stored.classifications, options.readItemIds),
      };
  const now = timestamp();
  const ended = { ...session, lastActivityAt: now, completedAt: now };
  // A failed source ends the review as `source_error` only when nothing was classified; with items
  // at hand the completion carries on below. This write bypasses `publish`, so no older review is
  // archived.
  if (options.sourceFailed && session.classifications.length === 0) {
    const summary = `${session.sourceLabel} could not be read. Check its connection in this room’s Sources, then run the review again.`;
    return writeSession(workspaceId, id, { ...ended, status: 'source_error', summary });
  }

  const { checkpoint } = session;
  const { limitReached = false } = options;
  // An explicit answer wins. Otherwise a reached limit gives false, a given last batch gives true,
  // and with neither the checkpoint of the last commit decides.
  const sourceExhausted =
    options.sourceExhausted ??
    (!limitReached && (classifications !== undefined || checkpoint.sourceExhausted));
  if (sourceExhausted && limitReached)
    throw new Error('A review cannot be both source-exhausted and limit-reached');
  // Asked only when the end of the source is claimed; a partial ending needs no such proof.
  const blocker = sourceExhausted ? exhaustionBlocker(session) : null;
  if (blocker) throw new Error(blocker);
  // A null cursor falls back to the checkpoint's here, so completing can't clear a stored cursor.
  ended.checkpoint = {
    nextCursor: options.nextCursor ?? checkpoint.nextCursor,
    sourceTotalEstimate: options.sourceTotalEstimate ?? checkpoint.sourceTotalEstimate,
    sourceExhausted,
    limitReached,
  };

  const projected = projectSession(
    workspaceId,
    seedClassificationFacts(ended, options),
    false,
    options.aggregates,
  );
  // Derived from the projected session, so the projection has to come first. A source not read to
  // its end always gives `partial`.
  const status = sourceExhausted ? finalStatus(projected) : 'partial';
  return publish(workspaceId, id, { ...withSenderSummaries(projected, options.senderSummaries), status });
}

/**
 * Normalizes the given items as a commit would, then compares their identities with all those
 * stored, in the same order.
 */
function isRepeated(
  workspaceId: string,
  session: ProgramWorkSession,
  raw: NonNullable<LastItems>,
  evidence: ReviewEvidence,
): boolean {
  const [given, stored] = [
    normalizeClassifications(workspaceId, session, raw, evidence),
    session.classifications,
  ].map((items) => items.map(classificationIdentity).join('\n'));
  return given === stored;
}

function commitLastBatch(
  workspaceId: string,
  id: string,
  classifications: NonNullable<LastItems>,
  options: Completion,
) {
  const digest = sha256(
    identitiesOf(classifications.map((item) => programWorkClassificationSchema.parse(item))),
  );
  // Drawn from the sorted items, so sending the same list again, in any order, leads to the same
  // key. The commit then finds its receipt and, if the position in the source is also unchanged,
  // writes nothing.
  const batchKey = `legacy-final-${digest.slice(0, 24)}`;
  // The options are spread first so that `sourceExhausted` is false here whatever the caller said.
  // The completion sets it afterwards, once the blocker has been asked.
  return commitProgramWorkBatch(workspaceId, id, {
    ...options,
    sourceExhausted: false,
    batchKey,
    classifications,
  });
}

/** For items that were scanned only after they had been committed. */
const seedClassificationFacts = (
  session: ProgramWorkSession,
  { sourceFacts }: ReviewEvidence,
): ProgramWorkSession => ({
  ...session,
  classifications: session.classifications.map((item) => ({
    ...item,
    facts: sourceFacts?.get(item.sourceItemId) ?? item.facts,
  })),
});

/**
 * Without offered summaries the session stays as it is. A note from reconciling them with the
 * classifications is kept as a repair.
 */
function withSenderSummaries(
  session: ProgramWorkSession,
  offered: Completion['senderSummaries'],
): ProgramWorkSession {
  if (!offered) return session;
  const { summaries, note } = reconcileSenderSummaries(session.classifications, offered);
  return withRepairs({ ...session, senderSummaries: summaries }, note ? [note] : []);
}

/** Whether the review reaches Home is decided anew each time it ends: a resumed one may have found something. */
function publish(workspaceId: string, id: string, session: ProgramWorkSession): ProgramWorkSession {
  const { programId, coverage } = session;
  const unchangedFromSessionId = unchangedPriorSession(workspaceId, id, session);
  // Quiet either because the outcome is nothing new, or because a quiet routine found nothing that
  // needs the user.
  const quiet = unchangedFromSessionId !== null || (session.quietRoutine && coverage.needsUser === 0);
  // Archiving the older reviews and showing this one happen together, so a failed write doesn't
  // leave Home without either. A quiet review leaves the older ones in place.
  const written = getDb().transaction(() => {
    if (!quiet) archiveOlderHomeSessions(workspaceId, programId, id);
    const homeVisibility = quiet ? 'quiet' : 'visible';
    return writeSession(
      workspaceId,
      id,
      { ...session, homeVisibility, unchangedFromSessionId },
      { takesHome: !quiet },
    );
  });
  track('program_work', 'program_work.scan_completed', {
    program_id: programId,
    status: session.status,
    scan_mode: session.scanMode,
    reviewed: coverage.reviewed,
    needs_user: coverage.needsUser,
    cleared: coverage.cleared,
    duration_ms: elapsedMs(session),
    quiet,
  });
  return written;
}

/**
 * The order of the items doesn't matter, but the end of the source does: the same decisions from a
 * review that stopped early give another fingerprint.
 */
const sourceOutcomeFingerprint = ({ classifications, checkpoint }: ProgramWorkSession): string =>
  sha256(`${identitiesOf(classifications)}\n${checkpoint.sourceExhausted}`);

/** Only a review that Home shows can stand in for this one. */
function unchangedPriorSession(workspaceId: string, id: string, session: ProgramWorkSession): string | null {
  // A review without a run is never matched with an earlier one, so only the quiet routine rule
  // can keep it off Home.
  if (!session.runId) return null;
  // Not a session id, but any value other than null makes the review quiet, and this one is stored
  // in the same field.
  if (session.classifications.length === 0) return 'empty';
  const outcome = sourceOutcomeFingerprint(session);
  // The session's own id is left out because a resumed review may still be on Home from its
  // earlier ending and would match itself.
  const same = sessionsOnHome(workspaceId, session.programId).find(
    ({ id: otherId, session: other }) =>
      otherId !== id &&
      other.completedAt &&
      other.sourceKey === session.sourceKey &&
      sourceOutcomeFingerprint(other) === outcome,
  );
  return same?.id ?? null;
}

function finalizeAbandonedProgramWorkSession(
  workspaceId: string,
  id: string,
  session: ProgramWorkSession,
): ProgramWorkSession {
  // With no batch and nothing reviewed there is no result to keep, so the session is interrupted
  // and not completed.
  if (session.batches.length === 0 && session.coverage.reviewed === 0)
    return interruptProgramWorkSession(workspaceId, id);
  // The completion would throw on a blocker. Asking for it here first turns the claim into false,
  // and the review ends as `partial` with its items kept.
  const sourceExhausted = session.checkpoint.sourceExhausted && !exhaustionBlocker(session);
  return completeProgramWorkSession(workspaceId, id, undefined, { sourceExhausted });
}

/** Ends the reviews that a stopped run has left open, keeping what they had committed. */
export const finalizeAbandonedProgramWorkSessions = (workspaceId: string, runId: string) =>
  processingSessionsOfRun(workspaceId, runId)
    .toReversed()
    .map(({ id, session }) => ({
      id,
      status: finalizeAbandonedProgramWorkSession(workspaceId, id, session).status,
    }));
