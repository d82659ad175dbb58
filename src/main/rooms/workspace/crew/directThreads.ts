/** The owner's one-to-one chats with agents, outside any room. */
import { and, count, desc, eq, max, sql } from 'drizzle-orm';
import {
  chatInputGates,
  chatMessages,
  chatSessions,
  deleteAppSetting,
  getAppSetting,
  getDb,
  setAppSetting,
  timestamp,
} from '#main/db/index.ts';
import { getProgramFlag, ServiceError, type ContextRef } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { DIRECT_SESSION_TITLE_PREFIX } from '#shared/schemas/chatSessionTitles.ts';
import { materialContextRefs } from '../materials.ts';
import {
  colleaguesOf,
  listCrewDirectory,
  listProgramsForCrewAgent,
  workspaceAgents,
  type Colleague,
} from './crewDirectory.ts';

/**
 * The list of threads asks only whether this setting exists; the time stored in it is not compared
 * with anything.
 */
const closedKey = (agentId: string) => `directThread.closed.${agentId}`;
const lastViewedKey = (agentId: string) => `directThread.lastViewed.${agentId}`;

/**
 * The title must begin with the prefix: `instr` gives a position counted from 1, so a prefix
 * further along does not count, and unlike LIKE it treats no character as a wildcard. Incognito
 * chats pass here; `directSessions` drops them itself.
 */
const isDirectIn = (workspaceId: string) =>
  and(
    eq(chatSessions.workspaceId, workspaceId),
    sql`${chatSessions.agentId} IS NOT NULL AND instr(${chatSessions.title}, ${DIRECT_SESSION_TITLE_PREFIX}) = 1`,
  );

/** The one last used first. */
const directSessions = (workspaceId: string) =>
  getDb()
    .select()
    .from(chatSessions)
    .where(and(isDirectIn(workspaceId), eq(chatSessions.incognito, false)))
    .orderBy(desc(chatSessions.updatedAt))
    .all();

const isDirectAgentSession = (workspaceId: string, sessionId: string): boolean =>
  getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .where(and(eq(chatSessions.id, sessionId), isDirectIn(workspaceId)))
    .get() !== undefined;

/** Opening a thread that was closed lists it again. */
export function getOrCreateDirectAgentSession(workspaceId: string, agentId: string) {
  // System agents and those that are not active are absent from this map, so they are refused
  // before any setting or row is touched.
  const agent = colleaguesOf(workspaceId).get(agentId);
  if (!agent) throw new ServiceError('PRECONDITION_FAILED', 'That agent is not available for direct chat.');
  deleteAppSetting(closedKey(agentId));
  const now = timestamp();
  // Sessions come last used first, so an agent with several gets the newest one back. Only when
  // there is none is a row inserted, and its title must carry the prefix, since `isDirectIn`
  // recognises a direct chat by it.
  const { id, title } =
    directSessions(workspaceId).find((session) => session.agentId === agentId) ??
    getDb()
      .insert(chatSessions)
      .values({
        id: generateId(),
        workspaceId,
        agentId,
        title: DIRECT_SESSION_TITLE_PREFIX + agent.name,
        createdAt: now,
        updatedAt: now,
      })
      .returning()
      .get();
  return { sessionId: id, agentId, title };
}

export const closeDirectThread = (agentId: string): void => setAppSetting(closedKey(agentId), timestamp());

export const markDirectThreadViewed = (agentId: string): void =>
  setAppSetting(lastViewedKey(agentId), timestamp());

function activityOf(agentId: string, session: { id: string; createdAt: string }) {
  const last = getDb()
    .select({ at: max(chatMessages.createdAt) })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, session.id), eq(chatMessages.role, 'user')))
    .get()?.at;
  const pending = getDb()
    .select({ gates: count() })
    .from(chatInputGates)
    .where(and(eq(chatInputGates.sessionId, session.id), eq(chatInputGates.status, 'pending')))
    .get();
  // A session without such a message falls back to the time it was created, so it still has a
  // place in the order.
  return {
    lastAt: last ?? session.createdAt,
    unread: (getAppSetting(lastViewedKey(agentId)) ?? '') < (last ?? ''),
    needsInput: pending?.gates ?? 0,
  };
}

/**
 * The threads, the latest first; then the crew members with whom there is none yet. Where a room has one teammate, the
 * owner talks to a crew in its room, which has a place of its own.
 */
export function listDirectThreads(workspaceId: string) {
  const isCrewInRoom = getProgramFlag(workspaceId, 'programs.oneTeammate');
  const colleagues = colleaguesOf(workspaceId);
  const directory = listCrewDirectory(workspaceId);
  const members = directory.flatMap(({ crew }) => crew);
  const sessions = directSessions(workspaceId);

  // An agent in two rooms takes its icon and colour from the first of them in the directory, while
  // `programs` names both.
  const threadOf = ({ id, name, avatar }: Colleague) => {
    const session = sessions.find(({ agentId }) => agentId === id);
    const mark = members.find(({ agentId }) => agentId === id);
    return {
      agentId: id,
      name,
      avatar,
      iconKey: mark?.iconKey ?? null,
      colorKey: mark?.colorKey ?? null,
      programs: directory
        .filter(({ crew }) => crew.some(({ agentId }) => agentId === id))
        .map(({ crew: _crew, ...room }) => room),
      ...(session ? activityOf(id, session) : { lastAt: '', unread: false, needsInput: 0 }),
    };
  };
  // The Set removes duplicates by object identity, which works because both lists look their
  // agents up in the one `colleagues` map. Sessions of a and b with members b and c give a, b, c.
  // An agent that is no longer a colleague yields nothing, so its old sessions stay unlisted.
  return [...new Set([...sessions, ...members].flatMap(({ agentId }) => colleagues.get(agentId ?? '') ?? []))]
    .filter(({ id }) => !getAppSetting(closedKey(id)))
    .map(threadOf)
    .filter(({ programs }) => !isCrewInRoom || programs.length === 0)
    .toSorted((one, other) => other.lastAt.localeCompare(one.lastAt));
}

/** A direct chat is listed under its agent's face, else under the name that the agent has now. */
export function directSessionHomeTitles(workspaceId: string) {
  // The directory and the names are read once here, and the returned function titles any number of
  // sessions from them without another query.
  const members = listCrewDirectory(workspaceId).flatMap(({ crew }) => crew);
  // This takes all the workspace's agents, not just the colleagues, so that a chat with an
  // inactive agent still gets its present name. The name in the title serves once the agent's row
  // is gone.
  const names = new Map(workspaceAgents(workspaceId).map(({ id, name }) => [id, name]));
  return ({ title, agentId }: { title: string; agentId: string | null }): string =>
    members.find((member) => member.agentId === agentId && member.face)?.face ??
    names.get(agentId ?? '') ??
    title.slice(DIRECT_SESSION_TITLE_PREFIX.length);
}

/** A crew member brings the files of its rooms to a direct chat, and to no other. */
export function directSessionMaterialRefs(
  workspaceId: string,
  sessionId: string,
  agentId: string,
): ContextRef[] {
  if (!isDirectAgentSession(workspaceId, sessionId)) return [];
  const refs = listProgramsForCrewAgent(workspaceId, agentId).flatMap(({ programId }) =>
    materialContextRefs(workspaceId, programId),
  );
  // A file kept in two of the agent's rooms comes up twice; the first one stays, in room order.
  return refs.filter((ref, place) => refs.findIndex(({ id }) => id === ref.id) === place);
}
