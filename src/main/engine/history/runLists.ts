import { and, asc, count, desc, eq, gte, inArray, isNull, or, sql, type SQL } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import {
  agents,
  getDb,
  runCommands,
  runSteps,
  timestamp,
  todos,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { keptUntilWrite } from '#main/lib/index.ts';
import type { RunSummary } from '#shared/feed/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { WAITING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { hasUntakenAnswer } from '../answers/runCommands.ts';
import type { RunRow } from '../runs.ts';

// A run's snapshot and outputs may hold megabytes. What a list shows of them is cut out by the database.

const OUTPUT_SNIPPET_CAP = 280;
const HOUR_MS = 3_600_000;
const BRIEF_WINDOW_MS = 48 * HOUR_MS;
const WEEK_MS = 7 * 24 * HOUR_MS;

export const isNoRehearsal = (): SQL => sql`coalesce(${runs.mode}, 'normal') = 'normal'`;

/** It ended by the owner's own word, which is no news to them. Said of an earlier attempt, it no longer counts. */
export const isRejectedByOwner = (): SQL =>
  sql`EXISTS (SELECT 1 FROM ${runCommands} JOIN ${runSteps} ON ${runSteps.id} = ${runCommands.stepId}
    WHERE ${runCommands.runId} = ${runs.id} AND ${runCommands.type} = 'reject'
      AND coalesce(${runCommands.stepAttempt}, 0) = ${runSteps.retryCount})`;

const whenValid = <Value>(json: SQLiteColumn, value: SQL) =>
  sql<Value | null>`CASE WHEN json_valid(${json}) THEN ${value} END`;

/** The start of the first text among the outputs, which are a list or a record with the list in `items`. */
const extractOutputSnippet = (outputs: SQLiteColumn) =>
  whenValid<string>(
    outputs,
    sql`(SELECT substr(content, 1, ${OUTPUT_SNIPPET_CAP}) FROM (
      SELECT CASE type WHEN 'text' THEN value
        WHEN 'object' THEN iif(json_type(value, '$.content') = 'text', value ->> 'content', NULL) END AS content
      FROM json_each(${outputs}, iif(json_type(${outputs}) = 'array', '$', '$.items'))
    ) WHERE content <> '' LIMIT 1)`,
  );

/** The summary's teaser; the outputs are read only for a run without one. */
const pickSnippet = () => sql<string | null>`coalesce(
  ${whenValid(runs.runSummary, sql`nullif(trim(${runs.runSummary} ->> 'teaser'), '')`)},
  ${extractOutputSnippet(runs.outputs)}
)`;

/** What every list reads beside the run's own columns. */
const cutOuts = () => ({
  outputSnippet: pickSnippet(),
  finalDestination: whenValid<string>(
    runs.playbookSnapshot,
    sql`${runs.playbookSnapshot} ->> '$.finalOutput.destination'`,
  ),
});

/** All of it but the outputs stands in `idx_workflow_runs_workspace`, expression for expression: change both together. */
const buildRunListProjection = () => ({
  id: runs.id,
  workspaceId: runs.workspaceId,
  playbookId: runs.playbookId,
  playbookName: runs.playbookName,
  agentId: runs.agentId,
  agentName: runs.agentName,
  status: runs.status,
  mode: runs.mode,
  triggerKind: runs.triggerKind,
  triggeredBy: runs.triggeredBy,
  inputs: runs.inputs,
  cost: runs.cost,
  error: runs.error,
  startTime: runs.startTime,
  endTime: runs.endTime,
  runSummary: runs.runSummary,
  roomId: runs.roomId,
  taskId: runs.taskId,
  taskTitle: runs.taskTitle,
  notifiedAt: runs.notifiedAt,
  dismissedAt: runs.dismissedAt,
  ...cutOuts(),
  declaredSteps: whenValid<number>(
    runs.playbookSnapshot,
    sql`json_array_length(${runs.playbookSnapshot} -> '$.steps')`,
  ),
});

export interface RunFilter {
  workspaceId: string;
  status?: RunStatus | undefined;
  playbookId?: string | undefined;
  agentId?: string | undefined;
  /** A part of the playbook's or the agent's name. */
  search?: string | undefined;
  includeRehearsals?: boolean | undefined;
  limit: number;
}

const lists = keptUntilWrite<ReturnType<typeof readRuns>>();

/**
 * Newest first, without hidden runs and without those that another run has started. Several parts of the window ask
 * every few seconds.
 */
export const listRuns = (filter: RunFilter) => lists([filter], () => readRuns(filter));

function readRuns(filter: RunFilter) {
  const { workspaceId, status, playbookId, agentId, search, includeRehearsals, limit } = filter;
  const holdsSearch = (name: SQLiteColumn) =>
    sql`${name} LIKE ${`%${search?.replaceAll(/[\\%_]/g, '\\$&')}%`} ESCAPE '\\'`;
  const rows = getDb()
    .select(buildRunListProjection())
    .from(runs)
    .where(
      and(
        eq(runs.workspaceId, workspaceId),
        // The plus keeps SQLite on an index in the order of the start, so that it stops when the page is full.
        status && sql`+${runs.status} = ${status}`,
        playbookId ? eq(runs.playbookId, playbookId) : undefined,
        agentId ? eq(runs.agentId, agentId) : undefined,
        search ? or(holdsSearch(runs.playbookName), holdsSearch(runs.agentName)) : undefined,
        includeRehearsals ? undefined : isNoRehearsal(),
        sql`+${runs.parentRunId} IS NULL`,
        isNull(runs.dismissedAt),
      ),
    )
    .orderBy(desc(runs.startTime))
    .limit(limit)
    .all();
  const steps = countSteps(rows.map(({ id }) => id));
  const rejected = rejectedAmong(rows.flatMap((row) => (row.status === 'failed' ? row.id : [])));
  return withNames(rows).map(({ declaredSteps, ...row }) => ({
    ...row,
    rejectedByOwner: rejected.has(row.id),
    ...stepsOf(row.status, declaredSteps, steps.get(row.id)),
  }));
}

/** An agent that carries a whole plan has one step on record: only a completed run tells how far it came. */
function stepsOf(
  status: RunStatus,
  declared: number | null,
  { total, completed }: { total: number; completed: number } = { total: 0, completed: 0 },
): { stepsCompleted: number; stepsTotal: number } {
  if (!declared || declared === total || total !== 1) {
    return { stepsCompleted: completed, stepsTotal: declared || total };
  }
  const done = status === 'completed' ? declared : 0;
  return { stepsCompleted: done, stepsTotal: done };
}

export const rejectedAmong = (runIds: string[]): Set<string> =>
  new Set(
    getDb()
      .select({ id: runs.id })
      .from(runs)
      .where(and(inArray(runs.id, runIds), isRejectedByOwner()))
      .all()
      .map(({ id }) => id),
  );

function countSteps(runIds: string[]) {
  const counts = getDb()
    .select({
      runId: runSteps.runId,
      total: count(),
      completed: sql<number>`sum(${runSteps.status} IN ('completed', 'repaired'))`,
    })
    .from(runSteps)
    .where(inArray(runSteps.runId, runIds))
    .groupBy(runSteps.runId)
    .all();
  return new Map(counts.map((ofRun) => [ofRun.runId, ofRun]));
}

type Named = Pick<RunRow, 'taskId' | 'taskTitle' | 'agentId' | 'runSummary'>;

function withNames<Row extends Named>(rows: Row[]) {
  const titles = lookUp(
    todos.id,
    todos.title,
    rows.flatMap(({ taskId }) => taskId ?? []),
  );
  const avatars = lookUp(
    agents.id,
    agents.avatar,
    rows.map(({ agentId }) => agentId),
  );
  return rows.map(({ runSummary, ...row }) => ({
    ...row,
    taskTitle: row.taskTitle ?? titles.get(row.taskId ?? '') ?? null,
    runSummary: runSummary as Partial<RunSummary> | null,
    agentAvatar: avatars.get(row.agentId) ?? '',
  }));
}

const lookUp = (id: SQLiteColumn, text: SQLiteColumn, ids: string[]) =>
  new Map(
    getDb().values<[string, string]>(
      sql`SELECT ${id}, ${text} FROM ${id.table} WHERE ${inArray(id, [...new Set(ids)])}`,
    ),
  );

/** The runs that wait for the owner, also hidden ones and those that another run has started. */
export function listPendingRuns(workspaceId: string) {
  const rows = getDb()
    .select({ run: runs, ...cutOuts() })
    .from(runs)
    .where(
      and(
        // The plus keeps SQLite from taking the workspace's index, which would read every run.
        eq(sql`+${runs.workspaceId}`, workspaceId),
        inArray(runs.status, [...WAITING_RUN_STATUSES]),
        isNoRehearsal(),
      ),
    )
    .all()
    .map(({ run, ...cut }) => ({ ...run, ...cut }))
    .toSorted((a, b) => b.startTime.localeCompare(a.startTime));
  return withNames(rows).map((run) => {
    const steps = run.status === 'awaiting_approval' ? listRunSteps(run.id) : [];
    return {
      ...run,
      awaitingStep: steps.find(({ status }) => status === 'awaiting_approval') ?? null,
      isAnswered: hasUntakenAnswer(run, steps),
    };
  });
}

export const listRunSteps = (runId: string) =>
  getDb()
    .select()
    .from(runSteps)
    .where(eq(runSteps.runId, runId))
    .orderBy(asc(sql`rowid`))
    .all();

/** Results that the owner wanted in the next brief and has not been told of. */
export function listBriefNotifications(workspaceId: string) {
  const since = timestamp(Date.now() - BRIEF_WINDOW_MS);
  const { id, runSummary, taskTitle, playbookName } = runs;
  // One read for each range of the index: with an OR between them SQLite would look at every completed run.
  const read = (inWindow: SQL | undefined) =>
    getDb()
      .select({ id, runSummary, taskTitle, playbookName, teaser: pickSnippet() })
      .from(runs)
      .where(
        and(
          eq(runs.workspaceId, workspaceId),
          eq(runs.status, 'completed'),
          inWindow,
          sql`${whenValid(runs.inputs, sql`${runs.inputs} ->> 'notifyOnBrief'`)} = 1`,
          isNull(runs.notifiedAt),
        ),
      )
      .orderBy(desc(runs.endTime))
      .all();
  return [...read(gte(runs.endTime, since)), ...read(and(isNull(runs.endTime), gte(runs.startTime, since)))]
    .filter((run) => run.runSummary && run.runSummary.silent !== true)
    .map((run) => ({
      id: run.id,
      headline:
        textOf(run.runSummary?.headline)?.trim() ||
        run.taskTitle?.trim() ||
        run.playbookName.trim() ||
        'Task complete',
      teaser: run.teaser,
    }));
}

export function markBriefNotified(runIds: string[]): void {
  getDb()
    .update(runs)
    .set({ notifiedAt: timestamp() })
    .where(and(inArray(runs.id, runIds), isNull(runs.notifiedAt)))
    .run();
}

export const countRunsByStatus = (workspaceId: string, among?: SQL) =>
  getDb()
    .select({ status: runs.status, count: count() })
    .from(runs)
    .where(and(eq(runs.workspaceId, workspaceId), among))
    .groupBy(runs.status)
    .all();

/** Of the last seven days. A run that the owner has cancelled is neither a success nor a failure. */
export function countCompletedRuns(workspaceId: string): { completed: number; successRate?: number } {
  const counts = countRunsByStatus(
    workspaceId,
    and(
      inArray(runs.status, ['completed', 'completed_with_errors', 'failed']),
      gte(runs.endTime, timestamp(Date.now() - WEEK_MS)),
      isNoRehearsal(),
    ),
  );
  const ended = counts.reduce((sum, each) => sum + each.count, 0);
  const completed = counts.find(({ status }) => status === 'completed')?.count ?? 0;
  return { completed, ...(ended > 0 && { successRate: Math.round((100 * completed) / ended) }) };
}
