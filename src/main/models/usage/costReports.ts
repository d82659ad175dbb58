import { and, count, desc, eq, gte, inArray, max, sql, sum } from 'drizzle-orm';
import { chatSessions, getDb, getSqlite, llmUsage, timestamp, workflowRuns } from '#main/db/index.ts';
import { localDate } from '#shared/localDate.ts';
import { localMidnight, monthlySpend, spendBetween } from './spend.ts';

const DAY_MS = 24 * 60 * 60_000;

const sums = {
  totalCost: sum(llmUsage.cost).mapWith(Number),
  inputTokens: sum(llmUsage.inputTokens).mapWith(Number),
  outputTokens: sum(llmUsage.outputTokens).mapWith(Number),
};

/** What a workspace spent today, in the last seven days, in this calendar month and ever, in US dollars. */
export function spendSummary(workspaceId: string, now = new Date()) {
  return {
    today: spendBetween(workspaceId, localMidnight(now)),
    week: spendBetween(workspaceId, localMidnight(now, -6)),
    month: monthlySpend(workspaceId, now),
    all: spendBetween(workspaceId),
  };
}

/** The days with spend among the last `days`, today included, in the owner's time zone. */
export function spendByDay(workspaceId: string, days: number, now = new Date()) {
  return Array.from({ length: days }, (_, index) => {
    const start = localMidnight(now, index - days + 1);
    return { date: localDate(start), total: spendBetween(workspaceId, start, localMidnight(start, 1)) };
  }).filter(({ total }) => total > 0);
}

/** The runs with the newest model calls. */
export function costByRun(workspaceId: string, limit: number) {
  const runIds = newestGroups('run_id', 'run_id IS NOT NULL', workspaceId, limit);
  const totals = getDb()
    .select({ runId: llmUsage.runId, ...sums, latestAt: max(llmUsage.createdAt) })
    .from(llmUsage)
    .where(and(inArray(llmUsage.runId, runIds), isIn(workspaceId)))
    .groupBy(llmUsage.runId)
    .all();
  const runs = getDb()
    .select({
      id: workflowRuns.id,
      name: sql<
        string | null
      >`coalesce(nullif(trim(${workflowRuns.playbookName}), ''), ${workflowRuns.taskTitle})`,
      startTime: workflowRuns.startTime,
    })
    .from(workflowRuns)
    .where(inArray(workflowRuns.id, runIds))
    .all();
  return runIds.flatMap((runId) => {
    const total = totals.find((row) => row.runId === runId);
    if (!total) return [];
    const run = runs.find(({ id }) => id === runId);
    return {
      runId,
      playbookName: run?.name ?? '(unknown)',
      totalCost: total.totalCost,
      inputTokens: total.inputTokens,
      outputTokens: total.outputTokens,
      startTime: run?.startTime ?? total.latestAt,
    };
  });
}

/** The chats with the newest model calls. What runs cost that a chat started is counted with the runs. */
export function costBySession(workspaceId: string, limit: number) {
  const sessionIds = newestGroups(
    'session_id',
    'session_id IS NOT NULL AND run_id IS NULL',
    workspaceId,
    limit,
  );
  const totals = getDb()
    .select({ sessionId: llmUsage.sessionId, ...sums, callCount: count(), latestAt: max(llmUsage.createdAt) })
    .from(llmUsage)
    .where(and(inArray(llmUsage.sessionId, sessionIds), sql`+${llmUsage.runId} IS NULL`, isIn(workspaceId)))
    .groupBy(llmUsage.sessionId)
    .all();
  const sessions = getDb()
    .select({ id: chatSessions.id, title: chatSessions.title })
    .from(chatSessions)
    .where(inArray(chatSessions.id, sessionIds))
    .all();
  return sessionIds.flatMap((sessionId) => {
    const total = totals.find((row) => row.sessionId === sessionId);
    const title = sessions.find(({ id }) => id === sessionId)?.title ?? '(deleted chat)';
    return total ? Object.assign(total, { sessionId, title }) : [];
  });
}

/** The plus keeps the index of the workspace out of it: the one of the ids asked for finds far fewer rows. */
const isIn = (workspaceId: string) => sql`+${llmUsage.workspaceId} = ${workspaceId}`;

/**
 * The ids whose newest row is newest, read from the newest row backwards: grouping all rows first
 * would take seconds in a workspace of some years. `condition` is that of an index.
 */
function newestGroups(
  column: 'run_id' | 'session_id',
  condition: string,
  workspaceId: string,
  limit: number,
): string[] {
  const ids = new Set<string>();
  const newestFirst = getSqlite()
    .prepare<[string], string>(
      `SELECT ${column} FROM llm_usage WHERE workspace_id = ? AND ${condition} ORDER BY created_at DESC`,
    )
    .pluck();
  for (const id of newestFirst.iterate(workspaceId)) {
    ids.add(id);
    if (ids.size === limit) break;
  }
  return [...ids];
}

/** What the calls of the last `days` were for, the dearest first. */
export function costByTaskKind(workspaceId: string, days: number, now = Date.now()) {
  return getDb()
    .select({
      taskKind: sql<string>`coalesce(${llmUsage.usageType}, 'unclassified')`,
      ...sums,
      callCount: count(),
    })
    .from(llmUsage)
    .where(
      and(eq(llmUsage.workspaceId, workspaceId), gte(llmUsage.createdAt, timestamp(now - days * DAY_MS))),
    )
    .groupBy(llmUsage.usageType)
    .orderBy(desc(sum(llmUsage.cost)))
    .all();
}
