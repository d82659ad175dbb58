import { and, asc, eq, isNull } from 'drizzle-orm';
import { getDb, runPlanState, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { recordContractEvent } from '../contractLedger.ts';
import { nonFatal } from '../nonFatal.ts';
import type { ObservedStep, PlannedRun } from '../observedPlan.ts';
import type { CorrelatedCall } from './observeRunCorrelation.ts';
import { projectObservedCompleteness, type OutputMapEntry, type StepCompleteness } from './outputMap.ts';
import { collectRunCalls, hasSucceeded } from './runCalls.ts';
import { RunCorrelator } from './RunCorrelator.ts';

const log = createLogger('run-observation');

const MAX_CONTRADICTIONS_LISTED = 10;

/** Where a compiled step stands by the evidence, whatever the agent says of it. */
export type PlanStateRow = typeof runPlanState.$inferSelect;
type PlanStateEntry = Omit<typeof runPlanState.$inferInsert, 'entryId' | 'createdAt' | 'runDeletedAt'>;

/** In the order of the plan; nothing of a deleted run. Never fails. */
export const listPlanStateForRun = (runId: string): PlanStateRow[] =>
  nonFatal({ warning: 'plan-state read failed (non-fatal)', fallback: [], runId }, () =>
    getDb()
      .select()
      .from(runPlanState)
      .where(and(eq(runPlanState.runId, runId), isNull(runPlanState.runDeletedAt)))
      .orderBy(asc(runPlanState.stepIndex))
      .all(),
  );

/** Replaces the rows of one run, but never final ones by provisional ones. Answers how many were written. */
function recordRunPlanState(entries: readonly PlanStateEntry[]): number {
  const runId = entries[0]?.runId;
  if (runId === undefined) return 0;
  const ofRun = eq(runPlanState.runId, runId);
  return nonFatal({ warning: 'plan-state write failed (non-fatal)', fallback: 0, runId }, () =>
    getDb().transaction((tx) => {
      if (entries.some(({ provisional }) => provisional)) {
        const isFinal = and(ofRun, eq(runPlanState.provisional, false));
        if (tx.select({ id: runPlanState.entryId }).from(runPlanState).where(isFinal).get()) return 0;
      }
      const createdAt = timestamp();
      tx.delete(runPlanState).where(ofRun).run();
      const rows = entries.map((entry) => ({ ...entry, entryId: generateId(), createdAt }));
      return tx.insert(runPlanState).values(rows).run().changes;
    }),
  );
}

type StepStates = ReadonlyMap<string, Omit<StepCompleteness, 'stepId'>>;

/** One for each step of the plan, also for those that no call has served. */
const entriesOf = ({ workspaceId, runId, plan }: PlannedRun, states: StepStates, provisional: boolean) =>
  plan.steps.map(
    ({ id, toolName, outputKey, optional, riskLevel, approvalRequired }, stepIndex): PlanStateEntry => ({
      workspaceId,
      runId,
      planId: plan.id,
      planVersion: plan.version,
      stepId: id,
      stepIndex,
      toolName,
      outputKey,
      optional: optional === true,
      riskLevel,
      approvalRequired: approvalRequired === true,
      state: 'unobserved',
      ...states.get(id),
      provisional,
    }),
  );

/** What the trace so far shows beyond doubt: only a step's own tool counts, and a success is never taken back. */
function projectProvisionalStates(steps: readonly ObservedStep[], trace: readonly AgentEvent[]): StepStates {
  const correlator = new RunCorrelator(steps.map(({ id, toolName }) => ({ id, toolName })));
  const states = new Map<string, { state: 'observed' | 'failed'; callIndex: number }>();
  for (const call of collectRunCalls(trace)) {
    const { stepId } = correlator.correlate({ toolName: call.tool });
    // A resumed run would be told that it has done what was only begun.
    if (stepId === undefined || !call.hasResult) continue;
    const state = hasSucceeded(call) ? 'observed' : 'failed';
    if (state === 'failed' && states.get(stepId)?.state === 'observed') continue;
    states.set(stepId, { state, callIndex: call.index });
  }
  return states;
}

/** Keeps on record what a run has done so far, for the case that it is interrupted. `flush` never fails. */
export function createProvisionalPlanStateWriter(run: PlannedRun): {
  /** Answers how many rows were written: none when nothing has changed. */
  flush(trace: readonly AgentEvent[]): number;
} {
  let stored: string | undefined;
  const write = (trace: readonly AgentEvent[]): number => {
    if (run.plan.steps.length === 0) return 0;
    const states = projectProvisionalStates(run.plan.steps, trace);
    const current = JSON.stringify([...states]);
    if (current === stored) return 0;
    const written = recordRunPlanState(entriesOf(run, states, true));
    if (written > 0) stored = current;
    return written;
  };
  const failure = { warning: 'provisional plan state failed (non-fatal)', fallback: 0, runId: run.runId };
  return { flush: (trace) => nonFatal(failure, () => write(trace)) };
}

/** The final state of a completed run, in place of the provisional one. Never fails. */
export function recordObservedPlanState({
  calls,
  outputMap,
  ...run
}: PlannedRun & { calls: readonly CorrelatedCall[]; outputMap?: readonly OutputMapEntry[] }): number {
  const { workspaceId, runId, plan } = run;
  if (plan.steps.length === 0) return 0;
  return nonFatal({ warning: 'plan-state observation failed (non-fatal)', fallback: 0, runId }, () => {
    const ambiguous = new Set(
      calls.flatMap(({ verdict }) => (verdict.status === 'ambiguous' ? verdict.candidateStepIds : [])),
    );
    const stepIds = plan.steps.map(({ id }) => id);
    const states = projectObservedCompleteness(runId, stepIds, ambiguous, outputMap);
    const entries = entriesOf(run, new Map(states.map((state) => [state.stepId, state])), false);
    recordPlanStateParity(workspaceId, runId, entries);
    const written = recordRunPlanState(entries);
    log.info({ runId, steps: stepIds.length, written }, 'The state of the plan was recorded');
    return written;
  });
}

/** How well the provisional rows, which a resumed run goes by, have foretold the final ones. */
function recordPlanStateParity(workspaceId: string, runId: string, entries: readonly PlanStateEntry[]): void {
  const provisional = listPlanStateForRun(runId).filter((row) => row.provisional);
  if (provisional.length === 0) return;
  const actual = new Map(entries.map(({ stepId, state }) => [stepId, state]));
  const claims = provisional.filter(({ state }) => state === 'observed' || state === 'failed');
  const contradictions = claims
    .filter(({ stepId, state }) => actual.get(stepId) !== state)
    .map(({ stepId, state }) => `${stepId}: provisional=${state} actual=${actual.get(stepId) ?? 'absent'}`);
  const foreseen = new Set(claims.flatMap(({ stepId, state }) => (state === 'observed' ? stepId : [])));
  recordContractEvent({
    workspaceId,
    runId,
    kind: 'plan_state_parity',
    mode: 'log_only',
    reasonCode: contradictions.length === 0 ? 'agreed' : 'contradicted',
    detail: {
      agreed: claims.length - contradictions.length,
      contradicted: contradictions.length,
      missed: entries.filter(({ stepId, state }) => state === 'observed' && !foreseen.has(stepId)).length,
      steps: entries.length,
      contradictions: contradictions.slice(0, MAX_CONTRADICTIONS_LISTED),
    },
  });
}
