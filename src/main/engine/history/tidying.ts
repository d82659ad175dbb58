/*
 * Maintains runs that are already stored: deletes or hides one, adds missing summaries, and brings
 * playbook names up to date. The two repairs first collect what they would change and report it; a
 * dry run stops there and writes nothing. Summaries are made outside a transaction, because each
 * one is awaited, whereas the renaming happens within one.
 */
import { and, count, desc, eq, inArray, isNull, ne } from 'drizzle-orm';
import { getDb, playbooks, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { publishFeed, summarizeRun } from '#main/feed/index.ts';
import { deleteRuns } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { messageOf } from '#shared/messageOf.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { runHosts } from '../hosts.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { reachesFeed } from '../results/afterRun.ts';
import { readRun, writeRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { isNoRehearsal } from './runLists.ts';

/** A run that the history of a room leads to is only hidden from the lists. */
export function deleteRun(runId: string): { success: true; hidden?: true } {
  const status = runStatus(runId);
  if (!status) throw new Error(`Run ${runId} not found`);
  if (ACTIVE_RUN_STATUSES.has(status)) throw new Error('Cannot delete an active run — cancel it first');
  // Asked only after the status check, so an active run is not hidden either.
  if (runHosts.keeps(runId)) {
    writeRun(runId, { dismissedAt: timestamp() });
    return { success: true, hidden: true };
  }
  // The transaction takes the write lock at its start. If `deleteRuns` throws, for example because
  // the audit log refuses the event, the deletion is rolled back and the error reaches the caller.
  getDb().transaction(() => deleteRuns(eq(runs.id, runId)), { behavior: 'immediate' });
  return { success: true };
}

interface Repair {
  workspaceId: string;
  /** Only says what would be done. */
  dryRun?: boolean | undefined;
}

/** Sums up finished runs that have no summary, one after the other, and puts them on Home. */
export async function backfillSummaries(
  request: Repair & { includeRehearsals?: boolean | undefined; limit: number },
) {
  const { workspaceId, includeRehearsals, limit, dryRun } = request;
  const found = getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(
      and(
        eq(runs.workspaceId, workspaceId),
        inArray(runs.status, ['completed', 'completed_with_errors']),
        includeRehearsals ? undefined : isNoRehearsal(),
        isNull(runs.runSummary),
      ),
    )
    .orderBy(desc(runs.startTime))
    .limit(limit)
    .all();
  // The limit has been applied before this filter, so there may be fewer candidates than asked
  // for. Runs without content are the ones reported as skipped.
  const candidates = found.map(({ id }) => id).filter((id) => hasContent(readRun(id)?.outputs));
  const errors: { runId: string; message: string }[] = [];
  let summarized = 0;
  for (const runId of dryRun ? [] : candidates) {
    try {
      // The owner may have deleted it while the others were summed up.
      const run = readRun(runId);
      if (!run) continue;
      const finished = { runId, workspaceId, playbookName: run.playbookName, outputs: run.outputs };
      const runSummary = await summarizeRun(finished);
      // A run for which no summary comes back counts neither as summarized nor as an error.
      if (!runSummary) continue;
      // Counted before the card is published, so a run whose publishing fails appears both here
      // and among the errors.
      summarized++;
      if (reachesFeed(run, readPreparedPlaybook(run))) {
        await publishFeed({ ...finished, playbookId: run.playbookId, runSummary });
      }
    } catch (error) {
      // One failure is noted and the loop goes on with the next run.
      errors.push({ runId, message: messageOf(error) });
    }
  }
  return { scanned: found.length, candidates, summarized, skipped: found.length - candidates.length, errors };
}

function hasContent(outputs: unknown): boolean {
  if (typeof outputs === 'string') return outputs !== '';
  // A record without `_quality` is taken as the output itself, and any key makes it content. With
  // `_quality` its items decide, so `{ _quality: 1, items: [] }` is empty.
  if (isRecord(outputs) && !('_quality' in outputs)) return Object.keys(outputs).length > 0;
  return normalizeOutputItems(outputs).length > 0;
}

/** Gives runs the names that their playbooks have now. */
export function resyncPlaybookNames({ workspaceId, dryRun }: Repair) {
  return getDb().transaction((tx) => {
    const inWorkspace = eq(runs.workspaceId, workspaceId);
    // Read before anything is written, so `from` still holds the old name. The join leaves out
    // runs whose playbook is gone or belongs to another workspace.
    const proposals = tx
      .select({ runId: runs.id, from: runs.playbookName, to: playbooks.name })
      .from(runs)
      .innerJoin(playbooks, and(eq(playbooks.id, runs.playbookId), eq(playbooks.workspaceId, workspaceId)))
      .where(and(inWorkspace, ne(runs.playbookName, playbooks.name)))
      .all();
    const updates = dryRun ? [] : proposals;
    for (const { runId, to } of updates) writeRun(runId, { playbookName: to });
    // Counts all runs of the workspace, also those that need no new name.
    const scanned = tx.select({ all: count() }).from(runs).where(inWorkspace).get()?.all ?? 0;
    return { scanned, updated: updates.length, proposals };
  });
}
