/** Which active cards of the feed no one is shown. They are few, so they are looked for from where the reason stands. */
import { and, eq, inArray, isNull, ne, sql, type SQL } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { programReporting } from '#main/contracts/feed.ts';
import {
  feedItems,
  getDb,
  inboxMailboxes,
  inboxMessages,
  programRoomResponsibilities as jobs,
  readInstalledMap,
  rfpOpportunities,
  workflowRuns,
} from '#main/db/index.ts';
import { listRoomRows, programModule } from '#main/rooms/definitions/index.ts';
import { recentSessions } from '#main/rooms/reviews/index.ts';
import { opportunityCardKey, programWorkCardKey } from '#shared/home/index.ts';
import { RfpStageSchema } from '#shared/rfp/index.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { getHomeHiddenCards } from '../cards/hiddenCards.ts';
import { hasSenderCards, programWorkOf } from '../cards/programWork.ts';
import { RFP_BID_STAGES } from '../decisions/opportunityCards.ts';

export const isActiveIn = (workspaceId: string): SQL | undefined =>
  and(eq(feedItems.workspaceId, workspaceId), eq(feedItems.state, 'active'));

/** The same for cards that are found by something else: the plus keeps SQLite from going through all active ones. */
export const isAlsoActiveIn = (workspaceId: string): SQL =>
  sql`+${feedItems.workspaceId} = ${workspaceId} AND +${feedItems.state} = 'active'`;

/** It serves lists that are too long to bind one by one. */
export const isOneOf = (column: SQLiteColumn, values: Iterable<string>): SQL =>
  sql`${column} IN (SELECT value FROM json_each(${JSON.stringify([...values])}))`;

const idsWhere = (condition: SQL | undefined): string[] =>
  getDb()
    .select({ id: feedItems.id })
    .from(feedItems)
    .where(condition)
    .all()
    .map(({ id }) => id);

/** They come from a room's check of its own health, and from agents that only plan. */
export function maintenanceFeedItemIds(workspaceId: string): string[] {
  const healthChecks = getDb()
    .selectDistinct({ id: jobs.playbookId })
    .from(jobs)
    .where(and(eq(jobs.workspaceId, workspaceId), eq(jobs.kind, 'stewardship')))
    .all()
    .map(({ id }) => id);
  const byPlanner = [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX].map(
    (prefix) => sql`(${workflowRuns.agentId} >= ${prefix} AND ${workflowRuns.agentId} < ${`${prefix}~`})`,
  );
  const byRun = getDb()
    .select({ id: feedItems.id })
    .from(workflowRuns)
    // Keeps SQLite from looking up the run of every card.
    .crossJoin(feedItems)
    .where(
      and(
        sql`(${sql.join([...byPlanner, isOneOf(workflowRuns.playbookId, healthChecks)], sql` OR `)})`,
        eq(feedItems.runId, workflowRuns.id),
        isAlsoActiveIn(workspaceId),
      ),
    )
    .all()
    .map(({ id }) => id);
  const byPlaybook =
    healthChecks.length > 0
      ? idsWhere(and(isActiveIn(workspaceId), inArray(feedItems.playbookId, healthChecks)))
      : [];
  return [...byRun, ...byPlaybook];
}

/** Briefings on what a program's own cards already say. Only a pack brings such a program. */
export function recordProducerNarrationIds(workspaceId: string): string[] {
  const producers = Object.values(readInstalledMap(workspaceId))
    .flatMap(({ landingPlaybookId, createdEntityIds }) =>
      [landingPlaybookId ?? [], createdEntityIds.playbookIds].flat(),
    )
    .filter((playbookId) => programReporting.reportsThroughRecords(workspaceId, playbookId));
  if (producers.length === 0) return [];
  return idsWhere(
    and(isActiveIn(workspaceId), inArray(feedItems.playbookId, producers), isNull(feedItems.recordType)),
  );
}

const activeReviews = (workspaceId: string) =>
  getDb()
    .select({
      id: feedItems.id,
      programId: sql<string | null>`CASE WHEN json_valid(payload) THEN payload ->> '$.programId' END`,
    })
    .from(feedItems)
    .where(and(isActiveIn(workspaceId), sql`record_type = 'program_work_session'`))
    .all();

/** Reviews of a room whose program shows its work by itself. */
export function moduleRoomReviewIds(workspaceId: string): string[] {
  return activeReviews(workspaceId).flatMap(({ id, programId }) =>
    programId && programModule(workspaceId, programId) ? id : [],
  );
}

/** What the owner removed from Home or sent away, and the reviews of which nothing is left to show there. */
export function getHomeFeedDismissalSelection(workspaceId: string): string[] {
  const hiddenKeys = getHomeHiddenCards(workspaceId);
  const idsOf = (prefix: string) =>
    [...hiddenKeys].flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []));
  const opportunities = getDb()
    .select({ feedItemId: rfpOpportunities.feedItemId })
    .from(rfpOpportunities)
    .where(isOneOf(rfpOpportunities.id, idsOf(opportunityCardKey(''))))
    .all();
  const reviews = activeReviews(workspaceId).filter(({ id }) =>
    programWorkOf(workspaceId, id, 'home')?.every((part) => hiddenKeys.has(programWorkCardKey(part))),
  );
  return [
    ...idsOf('feed:'),
    ...opportunities.flatMap(({ feedItemId }) => feedItemId ?? []),
    ...reviews.map(({ id }) => id),
  ];
}

const DECIDED_STAGES = RfpStageSchema.options.filter((stage) => !RFP_BID_STAGES.includes(stage));

/** Bids that the owner pursues or has passed on are no news. Their room shows how they stand. */
const decidedOpportunityCardIds = (workspaceId: string): string[] =>
  getDb()
    .select({ cardId: rfpOpportunities.feedItemId })
    .from(rfpOpportunities)
    .where(
      and(
        eq(rfpOpportunities.workspaceId, workspaceId),
        // Named one by one, SQLite finds them by their index, past the thousands that nobody has decided on.
        inArray(rfpOpportunities.stage, DECIDED_STAGES),
        ne(rfpOpportunities.bidDecision, 'undecided'),
      ),
    )
    .all()
    .flatMap(({ cardId }) => cardId ?? []);

/** Room cards that Home shows as part of a review, or under the sender of their mail. */
export function coveredRoomCardIds(workspaceId: string): string[] {
  const ofReviews = activeReviews(workspaceId).flatMap(
    ({ id }) => programWorkOf(workspaceId, id, 'home')?.flatMap(({ resultId }) => resultId ?? []) ?? [],
  );
  const ofSenders = listRoomRows(workspaceId).flatMap(({ programId }) => {
    if (!hasSenderCards(workspaceId, programId)) return [];
    return programModule(workspaceId, programId)
      ? cardsInMailbox(workspaceId, programId)
      : [...recentSessions(workspaceId, programId)].flatMap(({ session }) => session.itemIds);
  });
  return [...ofReviews, ...ofSenders];
}

const cardsInMailbox = (workspaceId: string, programId: string): string[] =>
  getDb()
    .select({ cardId: inboxMessages.resultId })
    .from(inboxMailboxes)
    .innerJoin(inboxMessages, eq(inboxMessages.mailboxId, inboxMailboxes.id))
    .where(
      and(
        eq(inboxMailboxes.workspaceId, workspaceId),
        eq(inboxMailboxes.programId, programId),
        isNull(inboxMailboxes.retiredAt),
        eq(inboxMessages.state, 'on_work'),
        eq(inboxMessages.display, 'card'),
      ),
    )
    .all()
    .flatMap(({ cardId }) => cardId ?? []);

/** `all` is what rooms and record lists read; Home leaves out more. */
export const hiddenFeedItemIds = (workspaceId: string, surface: 'home' | 'all'): Set<string> =>
  new Set([
    ...maintenanceFeedItemIds(workspaceId),
    ...recordProducerNarrationIds(workspaceId),
    ...moduleRoomReviewIds(workspaceId),
    ...(surface === 'home'
      ? [
          ...getHomeFeedDismissalSelection(workspaceId),
          ...decidedOpportunityCardIds(workspaceId),
          ...coveredRoomCardIds(workspaceId),
        ]
      : []),
  ]);
