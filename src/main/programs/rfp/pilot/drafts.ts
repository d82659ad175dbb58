/** The proposal drafts of all of a pilot's people. Nothing here writes. */
import { and, desc, eq, gte, inArray, isNull, ne, sql, type SQL } from 'drizzle-orm';
import {
  getDb,
  rfpEmailConversations as conversations,
  rfpEmailOutbox as outbox,
  rfpEmailTasks as tasks,
  timestamp,
} from '#main/db/index.ts';
import { localTime, type Pilot, type ProposalTask } from './pilotRows.ts';

/** Longer than any local day. */
const TODAY_WITHIN_MS = 36 * 3_600_000;

const ofPilot = (pilotId: string, conditions: SQL[]) =>
  and(eq(conversations.pilotId, pilotId), ...conditions);

/** The oldest comes first, and none brings its text. */
export function listTasks(pilotId: string, ...conditions: SQL[]) {
  const {
    id,
    inputId,
    followers,
    opportunityRef: ref,
    revision,
    state,
    error,
    workflowRunId,
    createdAt,
  } = tasks;
  return getDb()
    .select({ id, inputId, followers, ref, revision, state, error, workflowRunId, createdAt })
    .from(tasks)
    .innerJoin(conversations, eq(conversations.id, tasks.conversationId))
    .where(ofPilot(pilotId, conditions))
    .orderBy(createdAt)
    .all();
}

/** The newest draft of an opportunity that exists or is under way, whoever asked for it. */
export function teamDraft(pilotId: string, opportunityId: string | null | undefined) {
  if (!opportunityId) return undefined;
  const isOpen = inArray(tasks.state, ['queued', 'preparing', 'awaiting_reply', 'ready']);
  return getDb()
    .select({ task: tasks, conversation: conversations })
    .from(tasks)
    .innerJoin(conversations, eq(conversations.id, tasks.conversationId))
    .where(ofPilot(pilotId, [eq(tasks.opportunityId, opportunityId), isOpen]))
    .orderBy(desc(tasks.createdAt), sql`${tasks}.rowid DESC`)
    .get();
}

/** `recipient` is a colleague's address, or null for the main recipient. */
export function draftsStartedToday(pilot: Pilot, recipient: string | null, now = new Date()): number {
  const dayOf = (at: Date) => localTime(pilot.config.timezone, at).day;
  return listTasks(
    pilot.id,
    recipient === null ? isNull(conversations.recipient) : eq(conversations.recipient, recipient),
    ne(tasks.state, 'failed'),
    gte(tasks.createdAt, timestamp(now.getTime() - TODAY_WITHIN_MS)),
  ).filter(({ createdAt }) => dayOf(new Date(createdAt)) === dayOf(now)).length;
}

export const draftsAhead = (pilotId: string): number =>
  listTasks(pilotId, inArray(tasks.state, ['queued', 'preparing'])).length;

/** Of its newest proposal mail, whether that left or not. */
export function draftAttachments(task: Pick<ProposalTask, 'id'>) {
  const newest = getDb()
    .select({ envelope: outbox.envelope })
    .from(outbox)
    .where(and(eq(outbox.taskId, task.id), eq(outbox.kind, 'proposal')))
    .orderBy(desc(outbox.createdAt), sql`rowid DESC`)
    .get();
  return newest?.envelope.attachments ?? [];
}
