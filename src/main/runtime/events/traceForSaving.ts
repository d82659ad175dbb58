import { getMaxTracePayloadCharsForTool } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { MAX_CHAT_TRACE_EVENTS } from '../limits.ts';
import { redactValue, type Secrets } from './secrets.ts';

const isReasoning = ({ type }: AgentEvent) => type === 'reasoning' || type === 'reasoning_complete';

/** Reasoning gives way first, the latest of it before the earliest. */
export function capTraceForPersistence(trace: readonly AgentEvent[]): AgentEvent[] {
  const kept = trace.filter(({ type }) => type !== 'token');
  if (kept.length <= MAX_CHAT_TRACE_EVENTS) return kept;
  let room = Math.max(0, MAX_CHAT_TRACE_EVENTS - kept.filter((event) => !isReasoning(event)).length);
  return kept.filter((event) => !isReasoning(event) || room-- > 0);
}

/** Cuts what a tool was given or gave to the length that its traces may hold. */
export function capChatTraceEventPayload(event: AgentEvent): AgentEvent {
  switch (event.type) {
    case 'tool_requested':
    case 'tool_call':
      return { ...event, input: cut(event.input, event.tool) };
    case 'tool_result':
      return { ...event, output: cut(event.output, event.tool) };
    default:
      return event;
  }
}

function cut(payload: unknown, tool: string): unknown {
  const text = typeof payload === 'string' ? payload : (JSON.stringify(payload) ?? '');
  const limit = getMaxTracePayloadCharsForTool(tool);
  return text.length > limit ? `${text.slice(0, limit)}... [truncated, ${text.length} chars total]` : payload;
}

/**
 * Puts what only continues an earlier event into that one: a further piece of a block of reasoning, or the owner's
 * changes to a call, of which whoever reads it later must know only what was done. Answers its place, or -1.
 */
export function foldEvent(events: AgentEvent[], event: AgentEvent): number {
  if (event.type === 'reasoning') {
    const last = events.at(-1);
    if (last?.type !== 'reasoning' || event.blockIndex !== last.blockIndex) return -1;
    events[events.length - 1] = { ...last, content: last.content + event.content };
    return events.length - 1;
  }
  if (event.type !== 'call_changed') return -1;
  const index = events.findLastIndex((other) => other.type === 'tool_call' && other.id === event.id);
  const call = events[index];
  if (call?.type === 'tool_call') {
    const changes = [...(call.changes ?? []), ...event.changes];
    events[index] = { ...call, input: event.input, changes };
  }
  return index;
}

export const redactTraceForPersistence = (
  events: readonly AgentEvent[],
  secrets: Secrets | undefined,
): AgentEvent[] => redactValue([...events], secrets);

/** The trace as it is stored with an answer: without secrets, and within bounds. */
export function traceForSaving(trace: readonly AgentEvent[], secrets: Secrets | undefined): AgentEvent[] {
  const started = new Set(trace.flatMap((event) => (event.type === 'tool_call' ? [event.id] : [])));
  // A request says nothing more once the call itself stands there.
  const telling = trace.filter((event) => event.type !== 'tool_requested' || !started.has(event.id));
  const redacted = redactTraceForPersistence(telling, secrets);
  return capTraceForPersistence(redacted).map(capChatTraceEventPayload);
}
