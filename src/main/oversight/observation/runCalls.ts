import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { ValueShapeSchema, type ValueShape } from '#shared/schemas/valueShape.ts';

const OUTCOMES: ReadonlySet<unknown> = new Set<ToolOutcome>(['ok', 'error', 'denied', 'rejected']);

/** One tool call of a trace, with its result. */
export interface RunCall {
  /** Among the run's calls, from 0. */
  index: number;
  /** The tool that really ran. */
  tool: string;
  /** Only when the model asked for it by another name. */
  requestedTool?: string;
  callId?: string;
  outcome?: ToolOutcome;
  output?: unknown;
  hasResult: boolean;
  /** A rehearsal's mock answered in its place. */
  substituted: boolean;
  /** The output was cut for the event log; `outputShape` tells what it was. */
  outputTruncated?: true;
  outputShape?: ValueShape;
}

/** The shape that a cut result was stamped with. On an intact one it would describe something else. */
export const shapeBeforeCut = (result: AgentEventOf<'tool_result'>): ValueShape | undefined =>
  result.outputTruncated === true ? ValueShapeSchema.safeParse(result.outputShape).data : undefined;

/** In their order. A stored trace is not validated, so anything may be missing from it. */
export function collectRunCalls(trace: readonly AgentEvent[]): RunCall[] {
  const requests: AgentEventOf<'tool_call'>[] = [];
  const results = new Map<string, AgentEventOf<'tool_result'>>();
  const mocked = new Set<string>();
  for (const event of trace) {
    if (!isRecord(event as unknown)) continue;
    if (event.type === 'tool_call' && typeof event.tool === 'string' && event.tool) requests.push(event);
    else if (event.type === 'tool_rehearsal_mock' && event.id) mocked.add(event.id);
    else if (event.type === 'tool_result' && event.id && !results.has(event.id)) results.set(event.id, event);
  }
  return requests.map(({ tool, id }, index) => {
    const result = results.get(id);
    const call: RunCall = { index, tool, hasResult: result !== undefined, substituted: mocked.has(id) };
    if (id) call.callId = id;
    if (!result) return call;
    call.output = result.output;
    if (result.tool && result.tool !== tool) Object.assign(call, { tool: result.tool, requestedTool: tool });
    if (OUTCOMES.has(result.outcome)) call.outcome = result.outcome;
    if (result.outputTruncated === true) call.outputTruncated = true;
    const shape = shapeBeforeCut(result);
    if (shape) call.outputShape = shape;
    return call;
  });
}

/** Something without an outcome counts as a success. */
export const hasSucceeded = ({ outcome }: { outcome?: string | undefined }): boolean =>
  outcome === undefined || outcome === 'ok';
