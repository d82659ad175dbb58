import type { AgentTask } from '#main/contracts/agents.ts';
import {
  isReadOnlyModeTool,
  PROGRAM_ROOM_BUILTIN_TOOLS,
  PROGRAM_ROOM_SETUP_TOOLS,
  PROGRAM_ROOM_WORKFLOW_TOOLS,
  toolRegistry,
} from '#main/tools/index.ts';
import { BUILT_IN_TOOL_IDS } from '#shared/agentVocabulary.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { disabledBuiltInTools } from '../../context/offer/disabledBuiltInTools.ts';

/** What every agent needs to plan, to report and to ask, whichever tools its owner chose for it. */
const CORE_TOOLS: ReadonlySet<string> = new Set([
  'ask_user',
  'create_plan',
  'report_progress',
  'request_review',
  'search_workspace',
  'update_plan',
]);

/** What a room works with and nobody can choose for an agent, such as publishing a card. */
const isRoomsOwn = ({ roomScope }: AgentTask, name: string): boolean =>
  Boolean(roomScope) &&
  (PROGRAM_ROOM_BUILTIN_TOOLS.includes(name) || PROGRAM_ROOM_WORKFLOW_TOOLS.has(name)) &&
  !BUILT_IN_TOOL_IDS.some((id) => id === name);

/** How a room answers its owner: on cards of its own, which change nothing outside it. */
const ROOM_CARD_TOOLS: ReadonlySet<string> = new Set([
  'publish_room_result',
  'record_room_answers',
  'leave_card_unchanged',
  'finish_card_action',
  'begin_program_work_session',
  'commit_program_work_batch',
  'complete_program_work_session',
  ...PROGRAM_ROOM_SETUP_TOOLS,
]);

/** The permissions that a call is held to; none means no limit. A room's executor needs none for its cards. */
export const permissionsFor = (task: AgentTask, name: string): readonly string[] | undefined =>
  task.roomScope && !task.isSubAgent && ROOM_CARD_TOOLS.has(name) ? undefined : task.agentPermissions;

const isListed = (names: readonly string[], name: string): boolean =>
  names.includes(name) || names.includes(bareToolName(name));

/** A tool that declares no effect is taken for one that has each of them. */
function hasEffectAmong(denied: readonly string[], name: string): boolean {
  if (denied.length === 0) return false;
  const effect = toolRegistry.getSideEffects(name);
  return effect ? denied.includes(effect) : toolRegistry.getSideEffectClass(name) === 'write';
}

/**
 * Says why the turn may not use a tool; undefined when it may. Asked for what is offered and again for what
 * is called: a model can name a tool that it was never offered.
 */
export function toolDenier(task: AgentTask): (name: string) => string | undefined {
  const disabled = disabledBuiltInTools();
  const { allowedToolNames, agentToolWhitelist = [], agentToolDenylist = [], deniedSideEffects = [] } = task;

  return (name) => {
    if (task.mode === 'chat') return `This conversation is answered without tools: "${name}" was not used.`;
    if (disabled.includes(name)) return `The owner has switched the tool "${name}" off.`;
    if (isListed(agentToolDenylist, name)) return `The tool "${name}" is not available for this work.`;
    if (allowedToolNames && !isListed(allowedToolNames, name)) {
      return `This step may only use: ${allowedToolNames.join(', ') || 'no tools'}.`;
    }
    // The owner's choice of tools is one of built-in tools: connections are chosen by their skills.
    const isChosen = CORE_TOOLS.has(name) || agentToolWhitelist.includes(name) || isRoomsOwn(task, name);
    if (agentToolWhitelist.length > 0 && !isChosen && !name.startsWith('mcp_')) {
      return `This agent is not set up to use the tool "${name}".`;
    }
    const isDenied = (task.readOnly && !isReadOnlyModeTool(name)) || hasEffectAmong(deniedSideEffects, name);
    return isDenied ? `This work may not change anything outside it, so "${name}" was not used.` : undefined;
  };
}
