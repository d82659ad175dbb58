/*
 * Decides which connection tools a turn offers to the model: those of connections that are always
 * on, those that match the user's words, and those that the task needs by name. Each group goes
 * through addConnectionTools, which keeps the turn's map and its tool list in step. A tool belongs
 * to the first group that brings it, so the order of the groups settles how it is reported.
 */
import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { MAX_AUTO_TOOLS } from '../limits.ts';
import { authoringTurns } from '#main/contracts/authoringTurns.ts';
import type { McpPartition } from './hooks.ts';
import type { Turn } from './turn.ts';

const log = createLogger('agent-runtime');

/** The tool's own name. Connection ids hold no underscore. */
const bareName = (qualified: string): string => qualified.slice(qualified.indexOf('_', 4) + 1);

const toLLMTool = ({ name, description, inputSchema }: CachedTool): LLMTool => ({
  name,
  description,
  inputSchema,
});

/** Adds connection tools to what the turn offers; answers those that it did not have yet. */
export function addConnectionTools(turn: Turn, tools: readonly CachedTool[]): CachedTool[] {
  // The filter also does the adding. Because the map fills up along the way, a tool that occurs
  // twice in one list is added and answered once.
  return tools.filter((tool) => {
    if (turn.activatedMcpTools.has(tool.name)) return false;
    turn.activatedMcpTools.set(tool.name, tool);
    turn.tools.push(toLLMTool(tool));
    return true;
  });
}

/** Activates the turn's connection tools and answers them as context items. */
export async function activateConnectionTools(
  turn: Turn,
  partition: McpPartition,
): Promise<LoadedContextItem[]> {
  turn.emit({ type: 'thinking', phase: 'loading_tools' });

  const always = mcpBridge.getCachedToolsByConnectionIds(partition.alwaysIds);
  if (always.length > MAX_AUTO_TOOLS) {
    log.warn({ total: always.length }, 'Auto-connect tools exceed cap, truncating');
  }
  // The cap holds for this group alone. A tool cut off here is not in the map, so a later group
  // can still bring it in.
  const kept = addConnectionTools(turn, always.slice(0, MAX_AUTO_TOOLS));

  // Without any words to compare with, no ranking is asked for and this group stays empty.
  const query = (turn.task.retrievalQuery ?? turn.task.userMessage ?? '').trim();
  const ranked =
    partition.whenRelevantIds.length > 0 && query
      ? await mcpBridge.getCachedToolsByRelevance(partition.whenRelevantIds, query)
      : [];
  // addConnectionTools answers tools without their scores, so these are kept by name for the
  // context items.
  const scores = new Map(ranked.map(({ tool, score }) => [tool.name, score]));
  const relevant = addConnectionTools(
    turn,
    ranked.toSorted((a, b) => b.score - a.score).map(({ tool }) => tool),
  );

  // Comes last, so it answers only tools that neither group above has brought, and no tool gets
  // two context items.
  const pinned = [...pinRequiredTools(turn), ...pinNamedTools(turn, partition)];
  const names = [...turn.activatedMcpTools.keys()];
  log.info(
    {
      always: partition.alwaysIds.length,
      whenRelevant: partition.whenRelevantIds.length,
      manual: partition.manualIds.length,
      activated: names.length,
      names,
    },
    'MCP tools loaded for session',
  );
  // Names everything in the turn's map, including tools that were active before this call.
  if (names.length > 0) turn.emit({ type: 'tools_activated', tools: names.map(bareName) });

  const item = (tool: CachedTool) => ({ kind: 'mcp_tool', name: bareName(tool.name) });
  return [
    ...kept.map((tool) => ({ ...item(tool), activation: 'always' as const })),
    ...relevant.map((tool) => ({
      ...item(tool),
      activation: 'smart' as const,
      score: scores.get(tool.name) ?? 0,
    })),
    ...pinned.map((tool) => ({ ...item(tool), activation: 'always' as const })),
  ];
}

/** A playbook that is being written needs the tools of its compiled steps, relevant or not. */
function pinRequiredTools(turn: Turn): CachedTool[] {
  const { authoringSessionId } = turn.task;
  if (!authoringSessionId) return [];
  try {
    // Keeps only entries for connection tools that say which connection they belong to, and drops
    // `kind` from them.
    const entries = authoringTurns
      .deriveRequiredToolManifest(authoringSessionId)
      .flatMap(({ kind, connectionId, ...tool }) =>
        kind === 'mcp' && connectionId ? { ...tool, connectionId } : [],
      );
    const { tools, unresolved } = mcpBridge.resolveRequiredTools(entries);
    const pinned = addConnectionTools(turn, tools);
    if (pinned.length + unresolved.length > 0) {
      log.info({ pinned: pinned.length, unresolved: unresolved.length }, 'planner.required_tools_merged');
    }
    // A tool that cannot be resolved does not stop the turn; each one is reported with the step
    // that wanted it.
    for (const { stepId, toolName, connectionId, reason } of unresolved) {
      turn.emit({ type: 'required_tool_unavailable', stepId, toolName, connectionId, reason });
    }
    return pinned;
  } catch (err) {
    // A failure here costs the turn its pinned tools, not the turn itself.
    log.warn({ err, authoringSessionId }, 'required-tool manifest merge failed (non-fatal)');
    return [];
  }
}

/** The tools that a playbook relies on, however they rank, and those of work that may not search for others. */
function pinNamedTools(turn: Turn, { alwaysIds, whenRelevantIds, manualIds }: McpPartition): CachedTool[] {
  const { allowedToolNames = [], requiredToolNames = [] } = turn.task;
  const names = new Set([...allowedToolNames, ...requiredToolNames]);
  if (names.size === 0) return [];
  // Manual connections are included here, although the groups above never draw on them: a name in
  // the task is enough to bring in one of their tools.
  const tools = mcpBridge.getCachedToolsByConnectionIds([...alwaysIds, ...whenRelevantIds, ...manualIds]);
  // Names may be given in full or bare. A bare name that two connections share adds the tool of
  // both.
  return addConnectionTools(
    turn,
    tools.filter(({ name }) => names.has(name) || names.has(bareName(name))),
  );
}
