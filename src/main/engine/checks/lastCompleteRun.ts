import { and, desc, eq, isNull, lte, or, sql, type SQL } from 'drizzle-orm';
import { getDb, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { FELL_SHORT_INPUT_KEY, UNREAD_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import type { RunRow } from '../runs.ts';
import { waitsForYes } from './heldMessages.ts';

const inputOf = (key: string): SQL =>
  sql`CASE WHEN json_valid(${runs.inputs}) THEN ${runs.inputs} ->> ${`$.${key}`} END`;

const newest = (playbookId: string, until: string, ...conditions: (SQL | undefined)[]): RunRow | undefined =>
  getDb()
    .select()
    .from(runs)
    .where(
      and(
        eq(runs.playbookId, playbookId),
        lte(runs.startTime, until),
        or(isNull(runs.mode), eq(runs.mode, 'normal')),
        ...conditions,
      ),
    )
    .orderBy(desc(runs.startTime))
    .limit(1)
    .get();

/** Also once the owner has taken it up again: it went on from what it had read. */
const isComplete = (): SQL | undefined =>
  and(or(eq(runs.status, 'completed'), waitsForYes()), sql`${inputOf(FELL_SHORT_INPUT_KEY)} IS NOT 1`);

/**
 * The last run of a job that has done all its work in earnest, but for what waits for the owner's yes. One that has
 * fallen short besides may not have read everything.
 */
export const lastCompleteRun = (playbookId: string, until = timestamp()): RunRow | undefined =>
  newest(playbookId, until, isComplete());

/** The last run that has read all its sources but those which it names as unread. */
export const lastRunThatRead = (playbookId: string, until: string): RunRow | undefined =>
  newest(
    playbookId,
    until,
    or(
      isComplete(),
      and(eq(runs.status, 'completed_with_errors'), sql`${inputOf(UNREAD_INPUT_KEY)} IS NOT NULL`),
    ),
  );
