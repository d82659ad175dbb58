import { and, desc, eq, isNull, ne, sql, type SQL } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  DEFAULT_WORK_UNIT,
  programWorkSessionSchema,
  programWorkSummary,
  type ProgramWorkSession,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';

/**
 * Reviews as rows of the feed. Reading them here writes nothing, and what is read is shared: never change it.
 * A row's `expiresAt` says that it has lost its place on Home, to a later review or by being quiet.
 */

export const PROGRAM_WORK_SESSION = 'program_work_session';
const RECENT_SESSIONS = 30;
const KEPT_PARSED = 4 * RECENT_SESSIONS;
const IMPORTANCE = { waiting: 82, settled: 45 };

// Spelled like their index, which saves opening payloads of megabytes.
export const isSessionRow = sql`record_type = 'program_work_session'`;
const ofProgram = (workspaceId: string, programId: string) =>
  and(
    isSessionRow,
    eq(feedItems.workspaceId, workspaceId),
    sql`CASE WHEN json_valid(payload) THEN payload ->> '$.programId' END = ${programId}`,
  );
const withId = (workspaceId: string, id: string) =>
  and(eq(feedItems.id, id), isSessionRow, eq(feedItems.workspaceId, workspaceId));

/** Tells one write of a row from the next. */
const stamp = sql<string>`coalesce(ranked_at, '') || '/' || coalesce(octet_length(payload), 0)`;

type Parsed = Map<string, { stamp: string; session: ProgramWorkSession | undefined }>;
const parsedByDatabase = new WeakMap<object, Parsed>();

function parsedRows(): Parsed {
  const rows: Parsed = parsedByDatabase.get(getDb()) ?? new Map();
  parsedByDatabase.set(getDb(), rows);
  return rows;
}

function remember(row: { id: string; stamp: string }, session: ProgramWorkSession | undefined): void {
  const rows = parsedRows();
  rows.delete(row.id);
  rows.set(row.id, { stamp: row.stamp, session });
  for (const id of rows
    .keys()
    .take(Math.max(rows.size - KEPT_PARSED, 0))
    .toArray())
    rows.delete(id);
}

function parse(id: string): ProgramWorkSession | undefined {
  const row = getDb()
    .select({ payload: feedItems.payload })
    .from(feedItems)
    .where(eq(feedItems.id, id))
    .get();
  return programWorkSessionSchema.safeParse(row?.payload).data;
}

const stampsWhere = (condition: SQL | undefined, limit: number) =>
  getDb()
    .select({ id: feedItems.id, stamp })
    .from(feedItems)
    .where(condition)
    .orderBy(desc(feedItems.createdAt), sql`rowid desc`)
    .limit(limit)
    .all();

/** Newest first, without the rows that hold no valid review. A row is parsed only when it is reached. */
function* sessionsWhere(condition: SQL | undefined, limit = RECENT_SESSIONS): Generator<StoredWorkSession> {
  for (const row of stampsWhere(condition, limit)) {
    const known = parsedRows().get(row.id);
    const session = known?.stamp === row.stamp ? known.session : parse(row.id);
    remember(row, session);
    if (session) yield { id: row.id, session };
  }
}

export const recentSessions = (workspaceId: string, programId: string, limit?: number) =>
  sessionsWhere(ofProgram(workspaceId, programId), limit);

const REVIEWED_SESSIONS = 100;

type IdsOfSessions = Map<string, { stamp: string; ids: Set<string> }>;
/** By database, then by room. */
const knownIds = new WeakMap<object, Map<string, IdsOfSessions>>();

function idsSeenBy(sessionId: string): string[] {
  const idsIn = (list: string, field: string) =>
    sql.raw(
      `SELECT jsonb_extract(value, '$.${field}') AS id FROM jsonb_each(review, '$.${list}') WHERE type = 'object'`,
    );
  const row = getDb().get<{ ids: string } | undefined>(sql`
    WITH stored AS MATERIALIZED (SELECT jsonb(payload) AS review FROM ${feedItems} WHERE id = ${sessionId})
    SELECT (SELECT json_group_array(id) FROM (
      ${idsIn('classifications', 'sourceItemId')}
      UNION ${idsIn('classifications', 'sourceMessageId')}
      UNION ${idsIn('sourceScan.unreadable', 'sourceItemId')}
    ) WHERE typeof(id) = 'text') AS ids FROM stored`);
  return JSON.parse(row?.ids ?? '[]') as string[];
}

/** What the newest reviews have classified, or recorded as unreadable. A review is opened again only when it has changed. */
export function reviewedIds(workspaceId: string, programId: string): Pick<Set<string>, 'has'> {
  const byRoom = knownIds.get(getDb()) ?? new Map<string, IdsOfSessions>();
  const room = `${workspaceId}/${programId}`;
  const before = byRoom.get(room);
  const sessions: IdsOfSessions = new Map();
  for (const row of stampsWhere(ofProgram(workspaceId, programId), REVIEWED_SESSIONS)) {
    const known = before?.get(row.id);
    const ids = known?.stamp === row.stamp ? known.ids : new Set(idsSeenBy(row.id));
    sessions.set(row.id, { stamp: row.stamp, ids });
  }
  knownIds.set(getDb(), byRoom.set(room, sessions));
  return { has: (id) => sessions.values().some(({ ids }) => ids.has(id)) };
}

/** The visible reviews that no later one has replaced. */
export const sessionsOnHome = (workspaceId: string, programId: string) =>
  sessionsWhere(and(ofProgram(workspaceId, programId), isNull(feedItems.expiresAt)));

export const sessionsOfRun = (workspaceId: string, runId: string) =>
  // The plus keeps SQLite on the index of runs.
  sessionsWhere(and(eq(feedItems.runId, runId), isSessionRow, sql`+workspace_id = ${workspaceId}`));

export const processingSessionsOfRun = (workspaceId: string, runId: string): StoredWorkSession[] =>
  sessionsOfRun(workspaceId, runId)
    .filter(({ session }) => session.status === 'processing' && session.runId === runId)
    .toArray();

export const findProgramWorkSession = (workspaceId: string, id: string): ProgramWorkSession | undefined =>
  [...sessionsWhere(withId(workspaceId, id))][0]?.session;

const sessionNotFound = () => new ServiceError('NOT_FOUND', 'Program work session not found');

export function getProgramWorkSession(workspaceId: string, id: string): ProgramWorkSession {
  const session = findProgramWorkSession(workspaceId, id);
  if (!session) throw sessionNotFound();
  return session;
}

function hasNothingToShow({
  status,
  unattended,
  deliverables,
  deliverableCoverage,
}: ProgramWorkSession): boolean {
  if (deliverables.length > 0 && deliverableCoverage.remaining === 0) return true;
  return status === 'processing' && (unattended || deliverables.length === 0);
}

/** Writes the review and what Home shows of it. Only `takesHome` gives a replaced review its place back. */
export function writeSession(
  workspaceId: string,
  id: string,
  next: ProgramWorkSession,
  { takesHome = false } = {},
): ProgramWorkSession {
  const row = getDb()
    .select({ rankedAt: feedItems.rankedAt, expiresAt: feedItems.expiresAt })
    .from(feedItems)
    .where(withId(workspaceId, id))
    .get();
  if (!row) throw sessionNotFound();
  const unit = localProgramDefinition(workspaceId, next.programId)?.workContract?.unit ?? DEFAULT_WORK_UNIT;
  const session = programWorkSessionSchema.parse({ ...next, summary: programWorkSummary(next, unit) });
  const { title, summary, coverage, runId } = session;
  const expiresAt = takesHome
    ? null
    : (row.expiresAt ?? (session.homeVisibility === 'quiet' ? timestamp() : null));
  const importance = coverage.remaining > 0 ? IMPORTANCE.waiting : IMPORTANCE.settled;

  const written = getDb()
    .update(feedItems)
    .set({
      payload: { ...session, needsUser: coverage.needsUser },
      runId,
      headline: title,
      teaser: summary,
      lede: summary,
      importance,
      rankScore: importance,
      // Never the same twice, since the stamp goes by it.
      rankedAt: new Date(Math.max(Date.now(), (Date.parse(row.rankedAt ?? '') || 0) + 1)).toISOString(),
      expiresAt,
      state: expiresAt || hasNothingToShow(session) ? 'archived' : 'active',
    })
    .where(withId(workspaceId, id))
    .returning({ id: feedItems.id, stamp })
    .all();
  for (const stamped of written) remember(stamped, session);
  return session;
}

/** Home shows one review of a room. */
export function archiveOlderHomeSessions(workspaceId: string, programId: string, keepId: string): void {
  getDb()
    .update(feedItems)
    .set({ state: 'archived', expiresAt: timestamp() })
    .where(and(ofProgram(workspaceId, programId), isNull(feedItems.expiresAt), ne(feedItems.id, keepId)))
    .run();
}
