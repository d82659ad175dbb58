/*
 * Reads one page of a workspace's feed from SQLite and turns its rows into HomeFeedItems.
 * listFeedItems settles which cards are hidden, counts the rest, puts Home's reviews in front and
 * fills the page by score; toItems then adds what lies in other tables. Runs, schedules and
 * sibling counts are looked up once for the page and matched to its rows by id. Only reader
 * profiles are kept between calls, by workspace.
 */
import { and, count, eq, getTableColumns, not, sql, type SQL } from 'drizzle-orm';
import { z } from 'zod';
import {
  feedItems,
  getDb,
  hooks,
  perConnection,
  rfpOpportunities,
  rowCount,
  workflowRuns,
} from '#main/db/index.ts';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import {
  FeedCategorySchema,
  feedItemBand,
  FeedItemKeyFactSchema,
  resolveFeedActions,
} from '#shared/feed/index.ts';
import {
  opportunityCardKey,
  programWorkCardKey,
  type FeedPage,
  type HomeFeedItem,
} from '#shared/home/index.ts';
import { textOf } from '#shared/isRecord.ts';
import type { SourceLink } from '#shared/schemas/sourceLink.ts';
import { extractSourceLinks } from '#shared/sourceLinks.ts';
import { getHomeHiddenCards } from '../cards/hiddenCards.ts';
import { programWorkOf } from '../cards/programWork.ts';
import { buildReaderProfile, whyForTopic, type ReaderProfile } from '../ranking/readerProfile.ts';
import { hiddenFeedItemIds, isActiveIn, isAlsoActiveIn, isOneOf } from './hiddenFeedItems.ts';

/** Home keeps one for each room. */
const MAX_REVIEWS = 100;
const PROFILE_KEPT_MS = 5 * 60_000;

interface FeedQuery {
  limit: number;
  offset: number;
  /** One kind of record. */
  recordType?: string | undefined;
  surface: 'home' | 'all';
}

/** The cards of the feed, the highest ranked first. */
export function listFeedItems(
  workspaceId: string,
  { limit, offset, recordType, surface }: FeedQuery,
): FeedPage {
  // The total, the reviews and the other rows must all use this one set, or hasMore would disagree
  // with what the pages hold.
  const hidden = hiddenFeedItemIds(workspaceId, surface);
  const isHidden = isOneOf(feedItems.id, hidden);
  // The plus keeps SQLite on the index of Home's order.
  const ofType = recordType === undefined ? undefined : sql`+${feedItems.recordType} = ${recordType}`;
  const matching = and(isActiveIn(workspaceId), ofType);
  // Counted apart, so that only the few hidden rows are opened.
  const total =
    rowCount(feedItems, matching) - rowCount(feedItems, and(isHidden, isAlsoActiveIn(workspaceId), ofType));

  // A review is ranked as a whole, and may hold something urgent: on Home none waits for a later page.
  const isReview = and(sql`record_type = 'program_work_session'`, isAlsoActiveIn(workspaceId), ofType);
  // Read from the start for each page, since later pages need to know how many places the reviews
  // take. Hidden ones are dropped after the limit, so fewer than 100 may remain; reviews beyond
  // the limit fall among the other cards by score.
  const first =
    surface === 'home' ? readRows(isReview, MAX_REVIEWS, 0).filter(({ id }) => !hidden.has(id)) : [];
  const page = first.slice(offset, offset + limit);
  const others = not(isOneOf(feedItems.id, [...hidden, ...first.map(({ id }) => id)]));
  // Turns the offset in the joined list into one among the other cards. With 3 reviews and a limit
  // of 10, the first page takes the 3 and then 7 others from 0; the next has offset 10, no
  // reviews, and starts at 10 - 3 = 7.
  const before = Math.max(offset - first.length, 0);
  const rows = [...page, ...readRows(and(matching, others), limit - page.length, before)];
  return { items: toItems(workspaceId, rows, surface), total, hasMore: offset + rows.length < total };
}

type Row = ReturnType<typeof readRows>[number];

/**
 * The left join keeps cards without a matching opportunity, with a null opportunityId. The payload
 * of a review comes back as null; toItems asks programWorkOf for its parts instead.
 */
const readRows = (condition: SQL | undefined, limit: number, offset: number) =>
  getDb()
    .select({
      ...getTableColumns(feedItems),
      payload:
        sql`CASE WHEN ${feedItems.recordType} IS NOT 'program_work_session' THEN ${feedItems.payload} END`.mapWith(
          feedItems.payload,
        ),
      opportunityId: rfpOpportunities.id,
    })
    .from(feedItems)
    .leftJoin(
      rfpOpportunities,
      and(
        eq(feedItems.recordType, 'rfp_opportunity'),
        eq(rfpOpportunities.workspaceId, feedItems.workspaceId),
        eq(rfpOpportunities.dedupKey, feedItems.dedupKey),
        eq(rfpOpportunities.feedItemId, feedItems.id),
      ),
    )
    .where(condition)
    // Spelled like the index.
    .orderBy(
      sql`(CASE WHEN rank_score IS NULL THEN importance ELSE rank_score END) DESC`,
      sql`${feedItems.createdAt} DESC`,
    )
    .limit(limit)
    .offset(offset)
    .all();

function toItems(workspaceId: string, rows: readonly Row[], surface: FeedQuery['surface']): HomeFeedItem[] {
  const siblings = countByRun(workspaceId, rows);
  const links = sourceLinksByRun(rows);
  const runs = existingRuns(rows);
  const scheduled = scheduledPlaybooks(workspaceId);
  const profile = profileOf(workspaceId);
  const hiddenKeys = surface === 'home' ? getHomeHiddenCards(workspaceId) : new Set<string>();

  return rows.map(({ opportunityId, ...row }) => {
    const { id, runId, topic } = row;
    // The same fallback as the order in readRows, so that the band agrees with the card's place. A
    // rank score of 0 counts as a score: only null gives way to importance.
    const effectiveScore = row.rankScore ?? row.importance;
    const sourceRef = extractSourceLinks([row.sourceRef])[0] ?? null;
    // Undefined leaves the field out of the item below, whereas a review whose parts are all
    // hidden keeps it as an empty array.
    const programWork =
      row.recordType === 'program_work_session'
        ? programWorkOf(workspaceId, id, surface)?.filter((part) => !hiddenKeys.has(programWorkCardKey(part)))
        : undefined;
    // The row comes first so that the values after it replace the raw columns of the same name.
    // Stored facts or previews that fail their schema become an empty list as a whole, and an
    // unknown category becomes null.
    return {
      ...row,
      isScheduled: scheduled.has(row.playbookId),
      category: FeedCategorySchema.safeParse(row.category).data ?? null,
      narrative: row.narrative ?? [],
      highlights: row.highlights ?? [],
      keyFacts: FactsSchema.safeParse(row.keyFacts).data ?? [],
      sources: row.sources ?? [],
      actions: resolveFeedActions(row.actions ?? [], {
        hasRun: runId !== null && runs.has(runId),
        sourceRef,
        sourceLinks: links.get(runId ?? '') ?? [],
      }),
      previews: PreviewsSchema.safeParse(row.previews).data ?? [],
      sourceRef,
      whyReason: textOf(row.whyReason) ?? whyForTopic(profile, topic, effectiveScore),
      ...(programWork && { programWork }),
      effectiveScore,
      band: feedItemBand(effectiveScore),
      runSiblingCount: siblings.get(runId ?? '') ?? 1,
      homeKey: opportunityId ? opportunityCardKey(opportunityId) : `feed:${id}`,
    };
  });
}

const FactsSchema = z.array(FeedItemKeyFactSchema);

/** A model wrote the addresses: only web pages become links. */
const PreviewsSchema = z.array(
  z.object({
    title: z.string(),
    meta: z.string().optional(),
    url: z
      .string()
      .optional()
      .transform((url) => (url && isExternalWebUrl(url) ? url : undefined)),
  }),
);

const runIdsOf = (rows: readonly Row[]) => rows.flatMap(({ runId }) => runId ?? []);

/** The owner may have deleted it since. */
const existingRuns = (rows: readonly Row[]): Set<string> =>
  new Set(
    getDb()
      .select({ id: workflowRuns.id })
      .from(workflowRuns)
      .where(isOneOf(workflowRuns.id, runIdsOf(rows)))
      .all()
      .map(({ id }) => id),
  );

const scheduledPlaybooks = (workspaceId: string): Set<string | null> =>
  new Set(
    getDb()
      .select({ playbookId: hooks.playbookId })
      .from(hooks)
      .where(and(eq(hooks.workspaceId, workspaceId), eq(hooks.type, 'schedule'), eq(hooks.active, true)))
      .all()
      .map(({ playbookId }) => playbookId),
  );

/**
 * Counts across the workspace, not the page: if a run has 5 active cards and 2 stand on this page,
 * both get 5. Cards without a run have no entry and fall back to 1 in toItems.
 */
const countByRun = (workspaceId: string, rows: readonly Row[]): Map<string | null, number> =>
  new Map(
    getDb()
      .select({ runId: feedItems.runId, cards: count() })
      .from(feedItems)
      .where(and(isOneOf(feedItems.runId, runIdsOf(rows)), isAlsoActiveIn(workspaceId)))
      .groupBy(feedItems.runId)
      .all()
      .map(({ runId, cards }) => [runId, cards]),
  );

const NEEDS_SOURCE: ReadonlySet<unknown> = new Set(['draft_reply', 'open_source']);

/** For the buttons of cards that name no conversation themselves. The outputs may run to megabytes. */
function sourceLinksByRun(rows: readonly Row[]): Map<string, SourceLink[]> {
  const { id, outputs } = workflowRuns;
  const asking = rows.filter(
    ({ sourceRef, actions }) => !sourceRef && actions?.some(({ type }) => NEEDS_SOURCE.has(type)),
  );
  // SQLite picks the thread items out, so the whole outputs never reach JavaScript. An array is
  // walked itself, anything else at its items key: {"items":[a, b]} gives a and b. Here
  // json(value) keeps each one an object instead of a quoted string. Invalid JSON gives null, read
  // below as an empty list.
  const links = sql<string | null>`CASE WHEN json_valid(${outputs}) THEN (
    SELECT json_group_array(json(value))
    FROM json_each(${outputs}, iif(json_type(${outputs}) = 'array', '$', '$.items'))
    WHERE type = 'object' AND value ->> '$.threadRef.kind' IS NOT NULL) END`;
  return new Map(
    getDb()
      .select({ id, links })
      .from(workflowRuns)
      .where(isOneOf(id, runIdsOf(asking)))
      .all()
      .map((run) => [run.id, extractSourceLinks(JSON.parse(run.links ?? '[]'))]),
  );
}

const profiles = perConnection(() => new Map<string, { profile: ReaderProfile; builtAt: number }>());

/** Habits change slowly, and reading them takes longer than the rest of the list. */
function profileOf(workspaceId: string): ReaderProfile {
  const known = profiles().get(workspaceId);
  // A profile may be up to five minutes old, so a change in habits can show that late in the
  // reasons given on cards.
  if (known && Date.now() - known.builtAt < PROFILE_KEPT_MS) return known.profile;
  const profile = buildReaderProfile(workspaceId);
  profiles().set(workspaceId, { profile, builtAt: Date.now() });
  return profile;
}
