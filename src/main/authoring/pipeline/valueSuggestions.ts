/*
 * Suggests answers for a field by its name: fixed relative dates, or recent collections,
 * recipients and URLs read from the workspace's rows. `suggestWorkspaceValues` tests the name
 * against one pattern after another and the first match decides the source; no match gives an
 * empty list. The recipient and URL queries read newest first, and `firstDistinct` relies on that
 * order to keep the latest of each value.
 */
import { and, desc, eq, max, sql } from 'drizzle-orm';
import {
  authoringSessions,
  authoringStepStates,
  getDb,
  isDbAvailable,
  runWorkbenchEvidence,
  stagedRecords,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toSnakeCase } from '#main/plans/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import { localDate } from '#shared/localDate.ts';

const log = createLogger('workspace-value-suggestions');

const MAX_RESULTS = 6;
/**
 * Limits the rows read, before unsuitable ones and duplicates are dropped, so fewer than
 * `MAX_RESULTS` may remain even when older rows would qualify.
 */
const RECIPIENT_ROWS = 80;
const URL_ROWS = 48;
const DAY_MS = 86_400_000;

const DATES = [
  ['Today', 0],
  ['Yesterday', 1],
  ['7 days ago', 7],
  ['30 days ago', 30],
] as const;

type Suggestion = NonNullable<CompileQuestion['suggestedValues']>[number];

/**
 * Names are put in snake case first, so `startDate` is tested as `start_date` and the patterns can
 * look for whole words between underscores.
 */
const named = (pattern: RegExp) => (field: string) => pattern.test(toSnakeCase(field));

const isDateField = named(/(?:^|_)(?:date|since|until|deadline)(?:_|$)|_(?:after|before)$/);
const isCollectionField = named(/(?:^|_)collection(?:_name)?$/);
const isRecipientLikeField = named(/^to$|(?:^|_)(?:b?cc|recipients?|e_?mail)(?:_address)?$/);
const isUrlLikeField = named(/(?:^|_)(?:url|uri|link|href|website)$/);

/** What the owner might answer for a field, from what the workspace already knows. Never fails. */
export function suggestWorkspaceValues({
  workspaceId,
  fieldName,
  nowIso,
}: {
  workspaceId: string;
  fieldName: string;
  nowIso?: string;
}): Suggestion[] {
  // Dates come before the database check because they need no query and can be offered without
  // one.
  if (isDateField(fieldName)) return suggestDates(nowIso);
  if (!isDbAvailable()) return [];
  try {
    if (isCollectionField(fieldName)) return suggestCollections(workspaceId);
    if (isRecipientLikeField(fieldName)) return suggestRecentEmailRecipients(workspaceId);
    if (isUrlLikeField(fieldName)) return suggestRecentFetchedUrls(workspaceId);
  } catch (err) {
    log.warn({ err, workspaceId, fieldName }, 'workspace-value-suggestions: query failed, returning []');
  }
  return [];
}

function suggestDates(nowIso: string | undefined): Suggestion[] {
  const now = nowIso === undefined ? new Date() : new Date(nowIso);
  return DATES.map(([label, days]) => {
    // Counts back in calendar days, not in spans of 24 hours, so a clock change cannot shift the
    // date. Day numbers below 1 roll into the month before: 1 March less one day is day 0, the
    // last of February.
    const value = localDate(new Date(now.getFullYear(), now.getMonth(), now.getDate() - days));
    return { value, label, description: value };
  });
}

/** Hops along the index from one name to the next: grouping would read every record. */
function suggestCollections(workspaceId: string): Suggestion[] {
  const { collection, updatedAt } = stagedRecords;
  const ofWorkspace = eq(stagedRecords.workspaceId, workspaceId);
  // With `bids` and `leads` stored, the recursion yields `bids`, then `leads`, then NULL, as no
  // name is greater. That NULL ends it and is filtered out below. An empty workspace yields NULL
  // at once and so no rows.
  const rows = getDb().all<{ name: string; usedAt: string }>(sql`
    WITH RECURSIVE names(name) AS (
      SELECT min(${collection}) FROM ${stagedRecords} WHERE ${ofWorkspace}
      UNION ALL
      SELECT (SELECT min(${collection}) FROM ${stagedRecords} WHERE ${ofWorkspace} AND ${collection} > name)
      FROM names WHERE name IS NOT NULL
    )
    SELECT name,
      (SELECT ${max(updatedAt)} FROM ${stagedRecords} WHERE ${ofWorkspace} AND ${collection} = name) AS usedAt
    FROM names WHERE name IS NOT NULL ORDER BY usedAt DESC LIMIT ${MAX_RESULTS}`);
  return rows.map(({ name, usedAt }) => ({
    value: name,
    label: name,
    description: `last used ${shortRelativeDate(usedAt)}`,
  }));
}

function suggestRecentEmailRecipients(workspaceId: string): Suggestion[] {
  const picks = getDb()
    .select({ step: authoringStepStates.physicalStepSnapshotJson, at: authoringSessions.lastActivityAt })
    .from(authoringStepStates)
    .innerJoin(authoringSessions, eq(authoringSessions.id, authoringStepStates.authoringSessionId))
    .where(eq(authoringSessions.workspaceId, workspaceId))
    .orderBy(desc(authoringSessions.lastActivityAt))
    .limit(RECIPIENT_ROWS)
    .all()
    .flatMap(({ step, at }) => {
      // Snapshots of other action types give `false` here, and a `to` that is not a string becomes
      // empty, so both drop out at the address check.
      const to = step?.actionType === 'send' && step.staticInputs?.to;
      const value = typeof to === 'string' ? to.trim() : '';
      if (!isEmailAddress(value)) return [];
      return { value, label: value, description: `from prior draft · ${shortRelativeDate(at)}` };
    });
  return firstDistinct(picks, (value) => value.toLowerCase());
}

function suggestRecentFetchedUrls(workspaceId: string): Suggestion[] {
  const { url, title, fetchedAt } = runWorkbenchEvidence;
  const picks = getDb()
    .select({ url, title, fetchedAt })
    .from(runWorkbenchEvidence)
    .where(and(eq(runWorkbenchEvidence.workspaceId, workspaceId), sql`trim(${url}) <> ''`))
    .orderBy(desc(fetchedAt))
    .limit(URL_ROWS)
    .all()
    .flatMap((row) => {
      const value = row.url?.trim();
      if (!value) return [];
      const description = `fetched ${shortRelativeDate(row.fetchedAt)}`;
      return { value, label: row.title?.trim() || value, description };
    });
  return firstDistinct(picks, (value) => value);
}

/**
 * Groups keep the order in which their keys first appear, so the result stays newest first. The
 * key only decides what counts as equal; the value is offered as it was written.
 */
const firstDistinct = (picks: Suggestion[], keyOf: (value: string) => string): Suggestion[] =>
  [...Map.groupBy(picks, ({ value }) => keyOf(value)).values()]
    .flatMap(([first]) => first ?? [])
    .slice(0, MAX_RESULTS);

/**
 * Text that is not a date is returned unchanged. A time slightly in the future has a negative age
 * and reads as today.
 */
export function shortRelativeDate(time: string): string {
  const age = (Date.now() - Date.parse(time)) / DAY_MS;
  if (Number.isNaN(age)) return time;
  if (age < 1) return 'today';
  if (age < 2) return 'yesterday';
  // Rounding comes before the limit is tested, so 29.4 days reads "29 days ago" and 29.6 reads "1
  // mo ago".
  const days = Math.round(age);
  if (days < 30) return `${days} days ago`;
  const months = Math.round(days / 30);
  // Months are rounded too: 345 days is 11.5 months, which becomes 12 and reads "1 yr ago".
  return months < 12 ? `${months} mo ago` : `${Math.round(months / 12)} yr ago`;
}
