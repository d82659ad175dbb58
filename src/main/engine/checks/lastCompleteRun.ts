import { and, desc, eq, isNull, lte, or, sql } from 'drizzle-orm';
import { getDb, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { FELL_SHORT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import type { RunRow } from '../runs.ts';
import { waitsForYes } from './heldMessages.ts';

/**
 * The last run of a job that has done all its work in earnest, but for what waits for the owner's yes. One that has
 * fallen short besides may not have read everything.
 */
export const lastCompleteRun = (playbookId: string, until = timestamp()): RunRow | undefined =>
  getDb()
    .select()
    .from(runs)
    .where(
      and(
        eq(runs.playbookId, playbookId),
        lte(runs.startTime, until),
        or(isNull(runs.mode), eq(runs.mode, 'normal')),
        or(eq(runs.status, 'completed'), waitsForYes()),
        // Also once the owner has taken it up again: it went on from what it had read.
        sql`CASE WHEN json_valid(${runs.inputs}) THEN ${runs.inputs} ->> ${`$.${FELL_SHORT_INPUT_KEY}`} END IS NOT 1`,
      ),
    )
    .orderBy(desc(runs.startTime))
    .limit(1)
    .get();
