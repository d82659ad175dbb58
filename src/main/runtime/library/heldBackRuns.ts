import { and, inArray, sql } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';

/**
 * 1 while it waits, 0 from when the owner has taken it up. Spelt as in its index, which SQLite uses for no parameter.
 */
export const heldBackMark = sql`CASE WHEN json_valid(${workflowRuns.inputs}) THEN ${workflowRuns.inputs} ->> ${sql.raw(`'$.${HELD_BACK_INPUT_KEY}'`)} END`;

/** Which of them did all but what waits for the owner's yes: no list may call that an error. */
export function heldBackAmong(runs: readonly { id: string; status: string }[]): Set<string> {
  const ids = runs.flatMap(({ id, status }) => (status === 'completed_with_errors' ? id : []));
  if (ids.length === 0) return new Set();
  const held = getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(and(inArray(workflowRuns.id, ids), sql`${heldBackMark} = 1`))
    .all();
  return new Set(held.map(({ id }) => id));
}
