/*
 * Turns a classified failure and a selected strategy into one repair event. `propose` runs
 * classification and selection itself and stops there, while `execute` expects both to be done
 * already and hands the attempt to `dispatch`, which looks up the strategy's name and calls the
 * operation that the caller injected. Both start from `beginEvent`, so a proposal and an executed
 * attempt share their core fields, and an outcome is added only once the operation has settled.
 * The engine keeps no state between calls: counting attempts and remembering earlier ones is left
 * to the caller.
 */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { RepairEvent, RepairOutcome } from '#shared/schemas/repairEvent.ts';
import { classifyFailure, type FailureClassification, type FailureSignal } from './classifyFailure.ts';
import { insertRepairEvent } from './repairEventStore.ts';
import { isStrategySafe, selectStrategy, type StrategySelection } from './selectStrategy.ts';

const log = createLogger('repair-engine');

export interface RepairAttempt {
  runId: string;
  stepId: string;
  /** From 1; the caller counts. */
  attemptNumber: number;
  classification: FailureClassification;
  failure: FailureSignal;
  selection: StrategySelection;
}

export interface StrategyResult {
  outcome: RepairOutcome;
  /**
   * Stays out of the event: `execute` takes over only the outcome, the prompt and the patch.
   */
  reason?: string;
  userPrompt?: string;
  patchedStepJson?: Record<string, unknown>;
}

export type StrategyOperation = (attempt: RepairAttempt) => Promise<StrategyResult>;

/** What the caller is able to do. A strategy that it has no operation for goes to the owner. */
export interface StrategyImplementations {
  runRetry?: StrategyOperation | undefined;
  runRetryWithBackoff?: StrategyOperation | undefined;
  runReprompt?: StrategyOperation | undefined;
  runReauth?: StrategyOperation | undefined;
  runAdjustParams?: StrategyOperation | undefined;
  runReplanStep?: StrategyOperation | undefined;
  runEscalate?: StrategyOperation | undefined;
}

/**
 * Several strategies may share one operation, and the second entry is the wording for the reason
 * given when that operation is absent. `fallback_query`, for example, runs `runAdjustParams`, but
 * without it the reason reads "no fallback_query implementation provided".
 */
const OPERATIONS = new Map<string, [operation: keyof StrategyImplementations, whenMissing: string]>([
  ['retry', ['runRetry', 'retry']],
  ['retry_with_backoff', ['runRetryWithBackoff', 'retry-with-backoff']],
  ['reprompt', ['runReprompt', 'reprompt']],
  ['reauth', ['runReauth', 'reauth']],
  ['ask_user_to_reauth', ['runReauth', 'reauth']],
  ['adjust_params', ['runAdjustParams', 'adjust_params']],
  ['fallback_query', ['runAdjustParams', 'fallback_query']],
  ['replan_step', ['runReplanStep', 'replan']],
  ['replan_subgraph', ['runReplanStep', 'replan']],
  ['escalate_to_user', ['runEscalate', 'escalate']],
  ['ask_user_for_input', ['runEscalate', 'escalate']],
  ['ask_user_for_dataset', ['runEscalate', 'escalate']],
]);

/** Says what kind of failure it is and what to try, and keeps the record. It never retries, waits or asks itself. */
export class RepairEngine {
  readonly classify = classifyFailure;
  readonly selectStrategy = selectStrategy;
  readonly isStrategySafe = isStrategySafe;

  /** What would be tried first. Nothing is done or stored. */
  propose(failed: Pick<RepairAttempt, 'runId' | 'stepId' | 'failure'>): RepairEvent[] {
    const classification = classifyFailure(failed.failure);
    const selection = selectStrategy({
      failureClass: classification.failureClass,
      toolContract: failed.failure.toolContract,
      failureMode: classification.matchedFailureMode,
    });
    // The number is fixed at 1 because a proposal looks at no earlier attempts.
    const event = beginEvent({ ...failed, attemptNumber: 1, classification, selection });
    // Here the prompt comes from the selection, since no operation runs that could return one; in
    // `execute` it comes from the operation's result.
    return [{ ...event, userPrompt: selection.userPrompt }];
  }

  /** Fails neither with the strategy nor with the store. */
  async execute(
    attempt: RepairAttempt,
    { strategies, persist }: { strategies: StrategyImplementations; persist: boolean },
  ): Promise<RepairEvent> {
    // Begun before the dispatch, so that `startedAt` precedes any wait inside the operation and
    // the id is there for the log lines.
    const begun = beginEvent(attempt);
    const { runId, stepId, strategy, eventId } = begun;
    let result: StrategyResult;
    try {
      result = await dispatch(attempt, strategies);
      log.debug({ runId, stepId, strategy, outcome: result.outcome }, 'repair strategy completed');
    } catch (err) {
      log.warn({ err, runId, stepId, strategy }, 'repair strategy threw — recording still_failing');
      // An operation that rejects, such as a backoff wait ended by its abort signal, still yields
      // an event with an outcome.
      result = { outcome: 'still_failing' };
    }
    const { outcome, userPrompt, patchedStepJson: patchedStep } = result;
    const event = { ...begun, outcome, outcomeAt: timestamp(), userPrompt, patchedStep };
    // A separate `try`, so that a store error can't change the outcome already reached. The event
    // is returned either way, and its id may then have no stored row.
    try {
      if (persist) insertRepairEvent(event, { toolName: attempt.failure.toolName });
    } catch (err) {
      log.warn(
        { err, runId, stepId, eventId },
        'failed to persist RepairEvent (non-fatal — chain continues)',
      );
    }
    return event;
  }
}

export const repairEngine = new RepairEngine();

function beginEvent(attempt: RepairAttempt): RepairEvent {
  const { runId, stepId, attemptNumber, classification, failure, selection } = attempt;
  return {
    eventId: generateId(),
    runId,
    stepId,
    attemptNumber,
    failureClass: classification.failureClass,
    failureReason: failure.errorMessage,
    failureMode: classification.matchedFailureMode,
    mode: selection.mode,
    strategy: selection.strategy,
    strategySource: selection.source,
    startedAt: timestamp(),
  };
}

async function dispatch(
  attempt: RepairAttempt,
  strategies: StrategyImplementations,
): Promise<StrategyResult> {
  const { strategy } = attempt.selection;
  const known = OPERATIONS.get(strategy);
  if (!known) return { outcome: 'still_failing', reason: `unknown strategy ${strategy}` };
  const [name, whenMissing] = known;
  // An operation that is present but undefined counts as missing: `replan_step` without an advisor
  // ends as `escalated`, whereas a name that the table doesn't know ends as `still_failing`.
  const operation = strategies[name];
  if (operation) return operation(attempt);
  const reason = `no ${whenMissing} implementation provided`;
  log.debug(
    { runId: attempt.runId, strategy, reason },
    'no strategy implementation injected — defaulting to escalate',
  );
  return { outcome: 'escalated', reason };
}
