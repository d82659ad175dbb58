import { and, asc, eq } from 'drizzle-orm';
import { getDb, runCommands, workflowRuns } from '#main/db/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

/** All that the owner has told the run. An agent that goes on after a stop, or is sent back, has forgotten it. */
export const instructionsTo = (runId: string): string[] =>
  getDb()
    .select({ payload: runCommands.payload, readAt: runCommands.consumedAt })
    .from(runCommands)
    .where(and(eq(runCommands.runId, runId), eq(runCommands.type, 'steer')))
    .orderBy(asc(runCommands.commandSeq))
    .all()
    .flatMap(({ payload, readAt }) => {
      const message = textOf(payload?.message);
      if (!message) return [];
      return readAt ? `Said earlier in this run, and maybe done already: ${message}` : message;
    });

/**
 * What the owner has said to a run before its step starts. That applies it, except on a card: there it is only
 * recorded, and read again at every start, until the card shows the run's work.
 */
export function queuedFollowups(runId: string): string[] {
  const run = getDb()
    .select({ inputs: workflowRuns.inputs })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  const inputs = run?.inputs ?? {};
  const followups: unknown[] = Array.isArray(inputs.roomPendingFollowups) ? inputs.roomPendingFollowups : [];
  const isQueued = (item: unknown) =>
    isRecord(item) && (item.state === 'queued' || item.state === 'recorded');
  const queued = followups.filter(isQueued).filter(isRecord);
  if (queued.length > 0) {
    const state = inputs.roomTarget ? 'recorded' : 'applied';
    const roomPendingFollowups = followups.map((item) =>
      isQueued(item) && isRecord(item) ? { ...item, state } : item,
    );
    getDb()
      .update(workflowRuns)
      .set({ inputs: { ...inputs, roomPendingFollowups } })
      .where(eq(workflowRuns.id, runId))
      .run();
  }
  return queued.flatMap(({ content }) => (typeof content === 'string' ? [content] : []));
}
