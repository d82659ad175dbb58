import { describeShape } from '#main/models/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

/** Cuts what a tool was given or gave. A result keeps the shape of what it held. */
export function truncateEventPayload(event: AgentEvent, maxChars: number): AgentEvent {
  if (event.type === 'tool_call') {
    const input = shorten(event.input, maxChars);
    return input === undefined ? event : { ...event, input };
  }
  if (event.type !== 'tool_result') return event;
  const output = shorten(event.output, maxChars);
  return output === undefined
    ? event
    : {
        ...event,
        output,
        outputShape: event.outputShape ?? describeShape(event.output),
        outputTruncated: true,
      };
}

/** Undefined when the payload is short enough as it is. */
function shorten(payload: unknown, maxChars: number): string | undefined {
  const text = typeof payload === 'string' ? payload : (JSON.stringify(payload) ?? '');
  if (text.length <= maxChars) return undefined;
  return `${text.slice(0, maxChars)}... [truncated, ${text.length} chars total]`;
}
