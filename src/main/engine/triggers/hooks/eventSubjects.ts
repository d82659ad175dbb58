import { eq } from 'drizzle-orm';
import { artifacts, chatSessions, getDb, knowledgeDocs, todos, workflowRuns } from '#main/db/index.ts';
import type { DomainEvent } from '#main/lib/index.ts';

/** The members by which events name what they are about, and where that is kept. */
const SUBJECTS = {
  todoId: todos,
  runId: workflowRuns,
  artifactId: artifacts,
  contextFileId: knowledgeDocs,
  sessionId: chatSessions,
};

function subjectOf(event: DomainEvent) {
  const [found] = Object.entries(SUBJECTS).flatMap(([member, table]) => {
    const id: unknown = Reflect.get(event, member);
    return typeof id === 'string' ? { id, table } : [];
  });
  return found;
}

/**
 * Two events of one type about the same thing ask for the same work. What has changed in a room counts as one: its jobs
 * look at the room as a whole.
 */
export const subjectIdOf = (event: DomainEvent): string =>
  event.type === 'connection.connected' ? event.connectionId : (subjectOf(event)?.id ?? '');

/** Whether the event is about a run of the hook, or about what one has made. */
export function isEffectOfHook(event: DomainEvent, hookId: string): boolean {
  const subject = subjectOf(event);
  if (!subject) return false;
  const { id, table } = subject;
  const runId =
    table === workflowRuns || !('createdByRunId' in table)
      ? id
      : getDb().select({ runId: table.createdByRunId }).from(table).where(eq(table.id, id)).get()?.runId;
  const { triggeredBy } = workflowRuns;
  const run = getDb()
    .select({ triggeredBy })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId ?? ''))
    .get();
  return run?.triggeredBy === hookId;
}

/** Whether the event happened in the workspace. Services are connected for all of them. */
export function isOfWorkspace(event: DomainEvent, workspaceId: string): boolean {
  if ('workspaceId' in event) return event.workspaceId === workspaceId;
  const subject = subjectOf(event);
  if (!subject) return true;
  const { id, table } = subject;
  const row = getDb().select({ workspaceId: table.workspaceId }).from(table).where(eq(table.id, id)).get();
  return row?.workspaceId === workspaceId;
}
