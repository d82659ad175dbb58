/*
 * Goes once through the events of a turn and sums up how its tool calls ended. Denied and rejected
 * calls are counted together, failures are counted and also listed with their reason, and the
 * other results are sorted by the output class of their tool. The total is the sum of these five
 * counts.
 */
import { mcpBridge } from '#main/connections/index.ts';
import { toolRegistry } from '../registry/ToolRegistry.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

export interface RunEvidenceSummary {
  totalToolCalls: number;
  structuralResults: number;
  rawResults: number;
  unknownResults: number;
  failedResults: number;
  deniedResults: number;
  /** The last ones, oldest first. */
  recentFailures: { tool: string; reason?: string }[];
}

const DEFAULT_RECENT_FAILURES = 5;

/** Counts what the tools of a turn have given, from the event `since` on. */
export function summarizeRunEvidence(
  trace: readonly AgentEvent[],
  {
    since = 0,
    recentFailureLimit = DEFAULT_RECENT_FAILURES,
  }: { since?: number; recentFailureLimit?: number } = {},
): RunEvidenceSummary {
  const summary = {
    totalToolCalls: 0,
    structuralResults: 0,
    rawResults: 0,
    unknownResults: 0,
    failedResults: 0,
    deniedResults: 0,
  };
  const failures: RunEvidenceSummary['recentFailures'] = [];
  // A negative since would make slice count from the end, so it is raised to 0. One beyond the end
  // gives an empty summary.
  for (const event of trace.slice(Math.max(0, since))) {
    if (event.type !== 'tool_result') continue;
    const { tool, output, outcome } = event;
    summary.totalToolCalls++;
    switch (outcome) {
      case 'denied':
      case 'rejected':
        summary.deniedResults++;
        break;
      case 'error': {
        summary.failedResults++;
        const reason = isRecord(output) ? textOf(output.error) : undefined;
        failures.push({ tool, ...(reason && { reason }) });
        break;
      }
      default:
        summary[resultKinds[outputClassOf(tool) ?? 'unknown']]++;
    }
  }
  // The limit is at least 1, since slice(-0) would return the whole list instead of none of it.
  return { ...summary, recentFailures: failures.slice(-Math.max(1, recentFailureLimit)) };
}

const resultKinds = {
  structural: 'structuralResults',
  raw: 'rawResults',
  unknown: 'unknownResults',
} as const;

/**
 * A registered tool comes first and the contract of a connected one second. Without a class in
 * either, the result counts as unknown.
 */
const outputClassOf = (tool: string) =>
  toolRegistry.get(tool)?.outputClass ?? mcpBridge.getMcpToolContract(tool)?.outputClass;
