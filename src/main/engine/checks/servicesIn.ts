import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';

export interface Services {
  called: string[];
  /** Those that have answered at least once. */
  answered: string[];
}

/** The services that work has called: where it goes on in plain words, nothing else names them. */
export function servicesIn(events: readonly AgentEvent[]): Services {
  const results = events.filter((event) => event.type === 'tool_result');
  const idsOf = (calls: typeof results) => calls.flatMap(({ tool }) => connectionIdOfTool(tool) ?? []);
  return { called: idsOf(results), answered: idsOf(results.filter(({ outcome }) => outcome !== 'error')) };
}
