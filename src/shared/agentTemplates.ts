import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from './schemas/systemAgents.ts';

/** An agent that every workspace is given. The id is a stem that the workspace's id completes. */
export interface AgentTemplate {
  id: string;
  name: string;
  role: string;
  description: string;
  riskTolerance: 'low' | 'medium' | 'high';
}

/** With whom the owner describes recurring work. */
export const PLANNER_AGENT_TEMPLATE: AgentTemplate = {
  id: 'playbook-planner',
  name: 'Playbook Planner',
  role: 'Playbook Architect',
  riskTolerance: 'low',
  description:
    'Interactive agent that researches, clarifies, and designs high-quality playbooks collaboratively with the user.',
};

/** The owner designs a new agent with it. */
export const AGENT_BUILDER_TEMPLATE: AgentTemplate = {
  id: 'agent-builder',
  name: 'Agent Builder',
  role: 'Agent Architect',
  riskTolerance: 'low',
  description: 'Interactive agent that collaborates with the user to design a well-configured agent.',
};

/** A workspace without agents of its own begins with them. */
export const DEFAULT_STARTER_AGENTS: readonly AgentTemplate[] = [
  {
    id: 'starter-analyst',
    name: 'Analyst',
    role: 'Analysis & Reporting',
    riskTolerance: 'low',
    description: 'Investigates data, identifies trends, and produces concise analytical summaries.',
  },
  {
    id: 'starter-researcher',
    name: 'Researcher',
    role: 'Research & Synthesis',
    riskTolerance: 'low',
    description:
      'Searches for information across sources, synthesizes findings, and cites primary references.',
  },
  {
    id: 'starter-writer',
    name: 'Writer',
    role: 'Content Creation',
    riskTolerance: 'medium',
    description: 'Drafts, edits, and polishes written content in the appropriate tone and format.',
  },
];

export const plannerAgentId = (workspaceId: string): string => PLANNER_ID_PREFIX + workspaceId;

export const agentBuilderAgentId = (workspaceId: string): string => AGENT_BUILDER_ID_PREFIX + workspaceId;
