/*
 * Creates, lists, changes and deletes the rows of chats, while their messages are mostly read and
 * written elsewhere. Agent ids pass through one check on their way into a row, so a chat names
 * either an agent of its own workspace or none. Titles carry meaning: their prefixes tell
 * planning, agent builder, room and direct chats from the owner's ordinary ones, and the list is
 * filtered by them. Deletion follows a strict order: refuse rooms, stop the turn, announce it,
 * change the database in one transaction, and clear the incognito store last.
 */
import { and, count, desc, eq, max, not, or, sql, type SQL } from 'drizzle-orm';
import {
  agents,
  auditTrail,
  authoringSessions,
  chatMessages,
  chatSessions,
  getDb,
  playbooks,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import {
  eventBus,
  getProgramFlag,
  hasWorkReadOutside,
  keepDocumentsClosed,
  markWork,
  refusal,
} from '#main/lib/index.ts';
import { roomChats } from '#main/rooms/directory/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { generateId } from '#shared/ids.ts';
import {
  AGENT_BUILDER_SESSION_TITLE_PREFIX,
  DIRECT_SESSION_TITLE_PREFIX,
  PLANNING_SESSION_TITLE_PREFIX,
  ROOM_SESSION_TITLE_PREFIX,
} from '#shared/schemas/chatSessionTitles.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import { agentRuntime } from '../theRuntime.ts';
import { incognitoChatStore } from './IncognitoChatStore.ts';

export type ChatSession = typeof chatSessions.$inferSelect;

export interface ListedChatSession extends ChatSession {
  /** The playbook session whose planner answers in this chat. */
  authoringSessionId: string | null;
}

/**
 * Compares the beginning literally. With LIKE, a `%` or `_` in a prefix would match other
 * characters, and case would be ignored.
 */
const titleBegins = (prefix: string): SQL =>
  sql`substr(${chatSessions.title}, 1, ${prefix.length}) = ${prefix}`;

/** The owner's own chats, the last one used first. */
export function listChatSessions(workspaceId: string): ListedChatSession[] {
  // With this flag on, direct chats belong in the list; otherwise their prefix joins those that
  // are left out.
  const oneTeammate = getProgramFlag(workspaceId, 'programs.oneTeammate');
  const elsewhere = [
    PLANNING_SESSION_TITLE_PREFIX,
    AGENT_BUILDER_SESSION_TITLE_PREFIX,
    ROOM_SESSION_TITLE_PREFIX,
    ...(oneTeammate ? [] : [DIRECT_SESSION_TITLE_PREFIX]),
  ].map(titleBegins);
  // The id is that of the row with the highest time: SQLite takes the other columns from there.
  const attached = getDb()
    .select({
      chatSessionId: authoringSessions.chatSessionId,
      id: sql<string>`${authoringSessions.id}`.as('authoring_id'),
      newest: max(authoringSessions.createdAt).as('newest'),
    })
    .from(authoringSessions)
    .groupBy(authoringSessions.chatSessionId)
    .as('attached');
  // The left join keeps chats without a playbook session, whose `authoringSessionId` is then null.
  // Chats with the same time are ordered by id, so that their order stays the same between calls.
  const rows = getDb()
    .select({ session: chatSessions, authoringSessionId: attached.id })
    .from(chatSessions)
    .leftJoin(attached, eq(attached.chatSessionId, chatSessions.id))
    .where(and(eq(chatSessions.workspaceId, workspaceId), not(or(...elsewhere) ?? sql`0`)))
    .orderBy(desc(chatSessions.updatedAt), desc(chatSessions.id))
    .all();

  // Rooms are left out by id as well as by title, because a title can be changed and then no
  // longer begins with the prefix.
  const inRooms = roomChats.roomSessionIds(workspaceId);
  const isDirect = ({ title }: ChatSession) => title.startsWith(DIRECT_SESSION_TITLE_PREFIX);
  const listed = rows
    .map(({ session, authoringSessionId }) => ({ ...session, authoringSessionId }))
    .filter(({ id }) => !inRooms.has(id));
  if (!listed.some(isDirect)) return listed;
  const homeTitle = roomChats.directSessionHomeTitles(workspaceId);
  // The other title exists only in the list. The row keeps its prefix, by which a direct chat is
  // recognized.
  return listed.map((session) => (isDirect(session) ? { ...session, title: homeTitle(session) } : session));
}

/** The built-in assistant has no row: a chat with it names no agent. */
function storedAgentId(workspaceId: string, agentId: string | null | undefined): string | null {
  if (!agentId || agentId === DEFAULT_ASSISTANT_AGENT_ID) return null;
  // The workspace has to match too: an id from another workspace is refused like one that does not
  // exist.
  const agent = getDb()
    .select({ id: agents.id })
    .from(agents)
    .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId)))
    .get();
  if (!agent) throw refusal('This agent no longer exists. Choose another one.');
  return agentId;
}

export function createChatSession({
  workspaceId,
  agentId,
  incognito = false,
}: {
  workspaceId: string;
  agentId?: string | null | undefined;
  incognito?: boolean | undefined;
}): ChatSession {
  // One time for both columns, so a new chat begins with `updatedAt` equal to `createdAt`. An
  // unknown agent throws before anything is inserted.
  const now = timestamp();
  return getDb()
    .insert(chatSessions)
    .values({
      id: generateId(),
      workspaceId,
      agentId: storedAgentId(workspaceId, agentId),
      incognito,
      createdAt: now,
      updatedAt: now,
    })
    .returning()
    .get();
}

/** A chat about a run. It opens with the run's answer, which its agent would otherwise know nothing of. */
export function createChatFromRun(chat: {
  workspaceId: string;
  agentId: string;
  title: string;
  sourceRunId: string;
}): { id: string } {
  const { workspaceId, title, sourceRunId } = chat;
  const db = getDb();
  // The left join still finds a run whose playbook is gone; `job` is then null and the question
  // speaks of "this run".
  const run = db
    .select({ outputs: workflowRuns.outputs, job: playbooks.name })
    .from(workflowRuns)
    .leftJoin(playbooks, eq(playbooks.id, workflowRuns.playbookId))
    .where(and(eq(workflowRuns.id, sourceRunId), eq(workflowRuns.workspaceId, workspaceId)))
    .get();
  if (!run) throw refusal('This run no longer exists.');
  const answer = extractRunOutputText(run.outputs);
  // The chat, its title and its opening messages are written together, so an error leaves no
  // half-made chat behind.
  return db.transaction(() => {
    const { id } = createChatSession(chat);
    // `createChatSession` takes no title or source run and ignores them in `chat`, so they are
    // added here.
    db.update(chatSessions).set({ title, sourceRunId }).where(eq(chatSessions.id, id)).run();
    // A run without text output still gets its titled chat, only without the two opening messages.
    if (!answer) return { id };
    // The answer carries on what the run read outside, so the chat is marked before the answer
    // goes into it.
    if (hasWorkReadOutside(sourceRunId)) markWork(workspaceId, id);
    // Not every vendor takes a conversation that begins with an answer.
    const now = Date.now();
    // By its name the agent finds the job that the owner wants to have changed.
    const result = run.job ? `the result of “${run.job}”` : 'the result of this run';
    // The question is dated a millisecond before the answer. Readers that go by row number depend
    // on the order of the two values below instead, so the question must also be inserted first.
    const said = (at: number) => ({ id: generateId(), sessionId: id, createdAt: timestamp(at) });
    db.insert(chatMessages)
      .values([
        { ...said(now - 1), role: 'user', content: `Show me ${result}.` },
        { ...said(now), role: 'assistant', content: answer },
      ])
      .run();
    return { id };
  });
}

export const findChatSession = (id: string): ChatSession | undefined =>
  getDb().select().from(chatSessions).where(eq(chatSessions.id, id)).get();

/**
 * A field left undefined stays as it is, while a null `agentId` hands the chat to the built-in
 * assistant. A title is trimmed, and a blank one is ignored: `{ title: '  ' }` yields an empty
 * update and writes nothing, which matters because Drizzle throws on an empty `set`.
 */
export function updateChatSession(
  id: string,
  changes: { agentId?: string | null | undefined; title?: string | undefined },
): void {
  const session = findChatSession(id);
  if (!session) throw refusal('This chat no longer exists.');
  const title = changes.title?.trim();
  const update = {
    ...(changes.agentId !== undefined && { agentId: storedAgentId(session.workspaceId, changes.agentId) }),
    ...(title && { title }),
  };
  if (Object.keys(update).length === 0) return;
  getDb().update(chatSessions).set(update).where(eq(chatSessions.id, id)).run();
}

/** Ends the chat's turn and deletes it with its messages. Runs that were started from it go on by themselves. */
export async function deleteChatSession(id: string): Promise<void> {
  // May be undefined. The turn is then still aborted, the event sent, runs unlinked and the
  // incognito store cleared; only the steps that need the row are skipped.
  const session = findChatSession(id);
  // Checked before anything is stopped, so a refused deletion leaves the room's turn running.
  if (session && roomChats.roomSessionIds(session.workspaceId).has(id)) {
    throw refusal('Archive the program to hide this room. Its saved conversation must be retained.');
  }
  // Its last words would otherwise come back after the deletion.
  await agentRuntime.abortChat(id);
  eventBus.emit({ type: 'chat.session_deleted', sessionId: id });
  getDb().transaction(() => {
    getDb()
      .update(workflowRuns)
      .set({ parentChatSessionId: null })
      .where(eq(workflowRuns.parentChatSessionId, id))
      .run();
    if (!session) return;
    // Has to come before the row is deleted, as it counts the chat's messages.
    recordDeletion(session);
    if (session.incognito) keepDocumentsClosed(id);
    runWorkbench.deleteEvidence([id]);
    getDb().delete(chatSessions).where(eq(chatSessions.id, id)).run();
  });
  // Outside the transaction, which cannot restore memory: if the deletion fails, these messages
  // are still there.
  incognitoChatStore.clear(id);
}

/**
 * Runs inside the deletion's transaction, so an error thrown here keeps the chat. The snapshot
 * holds the chat's own columns and the number of its stored messages, not their text.
 */
function recordDeletion(session: ChatSession): void {
  const { id, title, workspaceId, agentId, incognito, sourceRunId, createdAt, updatedAt } = session;
  const messages = getDb()
    .select({ count: count() })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, id))
    .get();
  auditTrail.auditStrict(workspaceId, {
    action: 'session.delete',
    outcome: 'success',
    objectType: 'chat_session',
    objectId: id,
    objectName: title,
    objectSnapshot: { id, title, workspaceId, agentId, incognito, sourceRunId, createdAt, updatedAt },
    sessionId: id,
    trigger: 'manual',
    details: { messageCount: messages?.count ?? 0 },
  });
}
