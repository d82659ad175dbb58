import { eq } from 'drizzle-orm';
import { getDb, runOutputMap, runPlanProgress, runPlanState } from '#main/db/index.ts';
import { describeShape } from '#main/models/index.ts';
import { buildAvailableToolCatalog, type ToolCatalog } from '#main/plans/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { nonFatal } from '../nonFatal.ts';
import type { PlannedRun } from '../observedPlan.ts';
import { recordGeneratedCriterionObservations } from '../verification/generatedCriteria.ts';
import { classifyResult } from './classifyResult.ts';
import { observeRunCorrelation, type CorrelatedCall } from './observeRunCorrelation.ts';
import { recordOutputMapEntry, type OutputMapEntry } from './outputMap.ts';
import { recordObservedPlanState } from './planState.ts';

/** Records what a run that has its answer did against its compiled plan. Never fails. */
export function observeCompletedRun({
  content,
  events,
  ...run
}: PlannedRun & { content: string; events: readonly AgentEvent[] }): void {
  const { workspaceId, runId, plan } = run;
  if (plan.steps.length === 0) return;
  nonFatal({ warning: 'run observation failed (non-fatal)', fallback: undefined, runId }, () =>
    // One commit for what may be a thousand rows.
    getDb().transaction(() => {
      recordGeneratedCriterionObservations({ ...run, content, events });
      const calls = observeRunCorrelation({ workspaceId, runId, steps: plan.steps, events })?.calls;
      if (!calls) return;
      const { availableTools } = buildAvailableToolCatalog();
      const outputMap = calls.map((call) => entryOf(run, call, availableTools));
      for (const entry of outputMap) recordOutputMapEntry(entry);
      recordObservedPlanState({ ...run, calls, outputMap });
    }),
  );
}

function entryOf(
  { workspaceId, runId, plan }: PlannedRun,
  { call, verdict }: CorrelatedCall,
  tools: ToolCatalog,
): OutputMapEntry {
  const { tool: toolName, output, outputTruncated: truncated } = call;
  const step = plan.steps.find(({ id }) => id === verdict.stepId);
  // A step may be served by another tool than the one that it has pinned, whose hash is bound to differ.
  const definitionRef =
    step?.definitionRef?.definitionId === `tool:${toolName}` ? step.definitionRef : undefined;
  // A call that was cut off by a crash has no result, and must not pass for one that has succeeded.
  const outcome = call.hasResult ? call.outcome : 'error';
  return {
    workspaceId,
    runId,
    planId: plan.id,
    planVersion: plan.version,
    stepId: step?.id,
    callId: call.callId,
    callIndex: call.index,
    toolName,
    outputKey: step?.outputKey,
    correlation: verdict.status,
    outcome,
    ...classifyResult({ definitionRef, tool: tools.get(toolName), output, outcome, truncated }),
    shape: truncated || !call.hasResult ? call.outputShape : describeShape(output),
    substituted: call.substituted,
  };
}

/** For a run that starts again from its beginning: what it did the last time must not count as done. */
export function forgetObservedSteps(runId: string): void {
  for (const table of [runOutputMap, runPlanState, runPlanProgress]) {
    getDb().delete(table).where(eq(table.runId, runId)).run();
  }
}
