/*
 * Decides which agent would carry out a playbook and describes that agent and its tools for a
 * model. `resolveAgent` is the centre: it takes the playbook's own agent if that can execute, else
 * the first active one of the workspace, else it gives an issue. `resolvePlaybookAgent` builds on
 * it and adds the texts that only the critique needs. The skills it returns are what
 * `resolveAvailableTools` takes.
 */
import { eq, sql } from 'drizzle-orm';
import type { CheckedPlaybook, PlaybookAgent, PlaybookIssue } from '#main/contracts/playbookChecks.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { agents, getDb } from '#main/db/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { resolveShape, type PlaybookShape } from './playbookShape.ts';

/** Agents that write playbooks and other agents. They carry nothing out. */
export const isAuthoringOnly = (agentId: string): boolean =>
  agentId.startsWith(PLANNER_ID_PREFIX) || agentId.startsWith(AGENT_BUILDER_ID_PREFIX);

/** The saved agent, unless that can't carry out work. */
export const executableDefault = (defaultAgentId: string | null): string | null =>
  defaultAgentId && !isAuthoringOnly(defaultAgentId) ? defaultAgentId : null;

interface ExecutingAgent {
  id: string;
  name: string;
  status: 'active' | 'inactive';
  workspaceId: string;
  enabledSkills: string[] | null;
}

/**
 * These are table columns for use in queries, not values of an agent.
 */
const { id, name, status, workspaceId, enabledSkills } = agents;

/**
 * The order by rowid makes the choice of `firstActiveAgent` repeatable; without it the database
 * could return the rows in any order.
 */
const agentsOf = (ofWorkspace: string): ExecutingAgent[] =>
  getDb()
    .select({ id, name, status, workspaceId, enabledSkills })
    .from(agents)
    .where(eq(workspaceId, ofWorkspace))
    .orderBy(sql`rowid`)
    .all();

/** The agent that takes the work when none was chosen. */
export const firstActiveAgent = (ofWorkspace: string): ExecutingAgent | undefined =>
  agentsOf(ofWorkspace).find((agent) => agent.status === 'active' && !isAuthoringOnly(agent.id));

/** Exactly one of the two is set. */
export function resolveAgent(
  shape: Pick<PlaybookShape, 'defaultAgentId' | 'workspaceId'>,
): { agent: ExecutingAgent; issue?: never } | { agent?: never; issue: PlaybookIssue } {
  // An authoring agent saved as default becomes null here, so the search goes on with the first
  // active agent and no error is reported for it.
  const chosen = executableDefault(shape.defaultAgentId);
  // The assistant is answered before the table is asked, so it needs no row. It belongs to
  // whichever workspace the playbook is in.
  if (chosen === DEFAULT_ASSISTANT_AGENT_ID) {
    const assistant = { id: chosen, name: DEFAULT_ASSISTANT_AGENT_NAME, status: 'active' as const };
    return { agent: { ...assistant, workspaceId: shape.workspaceId, enabledSkills: null } };
  }
  if (chosen !== null) {
    const agent = getDb()
      .select({ id, name, status, workspaceId, enabledSkills })
      .from(agents)
      .where(eq(id, chosen))
      .get();
    if (agent) return { agent };
    // A chosen agent that is gone is an error; no other agent silently takes its place.
    return {
      issue: {
        code: 'agent-not-found',
        severity: 'error',
        message: `Default agent ${chosen} not found — it may have been deleted.`,
        target: { type: 'agent', id: chosen },
        fix: { view: 'agents' },
      },
    };
  }
  const agent = firstActiveAgent(shape.workspaceId);
  if (agent) return { agent };
  // The count includes inactive and authoring agents. A workspace with one inactive agent
  // therefore gets the first message, an empty one the second.
  return {
    issue: {
      code: 'no-agent-resolvable',
      severity: 'error',
      message:
        agentsOf(shape.workspaceId).length > 0
          ? 'No active agent available. Activate an agent or set a default agent on the playbook.'
          : 'No agents exist in this workspace. Create an agent to run this playbook.',
      fix: { view: 'agents' },
    },
  };
}

/** The agent as a model that reads the playbook is told of it. */
export function resolvePlaybookAgent(input: CheckedPlaybook): PlaybookAgent | null {
  const { agent } = resolveAgent(resolveShape(input));
  if (!agent) return null;
  const about = getDb()
    .select({ role: agents.role, writingStyle: agents.writingStyle })
    .from(agents)
    .where(eq(id, agent.id))
    .get();
  // The assistant may have no row, and both texts are then empty.
  const { role = '', writingStyle = '' } = about ?? {};
  return { id: agent.id, name: agent.name, role, writingStyle, enabledSkills: agent.enabledSkills };
}

/** The names of all tools that an agent with these skills can use. */
export function resolveAvailableTools(skills: readonly string[] | null): string[] {
  // Names that begin with two underscores are internal and left out. `flatMap` keeps a returned
  // string whole and drops the empty array.
  const builtIn = toolRegistry.getAll().flatMap((tool) => (tool.name.startsWith('__') ? [] : tool.name));
  const connected = mcpBridge.getCachedTools(skills ?? undefined).map((tool) => bareToolName(tool.name));
  // A connected tool may have the same bare name as a built-in one. The set keeps the first, so
  // `save_file` from both sides is listed once, in the built-in's place.
  return [...new Set([...builtIn, ...connected])];
}
