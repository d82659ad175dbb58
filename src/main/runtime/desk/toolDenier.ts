import { and, eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, programs } from '#main/db/index.ts';
import { isReadOnlyModeTool, toolRegistry } from '#main/tools/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { toolFacts, type Desk } from '#shared/tools/index.ts';
import { disabledBuiltInTools } from '../context/offer/disabledBuiltInTools.ts';
import { desksOf } from './desksOf.ts';
import { roomToolFilter } from './roomToolFilter.ts';

/** Names of connections' tools may stand in a list with or without their connection. */
export const isListed = (names: readonly string[], name: string): boolean =>
  names.includes(name) || names.includes(bareToolName(name));

/**
 * Whether the room has made the agent and chosen its tools, which says nothing of the accounts that the room works with.
 * A list that the owner has made or changed holds in rooms too.
 */
function hasListOfRoom({ workspaceId, agentId, roomScope, agentToolWhitelist = [] }: AgentTask): boolean {
  if (!roomScope || agentToolWhitelist.some((name) => !toolFacts(name) && !name.startsWith('custom_')))
    return false;
  const { definitionJson, id, workspaceId: ofWorkspace } = programs;
  const isRoom = and(eq(id, roomScope.programId), eq(ofWorkspace, workspaceId));
  const room = getDb().select({ definitionJson }).from(programs).where(isRoom).get();
  const seat = room?.definitionJson.personas?.find((persona) => persona.agentId === agentId);
  return (
    seat?.toolsAtCreation !== undefined && stableJson(seat.toolsAtCreation) === stableJson(agentToolWhitelist)
  );
}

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
  const hasRoomsAccounts = hasListOfRoom(task);
  /** What a room works with whoever works there: tools that nobody can choose, such as publishing a card, and accounts. */
  const isRoomsOwn = (name: string): boolean => {
    const facts = toolFacts(name);
    return facts
      ? Boolean(task.roomScope) && !facts.isGivenToAgents
      : hasRoomsAccounts && name.startsWith('mcp_');
  };

  return (name) => {
    if (task.mode === 'chat') return `This conversation is answered without tools: "${name}" was not used.`;
    if (disabled.includes(name)) return `The owner has switched the tool "${name}" off.`;
    if (isListed(agentToolDenylist, name)) return `The tool "${name}" is not available for this work.`;
    if (allowedToolNames && !isListed(allowedToolNames, name)) {
      return `This step may only use: ${allowedToolNames.join(', ') || 'no tools'}.`;
    }
    const isChosen = toolFacts(name)?.isCore || isListed(agentToolWhitelist, name) || isRoomsOwn(name);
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
