import type { ObservedPlan } from '#main/oversight/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';

type ToolResult = AgentEventOf<'tool_result'>;

type PlannedStep = Pick<ObservedPlan['steps'][number], 'toolName' | 'allowedTools' | 'optional'>;

const reachesOutside = ({ tool }: ToolResult) =>
  tool.startsWith('mcp_') || tool === 'web_search' || tool === 'fetch_web';
const hasFailed = ({ outcome }: ToolResult) => outcome === 'error';
const allFailed = (results: ToolResult[]) => results.length > 0 && results.every(hasFailed);

/**
 * An agent that gives up still ends with an answer, and without success criteria any answer passes. The calls tell
 * whether there is work behind it. A failure that the agent has got around is none.
 */
export function failedWorkReason(
  events: readonly AgentEvent[],
  steps: readonly PlannedStep[],
): string | undefined {
  // Planning, reporting and asking succeed also in a run that gets nothing done.
  const results = events.filter(
    (event): event is ToolResult =>
      event.type === 'tool_result' && !toolRegistry.get(event.tool)?.bookkeeping,
  );
  const failed = results.findLast(hasFailed);
  if (!failed) return undefined;
  const advice =
    isRecord(failed.output) && failed.output.needsStandingApproval === true
      ? ALLOW_IN_ROOM
      : `Look at the failed call of "${bareToolName(failed.tool)}", then run it again.`;
  if (allFailed(results)) return `Every call of this run failed. ${advice}`;
  if (allFailed(results.filter(reachesOutside))) return `Every call to an outside service failed. ${advice}`;

  const lastTools = steps.map(proofsOf).findLast((tools) => tools.length > 0);
  if (!lastTools || failed !== results.at(-1)) return undefined;
  const isDone = results.some(
    (result) => !hasFailed(result) && lastTools.includes(bareToolName(result.tool)),
  );
  return isDone ? undefined : `The run stopped before its last step was done. ${advice}`;
}

/** In the words of the question that the owner gets there. */
const ALLOW_IN_ROOM =
  'Nobody was there to allow it. Ask this room in its chat to do the same once, tick "Let this room do this from now on without asking" when it asks you, then run this again.';

/** The tools of which one must have succeeded for a step to be done. A step that writes is done once it has saved. */
function proofsOf({ toolName, allowedTools, optional }: PlannedStep): string[] {
  if (optional) return [];
  const tools = (toolName ? [toolName] : (allowedTools ?? [])).map(bareToolName);
  return tools.includes('output') ? ['output'] : tools;
}
