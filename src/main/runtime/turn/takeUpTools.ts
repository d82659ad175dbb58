/*
 * Fills a turn's tool list, first from the laid desk and later when the model asks for more. Both
 * ways bring connection tools in through `addConnectionTools`, which enters a tool in
 * `activatedMcpTools` and appends it to `turn.tools` in one step, so that the map can tell what is
 * already listed. `sitDown` has to come first: it replaces `turn.tools` and `turn.onCall`, and
 * whatever had been taken up before would be lost.
 */
import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { createLogger } from '#main/log/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { LaidDesk } from '../desk/layDesk.ts';
import { rememberTakenUp } from '../desk/takenUp.ts';
import { toolDenier } from '../desk/toolDenier.ts';
import type { Turn } from './turn.ts';

const log = createLogger('agent-runtime');

const toLLMTool = ({ name, description, inputSchema }: CachedTool): LLMTool => ({
  name,
  description,
  inputSchema,
});

/** Gives the turn its desk, and answers the connection tools on it as context items. */
export function sitDown(
  turn: Turn,
  { tools, connectionTools, joined, onCall, connections }: LaidDesk,
): LoadedContextItem[] {
  // A copy, because the turn keeps pushing to this list and the desk's own array must not grow
  // with it.
  turn.tools = [...tools];
  turn.onCall = onCall;
  if (!connections.partition) {
    turn.tools.push(...joined);
    return [];
  }
  turn.emit({ type: 'thinking', phase: 'loading_tools' });
  addConnectionTools(
    turn,
    connectionTools.map(({ tool }) => tool),
  );
  turn.tools.push(...joined);
  const pinned = pinRequiredTools(turn);
  const names = [...turn.activatedMcpTools.keys()].map(bareToolName);
  log.info({ activated: names.length, names }, 'MCP tools loaded for session');
  if (names.length > 0) turn.emit({ type: 'tools_activated', tools: names });
  return [
    ...connectionTools.map(({ tool, ...how }) => ({
      kind: 'mcp_tool',
      name: bareToolName(tool.name),
      ...how,
    })),
    ...pinned.map(({ name }) => ({
      kind: 'mcp_tool',
      name: bareToolName(name),
      activation: 'always' as const,
    })),
  ];
}

/** Tools that join a turn later come last, so that a vendor has seen the beginning before. */
export function addConnectionTools(turn: Turn, tools: readonly CachedTool[]): CachedTool[] {
  const whyNot = toolDenier(turn.task);
  // The filter also does the adding, so its answer holds just what this call added. With A already
  // active, B denied and C new, only C is pushed and returned; a second C in the same list is
  // dropped, since the map knows it by then.
  return tools.filter((tool) => {
    if (turn.activatedMcpTools.has(tool.name) || whyNot(tool.name)) return false;
    turn.activatedMcpTools.set(tool.name, tool);
    turn.tools.push(toLLMTool(tool));
    return true;
  });
}

/** Takes up what the model has asked for, and has it at hand in the next turns of the same work. */
export function takeUpTools(
  turn: Turn,
  names: readonly string[],
  connectionTools: readonly CachedTool[],
): LLMTool[] {
  const builtIn = turn.onCall.filter(({ name }) => names.includes(name));
  // What is taken up leaves `onCall`, so asking for the same name again does not push it twice.
  turn.onCall = turn.onCall.filter((tool) => !builtIn.includes(tool));
  turn.tools.push(...builtIn);
  addConnectionTools(turn, connectionTools);
  rememberTakenUp(
    turn.task,
    [...builtIn, ...connectionTools].map(({ name }) => name),
  );
  // Looked up in the whole list, so a tool that was at hand before is answered too, while a name
  // that did not get in is simply missing.
  const asked = new Set([...names, ...connectionTools.map(({ name }) => name)]);
  return turn.tools.filter(({ name }) => asked.has(name));
}

/** A playbook that is being written needs the tools of its compiled steps, relevant or not. */
function pinRequiredTools(turn: Turn): CachedTool[] {
  const { authoringSessionId } = turn.task;
  if (!authoringSessionId) return [];
  try {
    const entries = planAuthoring
      .deriveRequiredToolManifest(authoringSessionId)
      .flatMap(({ kind, connectionId, ...tool }) =>
        kind === 'mcp' && connectionId ? { ...tool, connectionId } : [],
      );
    const { tools, unresolved } = mcpBridge.resolveRequiredTools(entries);
    // Holds only tools that were not active yet, so `sitDown` does not list one both as relevant
    // and as pinned.
    const pinned = addConnectionTools(turn, tools);
    if (pinned.length + unresolved.length > 0) {
      log.info({ pinned: pinned.length, unresolved: unresolved.length }, 'planner.required_tools_merged');
    }
    for (const { stepId, toolName, connectionId, reason } of unresolved) {
      turn.emit({ type: 'required_tool_unavailable', stepId, toolName, connectionId, reason });
    }
    return pinned;
  } catch (err) {
    log.warn({ err, authoringSessionId }, 'required-tool manifest merge failed (non-fatal)');
    return [];
  }
}
