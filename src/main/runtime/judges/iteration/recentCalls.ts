import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { stableJson } from '#shared/canonicalJson.ts';

const RECENT_CALLS = 12;

export interface RecentCalls {
  total: number;
  failed: number;
  /** Worked, but had been made before with the same arguments. */
  repeated: number;
}

export function countRecentCalls(trace: readonly AgentEvent[]): RecentCalls {
  const outcomes = new Map(
    trace.flatMap((event) => (event.type === 'tool_result' ? [[event.id, event.outcome]] : [])),
  );
  const made = new Set<string>();
  const calls = trace.flatMap((event) => {
    if (event.type !== 'tool_call') return [];
    const call = `${event.tool} ${stableJson(event.input)}`;
    const isRepeated = made.has(call);
    made.add(call);
    return { failed: outcomes.get(event.id) !== 'ok', isRepeated };
  });
  const recent = calls.slice(-RECENT_CALLS);
  return {
    total: recent.length,
    failed: recent.filter(({ failed }) => failed).length,
    repeated: recent.filter(({ failed, isRepeated }) => !failed && isRepeated).length,
  };
}

/** Work on a long list makes many calls too, and some of its items fail. */
export const mayGoInCircles = ({ total, failed, repeated }: RecentCalls): boolean =>
  (failed + repeated) * 2 > total;
