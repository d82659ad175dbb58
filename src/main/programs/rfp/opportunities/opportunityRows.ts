/*
 * Reads and writes the stored opportunities: single rows, the list for display and the counts. A
 * lookup by id throws when the row is gone, while a lookup by key answers undefined, which lets a
 * caller choose between updating and inserting. Changes to a known row go through one function
 * that also stamps the time and hands back the row as written. The list and the counts share one
 * workspace condition. Apart from the prepared lookup nothing is kept between calls, so each
 * answer comes from the database.
 */
import { and, count, desc, eq, gte, lt, sql } from 'drizzle-orm';
import {
  artifacts,
  getDb,
  perConnection,
  rfpOpportunities as opportunities,
  timestamp,
} from '#main/db/index.ts';
import { presentRfpOpportunity, rfpBucketOf, type RfpBucketId } from '#shared/rfp/index.ts';

export type OpportunityRow = typeof opportunities.$inferSelect;

const inWorkspace = (workspaceId: string) => eq(opportunities.workspaceId, workspaceId);

/** Whoever got the id from outside names the workspace too. */
export function requireOpportunity(id: string, workspaceId?: string): OpportunityRow {
  const row = getDb().select().from(opportunities).where(eq(opportunities.id, id)).get();
  // A row of another workspace gets the same error as a missing one, so the message doesn't reveal
  // that the id exists.
  if (!row || (workspaceId !== undefined && row.workspaceId !== workspaceId))
    throw new Error('This opportunity no longer exists.');
  return row;
}

/**
 * The placeholders are filled at each call, so the query is built once and serves any workspace
 * and key.
 */
const byKey = perConnection((db) =>
  db
    .select()
    .from(opportunities)
    .where(
      and(
        eq(opportunities.workspaceId, sql.placeholder('workspaceId')),
        eq(opportunities.dedupKey, sql.placeholder('dedupKey')),
      ),
    )
    .prepare(),
);

export const opportunityByKey = (workspaceId: string, dedupKey: string): OpportunityRow | undefined =>
  byKey().get({ workspaceId, dedupKey });

/**
 * The time is set after the caller's fields and so wins over an `updatedAt` among them.
 */
export const writeOpportunity = (id: string, fields: Partial<OpportunityRow>): OpportunityRow =>
  getDb()
    .update(opportunities)
    .set({ ...fields, updatedAt: timestamp() })
    .where(eq(opportunities.id, id))
    .returning()
    .get();

/** They are prepared for display, the newest first. */
export const listOpportunities = (workspaceId: string) =>
  getDb()
    .select()
    .from(opportunities)
    .where(inWorkspace(workspaceId))
    .orderBy(desc(opportunities.createdAt), desc(opportunities.matchScore))
    .all()
    .map(presentRfpOpportunity);

export function pipelineCounts(workspaceId: string): Record<string, number> {
  // `count()` counts opportunities, but `count(artifacts.id)` skips nulls. The left join keeps
  // opportunities without a proposal, and one whose artifact has been deleted no longer counts as
  // having one.
  const byStage = getDb()
    .select({ stage: opportunities.stage, all: count(), proposals: count(artifacts.id) })
    .from(opportunities)
    .leftJoin(artifacts, eq(artifacts.id, opportunities.proposalArtifactId))
    .where(inWorkspace(workspaceId))
    .groupBy(opportunities.stage)
    .all();
  // Adds up the stages that fall into the same bucket. A stage outside these three buckets is left
  // out here, though its proposals are still in the total below.
  const inBucket = (id: RfpBucketId) =>
    byStage.reduce((sum, { stage, all }) => sum + (rfpBucketOf(stage) === id ? all : 0), 0);
  return {
    bucketNew: inBucket('new'),
    bucketInProgress: inBucket('inprogress'),
    bucketSubmitted: inBucket('submitted'),
    proposals: byStage.reduce((sum, { proposals }) => sum + proposals, 0),
  };
}

/**
 * The start is included and the end is not, so two windows that meet at one moment never count a
 * row twice. Without an end, `and` drops the undefined condition.
 */
export const countNewOpportunities = (workspaceId: string, from: string, before?: string): number =>
  getDb()
    .select({ all: count() })
    .from(opportunities)
    .where(
      and(
        inWorkspace(workspaceId),
        gte(opportunities.createdAt, from),
        before ? lt(opportunities.createdAt, before) : undefined,
      ),
    )
    .get()?.all ?? 0;
