import type { AgentTask } from '#main/contracts/agents.ts';
import { isReadOnlyModeTool, toolRegistry } from '#main/tools/index.ts';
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
    const isChosen = CORE_TOOLS.has(name) || agentToolWhitelist.includes(name);
    if (agentToolWhitelist.length > 0 && !isChosen && !name.startsWith('mcp_')) {
      return `This agent is not set up to use the tool "${name}".`;
    }
    const isDenied = (task.readOnly && !isReadOnlyModeTool(name)) || hasEffectAmong(deniedSideEffects, name);
    return isDenied ? `This work may not change anything outside it, so "${name}" was not used.` : undefined;
  };
}
