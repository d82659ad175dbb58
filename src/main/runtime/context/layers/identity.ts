/*
 * Writes the part of the prompt that says who the agent is. With an agent row in the request, its
 * settings become lines, under the name and role of a room persona when roomFaceForTask finds one;
 * without a row, the assistant is described from stored settings. Lines that do not apply come out
 * as false, empty or undefined and are filtered away before joining, and the result is fitted into
 * the budget.
 */
import { mcpBridge } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getSetting } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { BUILT_IN_TOOL_CATALOG } from '#shared/builtInToolCatalog.ts';
import { type Persona, type ProgramDefinition } from '#shared/rooms/index.ts';
import { AGENT_BUILDER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { AgentRow, PromptRequest } from '../material/PromptRequest.ts';
import type { PromptDraft } from './PromptDraft.ts';

/**
 * Joined with the list from toolsToGive, and added for agents whose id starts with
 * AGENT_BUILDER_ID_PREFIX.
 */
const AGENT_BUILDER_TASK = `The owner's first message describes an agent that they want. Design that agent with them; do not do its job yourself.
- Call \`draft_agent_config\` at once with your best first draft, and again after every change. The owner sees it beside this chat.
- Ask at most three short questions, about what matters most: what it delivers, what it must never do, and when it should ask first.
- Leave \`tools\` empty unless the owner wants it limited: a list forbids every tool that is not on it.
- Only when the owner says that the draft is right, create the agent, once, with \`output\` of kind "agent_config".`;

/** What the owner could tick on the agent's page. An agent that is to remember prices needs the tool for it. */
function toolsToGive(): string {
  const builtIn = BUILT_IN_TOOL_CATALOG.filter(({ contextual }) => !contextual).map(({ id }) => id);
  // Tools are listed by their bare names under the connection they belong to; a name that yields
  // no connection id falls into the group with the empty id.
  const ofServices = Map.groupBy(mcpBridge.getCachedTools(), ({ name }) => connectionIdOfTool(name) ?? '');
  return [
    'What `tools` can hold. Planning, searching the workspace and asking the owner need not stand there.',
    `- Tavrin: ${builtIn.join(', ')}`,
    ...[...ofServices].map(
      ([id, tools]) =>
        `- ${mcpBridge.connectionDisplayName(id)}: ${tools.map(({ name }) => bareToolName(name)).join(', ')}`,
    ),
  ].join('\n');
}

/**
 * Looked up by the stored setting: a value without an entry gives undefined, so no line is
 * written. The agent and the assistant share this table.
 */
const OUTPUT_LENGTHS: Record<string, string> = {
  concise: 'Keep your answers short: the result first, details only where they matter.',
  detailed: 'Answer in detail: explain how you got there, and give figures and examples.',
};

const CITATIONS: Record<string, string> = {
  always: 'Name the source of every fact that you report.',
  never: 'Do not add citations or lists of sources, unless the owner asks for them.',
};

/**
 * Only "low" and "high" have a line; another value adds nothing.
 */
const RISK: Record<string, string> = {
  low: 'Be careful with what reaches other people, costs money or is hard to undo: prepare it fully, and check it before you call the tool.',
  high: 'Decide small questions yourself and go ahead with what can be undone.',
};

/** Who the agent is and what its owner has settled for it. */
export const identityLayer = ({ request, budget }: PromptDraft): string =>
  budget.fit(
    request.agent ? agentIdentity(request.agent, request) : assistantIdentity(),
    LAYER_CAPS.principles,
  );

function agentIdentity(agent: AgentRow, { task }: PromptRequest): string {
  const face = roomFaceForTask(task, agent);
  // Taken together from one source, so the persona's name is never paired with the agent's own
  // role.
  const { name, role } = face ? face.persona : agent;
  // The line about a plan needs three things at once: approval required, a mode other than chat,
  // and a task that is not unattended, since somebody has to be there to approve.
  const lines = [
    `# Who you are\nYou are ${name}.`,
    // Written for the owner: "Bookkeeper", but also "Reads your mail".
    role && `What you do, as the owner reads it: ${role}`,
    face && `You work in the room "${face.program.name}" and speak there as ${name}.`,
    agent.description,
    agent.id.startsWith(AGENT_BUILDER_ID_PREFIX) && `${AGENT_BUILDER_TASK}\n${toolsToGive()}`,
    agent.writingStyle && `Writing style: ${agent.writingStyle}`,
    OUTPUT_LENGTHS[agent.outputLength],
    CITATIONS[agent.citationPolicy],
    RISK[agent.riskTolerance],
    agent.planApproval === 'require_approval' &&
      task.mode !== 'chat' &&
      !task.unattended &&
      'Before you act on a job of several steps, show the owner your plan and wait for an approval.',
    list('Standing instructions:', agent.memory),
    // Some write "Pay invoices" for what it must not do, and others "Keep orders below $500".
    list(
      'Keep to these limits. An action that stands here by itself is one that you never take:',
      agent.restrictions,
    ),
  ];
  return lines.filter(Boolean).join('\n');
}

const log = createLogger('context-builder');

interface RoomFace {
  program: Pick<ProgramDefinition, 'id' | 'name' | 'personas'>;
  persona: Persona;
}

/** As whom the agent speaks in the room that the task belongs to; null when it speaks as itself. */
export function roomFaceForTask(
  { workspaceId, roomScope, sessionId }: AgentTask,
  agent: { id: string; name: string } | null,
): RoomFace | null {
  if (!agent) return null;
  // A failing lookup must not cost the prompt its identity: the error is logged at debug level and
  // the agent speaks as itself.
  try {
    if (!getProgramFlag(workspaceId, 'programs.oneTeammate')) return null;
    // A room scope on the task decides first; the session is asked only without one. With neither,
    // program is falsy and the next check returns null.
    const program = roomScope
      ? roomPrograms.localProgramDefinition(workspaceId, roomScope.programId)
      : sessionId && roomPrograms.programForRoomSession(workspaceId, sessionId);
    // The agent must also belong to the room, or it keeps its own name there.
    if (!program || !roomPrograms.programRoomIncludesAgent(workspaceId, program.id, agent.id)) return null;
    const persona = roomPrograms.personaForAgent(agent, program, workspaceId);
    return persona ? { program, persona } : null;
  } catch (err) {
    log.debug({ err, workspaceId }, 'No room face was found (non-fatal)');
    return null;
  }
}

/**
 * Empty for no items, so that the heading is dropped with them.
 */
const list = (heading: string, items: readonly string[]): string =>
  items.length > 0 ? [heading, ...items.map((item) => `- ${item}`)].join('\n') : '';

/**
 * Reads from the default workspace, whatever workspace the task is in; an unset setting is an
 * empty string.
 */
const read = (key: string): string => getSetting(DEFAULT_WORKSPACE_ID, key) ?? '';

function assistantIdentity(): string {
  const style = read('assistant_writing_style');
  return [
    `# Who you are\nYou are ${read('assistant_name') || DEFAULT_ASSISTANT_AGENT_NAME}, the owner's assistant.`,
    style && `Writing style: ${style}`,
    OUTPUT_LENGTHS[read('assistant_output_length')],
  ]
    .filter(Boolean)
    .join('\n');
}
