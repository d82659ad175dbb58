/*
 * Reads workflow runs for reports, either by when they started or by their ids, counts their
 * documents and finds the room each one worked for. Both ways of loading choose the same columns
 * and leave out rehearsals, so their results can go alike into resolveRunRooms. That function
 * first uses what the run itself holds, then asks for the request that started it, then for the
 * responsibility it names. Lookups by id go through inBatches to stay within the limit on bound
 * values.
 */
import { and, count, eq, gte, inArray, lt, sql } from 'drizzle-orm';
import { artifacts, getDb, workflowRuns } from '#main/db/index.ts';
import type { TimeSpan } from './armWindow.ts';
import { roomsOfRequestedRuns, roomsOfResponsibilities } from './rooms.ts';

/** SQLite takes only so many values in one statement. */
const BATCH = 400;

const columns = {
  id: workflowRuns.id,
  agentId: workflowRuns.agentId,
  agentName: workflowRuns.agentName,
  roomId: workflowRuns.roomId,
  inputs: workflowRuns.inputs,
  status: workflowRuns.status,
};

/**
 * IS NOT treats null as a plain value, so a run without a mode counts as real. With <> the
 * comparison would yield null and the run would drop out.
 */
const isReal = sql`${workflowRuns.mode} IS NOT 'rehearsal'`;

/**
 * The start belongs to the span and the end does not, so a run on the border of two adjoining
 * spans counts in one of them.
 */
const startedIn = (workspaceId: string, { start, end }: TimeSpan) =>
  and(
    eq(workflowRuns.workspaceId, workspaceId),
    gte(workflowRuns.startTime, start),
    lt(workflowRuns.startTime, end),
    isReal,
  );

/** The runs that started in a span of time, without rehearsals. */
export function loadRuns(workspaceId: string, span: TimeSpan) {
  return getDb().select(columns).from(workflowRuns).where(startedIn(workspaceId, span)).all();
}

export type ReportedRun = ReturnType<typeof loadRuns>[number];

/** Runs by their ids, whenever they started. */
export function loadRunsOf(workspaceId: string, runIds: readonly string[]): ReportedRun[] {
  return inBatches(runIds, (ids) =>
    getDb()
      .select(columns)
      .from(workflowRuns)
      .where(and(inArray(workflowRuns.id, ids), eq(workflowRuns.workspaceId, workspaceId), isReal))
      .all(),
  );
}

/** How many documents each run created that started in a span of time. */
export function countDocuments(workspaceId: string, span: TimeSpan): ReadonlyMap<string, number> {
  // The inner join leaves out runs without documents. Callers get undefined for those, not 0.
  const rows = getDb()
    .select({ runId: workflowRuns.id, documents: count() })
    .from(workflowRuns)
    .innerJoin(artifacts, eq(artifacts.createdByRunId, workflowRuns.id))
    .where(and(startedIn(workspaceId, span), sql`${artifacts.type} <> 'folder'`))
    .groupBy(workflowRuns.id)
    .all();
  return new Map(rows.map(({ runId, documents }) => [runId, documents]));
}

const textIn = (inputs: Record<string, unknown>, name: string): string | null => {
  const value = inputs[name];
  return typeof value === 'string' && value !== '' ? value : null;
};

/** The room that each run worked for, or null. */
export function resolveRunRooms(
  workspaceId: string,
  runs: readonly Pick<ReportedRun, 'id' | 'roomId' | 'inputs'>[],
): ReadonlyMap<string, string | null> {
  // Each run gets an entry here, with null or empty text while its room is unknown. The || lets an
  // empty roomId fall through to the inputs.
  const rooms = new Map(runs.map(({ id, roomId, inputs }) => [id, roomId || textIn(inputs, 'roomId')]));
  const open = runs.filter(({ id }) => !rooms.get(id));
  if (open.length === 0) return rooms;

  const requested = inBatches(
    open.map(({ id }) => id),
    (ids) => [...roomsOfRequestedRuns(workspaceId, ids)],
  );
  for (const [runId, roomId] of requested) rooms.set(runId, roomId);

  // Looks at rooms again, after the requests were filled in, so a request wins over a
  // responsibility.
  const responsibilities = new Map(
    open.flatMap(({ id, inputs }) => {
      const responsibility = rooms.get(id) ? null : textIn(inputs, 'roomResponsibilityId');
      return responsibility ? [[id, responsibility] as const] : [];
    }),
  );
  const responsible = new Map(
    inBatches([...new Set(responsibilities.values())], (ids) => [
      ...roomsOfResponsibilities(workspaceId, ids),
    ]),
  );
  // A responsibility that was not found leaves the run with null.
  for (const [runId, id] of responsibilities) rooms.set(runId, responsible.get(id) ?? null);
  return rooms;
}

/**
 * 900 ids are read as 400, 400 and 100. An empty list calls read not even once, so no query runs.
 */
function inBatches<Row>(ids: readonly string[], read: (ids: string[]) => Row[]): Row[] {
  const rows: Row[] = [];
  for (let from = 0; from < ids.length; from += BATCH) rows.push(...read(ids.slice(from, from + BATCH)));
  return rows;
}
