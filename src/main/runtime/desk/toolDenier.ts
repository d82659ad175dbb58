import type { AgentTask } from '#main/contracts/agents.ts';
import { isReadOnlyModeTool, toolRegistry } from '#main/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { toolFacts, type Desk } from '#shared/tools/index.ts';
import { disabledBuiltInTools } from '../context/offer/disabledBuiltInTools.ts';
import { desksOf } from './desksOf.ts';
import { roomToolFilter } from './roomToolFilter.ts';

/** Names of connections' tools may stand in a list with or without their connection. */
export const isListed = (names: readonly string[], name: string): boolean =>
  names.includes(name) || names.includes(bareToolName(name));

/** What a room works with and nobody can choose for an agent, such as publishing a card. */
const isRoomsOwn = ({ roomScope }: AgentTask, name: string): boolean => {
  const facts = toolFacts(name);
  return Boolean(roomScope && facts && !facts.isGivenToAgents);
};

/** A tool that declares no effect is taken for one that has each of them. */
function hasEffectAmong(denied: readonly string[], name: string): boolean {
  if (denied.length === 0) return false;
  const effect = toolRegistry.getSideEffects(name);
  return effect ? denied.includes(effect) : toolRegistry.getSideEffectClass(name) === 'write';
}

/**
 * Says why the work may not use a tool; undefined when it may. This is all that has a say in it, for what is offered
 * as for what is called: a model can name a tool that it was never offered.
 */
export function toolDenier(task: AgentTask): (name: string) => string | undefined {
  const { allowedToolNames, agentToolWhitelist = [], agentToolDenylist = [], deniedSideEffects = [] } = task;
  const disabled = disabledBuiltInTools();
  const desks = desksOf(task);
  const isInRoomsScope = roomToolFilter(task);

  return (name) => {
    if (task.mode === 'chat') return `This conversation is answered without tools: "${name}" was not used.`;
    if (disabled.includes(name)) return `The owner has switched the tool "${name}" off.`;
    if (isListed(agentToolDenylist, name)) return `The tool "${name}" is not available for this work.`;
    if (allowedToolNames && !isListed(allowedToolNames, name)) {
      return `This step may only use: ${allowedToolNames.join(', ') || 'no tools'}.`;
    }
    const isChosen = toolFacts(name)?.isCore || isListed(agentToolWhitelist, name) || isRoomsOwn(task, name);
    if (agentToolWhitelist.length > 0 && !isChosen) {
      return `This agent is not set up to use the tool "${name}".`;
    }
    const isAtHome = allowedToolNames || isOnDesk(desks, name);
    if (!isAtHome || !isInRoomsScope(name)) {
      return `The tool "${name}" is not available for this work.`;
    }
    const isDenied = (task.readOnly && !isReadOnlyModeTool(name)) || hasEffectAmong(deniedSideEffects, name);
    return isDenied ? `This work may not change anything outside it, so "${name}" was not used.` : undefined;
  };
}

/** Rooms have rules of their own for the tools that programs bring. */
function isOnDesk(desks: readonly Desk[], name: string): boolean {
  const facts = toolFacts(name);
  if (!facts || facts.isOfProgram) return true;
  const { atHand = [], onCall = [] } = facts;
  return desks.some((desk) => atHand.includes(desk) || onCall.includes(desk));
}
