import { and, eq, ne, type SQL, sql } from 'drizzle-orm';
import {
  agents,
  artifacts,
  connections,
  getDb,
  knowledgeDocs,
  playbooks,
  workflowRuns,
} from '#main/db/index.ts';
import { hasRow } from '#main/lib/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';

// What a workspace has, from small queries that read no content: Home asks every few seconds.

/** Come with the application, so they show nothing that the owner has set up. */
const BUILT_IN_INTEGRATIONS = new Set(['filesystem', 'fetch']);

export const listAgentIds = (workspaceId: string): string[] =>
  getDb()
    .select({ id: agents.id })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all()
    .map(({ id }) => id);

export const hasOwnAgent = (workspaceId: string): boolean =>
  listAgentIds(workspaceId).some((id) => !isSystemAgentId(id));

export const isListedIn = (workspaceId: string): SQL[] => [
  eq(playbooks.workspaceId, workspaceId),
  eq(playbooks.listed, true),
];

export const hasDocument = (workspaceId: string): boolean =>
  hasRow(artifacts, eq(artifacts.workspaceId, workspaceId), ne(artifacts.type, 'folder')) ||
  hasRow(knowledgeDocs, eq(knowledgeDocs.workspaceId, workspaceId));

export const hasSchedule = (workspaceId: string): boolean =>
  getDb()
    .select({ trigger: playbooks.trigger })
    .from(playbooks)
    .where(and(...isListedIn(workspaceId)))
    .all()
    // Older triggers have no `enabled`, and count as switched on.
    .some(({ trigger }) => trigger?.type === 'schedule' && (trigger.enabled ?? true));

/** After so many runs something is a habit. */
export const HABIT_RUNS = 3;

/** Counts no further than to a habit, which after a year saves going through them all. */
export const countCompletedRuns = (workspaceId: string): number =>
  getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(and(eq(workflowRuns.workspaceId, workspaceId), eq(workflowRuns.status, 'completed')))
    .limit(HABIT_RUNS)
    .all().length;

/** Connections belong to the installation, whatever workspace their row names. */
export const listOwnConnections = () =>
  getDb()
    .select({
      name: connections.name,
      status: connections.status,
      integrationId: sql<
        string | null
      >`CASE WHEN json_valid(${connections.config}) THEN ${connections.config} ->> 'integrationId' END`,
    })
    .from(connections)
    .orderBy(connections.name)
    .all()
    .filter(({ integrationId }) => !BUILT_IN_INTEGRATIONS.has(integrationId ?? ''));
