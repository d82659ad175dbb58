import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { recordContractEvent } from '../contractLedger.ts';
import { nonFatal } from '../nonFatal.ts';
import { collectRunCalls, type RunCall } from './runCalls.ts';
import { RunCorrelator, type CorrelatableStep, type CorrelationVerdict } from './RunCorrelator.ts';

export interface CorrelatedCall {
  call: RunCall;
  verdict: CorrelationVerdict;
}

interface CorrelationSummary extends Record<CorrelationVerdict['status'], number> {
  unsatisfiedStepIds: string[];
  calls: CorrelatedCall[];
}

interface TracedRun {
  workspaceId: string;
  runId: string;
  steps: readonly CorrelatableStep[];
  events: readonly AgentEvent[];
}

/** Records which step each call of a finished run has served. Undefined when the observation itself has failed. */
export const observeRunCorrelation = (run: TracedRun): CorrelationSummary | undefined =>
  nonFatal(
    { warning: 'correlation observation failed — swallowed', fallback: undefined, runId: run.runId },
    () => correlateRun(run),
  );

function correlateRun({ workspaceId, runId, steps, events }: TracedRun): CorrelationSummary {
  const counts = { confident: 0, repeat: 0, ambiguous: 0, scaffolding: 0, unmatched: 0 };
  const runCalls = collectRunCalls(events);
  if (runCalls.length === 0 || steps.length === 0) return { ...counts, unsatisfiedStepIds: [], calls: [] };

  const observation = { workspaceId, runId, kind: 'correlation_observed', mode: 'log_only' } as const;
  const correlator = new RunCorrelator(steps);
  const calls = runCalls.map((call) => ({ call, verdict: correlator.correlate({ toolName: call.tool }) }));
  for (const { call, verdict } of calls) {
    const { status, stepId, ...explanation } = verdict;
    const { index, tool, callId, outcome, requestedTool, substituted } = call;
    counts[status]++;
    recordContractEvent({
      ...observation,
      reasonCode: status,
      stepId,
      callId,
      outcome,
      toolName: tool,
      detail: {
        callIndex: index,
        ...explanation,
        ...(requestedTool && { requestedTool }),
        ...(substituted && { substituted }),
      },
    });
  }

  const satisfied = new Set(correlator.satisfiedStepIds);
  const unsatisfiedStepIds = steps.map(({ id }) => id).filter((id) => !satisfied.has(id));
  recordContractEvent({
    ...observation,
    reasonCode: 'run_summary',
    outcome: unsatisfiedStepIds.length === 0 ? 'all_steps_satisfied' : 'steps_unsatisfied',
    detail: {
      calls: calls.length,
      ...counts,
      planRelevantCalls: calls.length - counts.scaffolding,
      compiledSteps: steps.length,
      unsatisfiedStepIds,
    },
  });
  return { ...counts, unsatisfiedStepIds, calls };
}
