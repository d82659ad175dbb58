/*
 * Reads, lists and updates the rows of authoring sessions. Every session handed out has passed
 * through `rowToSession`, which brings a raw row into shape with `fieldsOfRow` and validates it,
 * so a caller gets a valid session or an exception. A missing row ends in the same NOT_FOUND
 * error, whether a read finds nothing or an update changes nothing. Updates also move the activity
 * time by which the list is sorted.
 */
import { and, desc, eq, getTableColumns, inArray } from 'drizzle-orm';
import { authoringSessions, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  AuthoringSessionSchema,
  type AuthoringSession,
  type ListedAuthoringSession,
} from '#shared/schemas/authoringSession.ts';
import type { AuthoringState } from '#shared/schemas/authoringState.ts';
import type { Tx } from '../events/eventLog.ts';
import { fieldsOfRow } from '../steps/stepRows.ts';

const log = createLogger('authoring-sessions');

const DEFAULT_LIST_LIMIT = 50;

/** The fields that a damaged session can do without, each with its warning. */
const DISPENSABLE = {
  compileDiagnostics: 'dropping malformed compileDiagnostics on session load',
  physicalPlanSnapshot: 'dropping invalid physicalPlanSnapshot on session load',
  playbookDraft: 'dropping invalid playbookDraft on session load',
  pendingStageGate: 'dropping unknown pendingStageGate on session load',
};

type SessionRow = typeof authoringSessions.$inferSelect;

export const sessionNotFound = (id: string) =>
  new ServiceError('NOT_FOUND', `authoring session ${id} not found`);

/**
 * Validates up to twice. The issues of the first attempt tell which dispensable fields to clear,
 * then the whole is parsed again. A broken `playbookDraft` alone thus costs the draft, while one
 * beside a broken field outside `DISPENSABLE` still throws.
 */
function rowToSession(row: Partial<SessionRow>): AuthoringSession {
  const fields = fieldsOfRow(row);
  const first = AuthoringSessionSchema.safeParse(fields);
  if (first.success) return first.data;
  for (const [field, warning] of Object.entries(DISPENSABLE)) {
    // The first element of an issue's path is the session's own field, so a fault deep inside the
    // draft clears the whole draft.
    if (!first.error.issues.some(({ path }) => path[0] === field)) continue;
    fields[field] = undefined;
    log.warn({ sessionId: row.id }, warning);
  }
  const second = AuthoringSessionSchema.safeParse(fields);
  // The first error also lists the issues of the fields cleared since, which the second no longer
  // has.
  if (!second.success) throw first.error;
  return second.data;
}

export function getById(id: string): AuthoringSession {
  const row = getDb().select().from(authoringSessions).where(eq(authoringSessions.id, id)).get();
  if (!row) throw sessionNotFound(id);
  return rowToSession(row);
}

/** A session of another workspace is not found, rather than forbidden. */
export function assertInWorkspace(id: string, workspaceId: string): void {
  const { workspaceId: owner } = authoringSessions;
  const row = getDb().select({ owner }).from(authoringSessions).where(eq(authoringSessions.id, id)).get();
  if (!row) throw sessionNotFound(id);
  if (row.owner !== workspaceId)
    throw new ServiceError('NOT_FOUND', 'authoring session not found in workspace');
}

/** The most recently used first. One damaged session does not hide the others. */
export function list(filter: {
  workspaceId: string;
  states?: readonly AuthoringState[] | undefined;
  state?: AuthoringState | undefined;
  limit?: number | undefined;
}): ListedAuthoringSession[] {
  // A filled `states` wins over `state`, and an empty one counts as not given. With neither, the
  // value is undefined and `and` leaves the condition out.
  const states = filter.states?.length ? filter.states : filter.state && [filter.state];
  const {
    logicalPlanJson: _logical,
    physicalPlanSnapshotJson: _physical,
    semanticPlanJson: _semantic,
    semanticCompileResultJson: _result,
    compileDiagnosticsJson: _diagnostics,
    ...listed
  } = getTableColumns(authoringSessions);
  return getDb()
    .select(listed)
    .from(authoringSessions)
    .where(and(eq(listed.workspaceId, filter.workspaceId), states && inArray(listed.state, [...states])))
    .orderBy(desc(listed.lastActivityAt))
    .limit(filter.limit ?? DEFAULT_LIST_LIMIT)
    .all()
    .flatMap((row) => {
      // The limit was applied by the query, so a skipped row makes the list shorter and is not
      // replaced by the next one.
      try {
        return rowToSession(row);
      } catch (err) {
        log.warn({ err, sessionId: row.id }, 'skipping a damaged authoring session');
        return [];
      }
    });
}

/** Counts as activity. */
export function updateSessionRow(tx: Tx, id: string, change: Partial<SessionRow>): void {
  // `change` is spread last, so a caller that sets `lastActivityAt` itself overrides the current
  // time.
  const { changes } = tx
    .update(authoringSessions)
    .set({ lastActivityAt: timestamp(), ...change })
    .where(eq(authoringSessions.id, id))
    .run();
  // An update that matches no row still succeeds, so the count is the sign that the session is
  // gone.
  if (changes === 0) throw sessionNotFound(id);
}
