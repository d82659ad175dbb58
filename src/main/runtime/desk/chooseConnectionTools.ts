import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import type { Desk } from '#shared/tools/index.ts';
import type { TurnConnections } from '../context/offer/turnConnections.ts';
import { MAX_AUTO_TOOLS } from '../limits.ts';
import { rememberTakenUp } from './takenUp.ts';

const log = createLogger('agent-runtime');

/** Characters of tool descriptions that fit on a desk whole. An owner with mail, books and files stays below. */
const ROOM_FOR_ALL = 28_000;

/** The same for what a run may have to open of the hits that its plan's search gives, or that of its last look. */
const ROOM_FOR_READS = 3000;

/** Work that reads what the owner has connected as it goes. Plans name their tools, and a planner describes them. */
const FREE_WORK: ReadonlySet<Desk> = new Set([
  'chat',
  'research',
  'errand',
  'conversation',
  'finite_preparation',
]);

export const isFreeWork = (desks: readonly Desk[]): boolean => desks.some((desk) => FREE_WORK.has(desk));

export interface OfferedConnectionTool {
  tool: CachedTool;
  activation: 'always' | 'smart';
  score?: number;
}

interface Choice {
  task: AgentTask;
  desks: readonly Desk[];
  connections: TurnConnections;
  isAllowed: (tool: CachedTool) => boolean;
  isNamed: (tool: CachedTool) => boolean;
  /** Names that earlier turns of the same work have taken up. */
  takenUp: readonly string[];
}

/** The tools of connections that a turn has from its first question on, in an order that does not depend on it. */
export async function chooseConnectionTools(choice: Choice): Promise<OfferedConnectionTool[]> {
  const { task, desks, connections, isAllowed, isNamed, takenUp } = choice;
  if (!connections.partition) return [];
  const { alwaysIds, whenRelevantIds, manualIds } = connections.partition;
  const toolsOf = (ids: readonly string[]) => mcpBridge.getCachedToolsByConnectionIds(ids).filter(isAllowed);

  const chosen = new Map<string, OfferedConnectionTool>();
  const choose = (tools: readonly CachedTool[], activation: 'always' | 'smart', score?: number) => {
    for (const tool of tools) {
      if (!chosen.has(tool.name)) chosen.set(tool.name, { tool, activation, ...(score && { score }) });
    }
  };

  const always = toolsOf(alwaysIds);
  if (always.length > MAX_AUTO_TOOLS) {
    log.warn({ total: always.length }, 'Auto-connect tools exceed cap, truncating');
  }
  choose(always.slice(0, MAX_AUTO_TOOLS), 'always');
  const ids = new Set([...alwaysIds, ...whenRelevantIds, ...manualIds]);
  const all = toolsOf([...ids]);
  // Also those that agents do not see: a plan may name what serves only plans.
  choose(
    mcpBridge
      .getCachedToolsWithConnectionId()
      .filter(({ tool, connectionId }) => ids.has(connectionId) && isNamed(tool) && isAllowed(tool))
      .map(({ tool }) => tool),
    'always',
  );

  if (desks.includes('run') || task.toolsOfLastLook) {
    for (const id of ids) {
      const reads = toolsOf([id]).filter(({ contract }) => isReadOnlySideEffect(contract.sideEffects));
      if (reads.some(isNamed) && sizeOf(reads) <= ROOM_FOR_READS) choose(reads, 'smart');
    }
  }

  const relevant = toolsOf(whenRelevantIds);
  const isFree = isFreeWork(desks) && !task.toolsOfLastLook;
  const fits = sizeOf(relevant) <= ROOM_FOR_ALL;
  if (isFree && fits) choose(relevant, 'smart');
  choose(
    takenUp.flatMap((name) => all.find((tool) => tool.name === name) ?? []),
    'smart',
  );
  // Once, with the first message: later ones ask for more by name or purpose.
  if (isFree && !fits && !takenUp.some((name) => all.some((tool) => tool.name === name))) {
    const query = (task.retrievalQuery ?? task.userMessage ?? '').trim();
    const ranked = query ? await mcpBridge.getCachedToolsByRelevance(whenRelevantIds, query) : [];
    const found = ranked.filter(({ tool }) => isAllowed(tool));
    for (const { tool, score } of found) choose([tool], 'smart', score);
    rememberTakenUp(
      task,
      found.map(({ tool }) => tool.name),
    );
  }
  return [...chosen.values()];
}

const sizeOf = (tools: readonly CachedTool[]): number =>
  tools.reduce(
    (sum, { name, description, inputSchema }) =>
      sum + name.length + description.length + JSON.stringify(inputSchema).length,
    0,
  );
