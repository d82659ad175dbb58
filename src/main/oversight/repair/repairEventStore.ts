/*
 * Keeps repair events in the database and turns rows back into events. An insert first reads the
 * run, because its workspace and playbook are stored in the row of the event. Whatever is read or
 * updated goes through `toEvent`, which leaves those columns out again.
 */
import { asc, eq, sql } from 'drizzle-orm';
import { getDb, repairEvents, timestamp, workflowRuns } from '#main/db/index.ts';
import type { RepairEvent, RepairOutcome } from '#shared/schemas/repairEvent.ts';

/** Fails for a run that is gone: a row without a workspace would never be deleted. */
export function insertRepairEvent(
  { patchedStep, ...event }: RepairEvent,
  { toolName }: { toolName?: string | undefined } = {},
): void {
  const run = getDb()
    .select({ workspaceId: workflowRuns.workspaceId, playbookId: workflowRuns.playbookId })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, event.runId))
    .get();
  if (!run) throw new Error(`Run ${event.runId} not found`);
  // The patched step is renamed to its column. The tool name comes in beside the event and is not
  // given back by `toEvent`.
  getDb()
    .insert(repairEvents)
    .values({ ...event, ...run, toolName, patchedStepJson: patchedStep })
    .run();
}

/** In the order in which they were stored. */
export function listRepairEventsForRun(runId: string): RepairEvent[] {
  // `rowid` grows with the inserts, so events with the same start time still keep their order.
  return getDb()
    .select()
    .from(repairEvents)
    .where(eq(repairEvents.runId, runId))
    .orderBy(asc(sql`rowid`))
    .all()
    .map(toEvent);
}

export function findRepairEvent(eventId: string): RepairEvent | undefined {
  const row = getDb().select().from(repairEvents).where(eq(repairEvents.eventId, eventId)).get();
  return row && toEvent(row);
}

export function updateRepairOutcome(eventId: string, outcome: RepairOutcome): RepairEvent | undefined {
  // An unknown id changes no row and gives undefined. An outcome that was already there is
  // overwritten, along with its time.
  const [row] = getDb()
    .update(repairEvents)
    .set({ outcome, outcomeAt: timestamp() })
    .where(eq(repairEvents.eventId, eventId))
    .returning()
    .all();
  return row && toEvent(row);
}

/**
 * Empty columns come back as null, while an event marks a missing value with undefined.
 */
const toEvent = (row: typeof repairEvents.$inferSelect): RepairEvent => ({
  eventId: row.eventId,
  runId: row.runId,
  stepId: row.stepId,
  attemptNumber: row.attemptNumber,
  failureClass: row.failureClass,
  failureReason: row.failureReason,
  failureMode: row.failureMode ?? undefined,
  mode: row.mode,
  strategy: row.strategy,
  strategySource: row.strategySource,
  userPrompt: row.userPrompt ?? undefined,
  patchedStep: row.patchedStepJson ?? undefined,
  outcome: row.outcome ?? undefined,
  outcomeAt: row.outcomeAt ?? undefined,
  startedAt: row.startedAt,
});
