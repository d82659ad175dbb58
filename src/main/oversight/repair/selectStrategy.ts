/*
 * Chooses what to do about a classified failure. `selectStrategy` asks three sources in turn, and
 * the first with an answer wins: the tool's contract, the learnings of the workspace, then a fixed
 * table that has an entry for every failure class and so cannot come back empty. An automatic
 * strategy is held back when the tool is not idempotent, though the table makes exceptions where a
 * repeat does no harm. Earlier attempts come in with the query, and only the table counts them.
 */
import type { StrategySource } from '#shared/schemas/repairEvent.ts';
import {
  CONSEQUENTIAL_SIDE_EFFECTS,
  isReadOnlySideEffect,
  type FailureClass,
  type RepairMode,
} from '#shared/schemas/toolContract.ts';
import type { RepairContract } from './classifyFailure.ts';

const LEARNING_MIN_SAMPLE_SIZE = 5;
const LEARNING_MIN_SUCCESS_RATE = 0.8;
const DEFAULT_CONTRACT_ATTEMPTS = 3;

interface Strategy {
  mode: RepairMode;
  strategy: string;
}

export interface StrategySelection extends Strategy {
  source: StrategySource;
  /** Whoever selects keeps to it: the contract's strategy and a learned one are selected again and again. */
  maxAttempts: number;
  backoffMs?: number | undefined;
  userPrompt?: string | undefined;
  fallbackToolName?: string | undefined;
}

interface WorkspaceLearning extends Strategy {
  failureClass: FailureClass;
  successRate: number;
  sampleCount: number;
}

export interface StrategyQuery {
  failureClass: FailureClass;
  toolContract?: RepairContract | undefined;
  failureMode?: string | undefined;
  workspaceLearnings?: readonly WorkspaceLearning[] | undefined;
  priorAttempts?: readonly Strategy[] | undefined;
}

const byDefault = (mode: RepairMode, strategy: string, maxAttempts: number): StrategySelection => ({
  mode,
  strategy,
  maxAttempts,
  source: 'taxonomy_default',
});
const retry = (backoffMs: number) => ({ ...byDefault('auto', 'retry_with_backoff', 3), backoffMs });
/**
 * Nothing comes after the user, so this is given a limit that is never reached.
 */
export const ESCALATE = byDefault('escalate', 'escalate_to_user', Number.MAX_SAFE_INTEGER);
export const REPLAN = byDefault('replan', 'replan_step', 1);

const TAXONOMY: Record<FailureClass, { first: StrategySelection; escalation: StrategySelection }> = {
  auth: { first: byDefault('assisted', 'ask_user_to_reauth', 1), escalation: ESCALATE },
  rate_limit: { first: retry(2000), escalation: ESCALATE },
  data: { first: byDefault('assisted', 'ask_user_for_dataset', 1), escalation: ESCALATE },
  llm: { first: byDefault('auto', 'reprompt', 2), escalation: REPLAN },
  api: { first: retry(1000), escalation: ESCALATE },
  logic: { first: REPLAN, escalation: ESCALATE },
};

/** Only what can be repeated is repeated without anybody being asked. */
export const isStrategySafe = (mode: RepairMode, toolContract?: RepairContract): boolean =>
  mode !== 'auto' || !toolContract || toolContract.isIdempotent;

/**
 * Mode and name must both agree, but the attempts need not follow each other: back-off, reprompt,
 * back-off counts as two back-offs.
 */
export const countAttempts = (attempts: readonly Strategy[], { mode, strategy }: Strategy): number =>
  attempts.filter((attempt) => attempt.mode === mode && attempt.strategy === strategy).length;

/** What the tool says of itself, else what has worked in this workspace, else what suits the class. */
export const selectStrategy = (query: StrategyQuery): StrategySelection =>
  fromContract(query) ?? fromLearnings(query) ?? fromTaxonomy(query);

function fromContract({ toolContract, failureMode }: StrategyQuery): StrategySelection | undefined {
  const entry = toolContract?.repairStrategies?.find((known) => known.failureMode === failureMode);
  // A refusal here does not escalate; it passes the question on to the learnings and then to the
  // table.
  if (!entry || !isStrategySafe(entry.mode, toolContract)) return undefined;
  const { mode, strategy, maxAttempts = DEFAULT_CONTRACT_ATTEMPTS } = entry;
  const { backoffMs, userPrompt, fallbackToolName } = entry;
  return { mode, strategy, source: 'tool_contract', maxAttempts, backoffMs, userPrompt, fallbackToolName };
}

function fromLearnings(query: StrategyQuery): StrategySelection | undefined {
  // Sorting is stable, so of two learnings with equal rates the one given first wins. When none
  // passes the filter, `best` is undefined and the table decides.
  const [best] = (query.workspaceLearnings ?? [])
    .filter(
      ({ failureClass, sampleCount, successRate, mode }) =>
        failureClass === query.failureClass &&
        sampleCount >= LEARNING_MIN_SAMPLE_SIZE &&
        successRate >= LEARNING_MIN_SUCCESS_RATE &&
        isStrategySafe(mode, query.toolContract),
    )
    .toSorted((a, b) => b.successRate - a.successRate);
  return best && { mode: best.mode, strategy: best.strategy, source: 'workspace_learning', maxAttempts: 1 };
}

function fromTaxonomy({ failureClass, toolContract, priorAttempts = [] }: StrategyQuery): StrategySelection {
  const { first, escalation } = TAXONOMY[failureClass];
  // Without a contract nothing speaks against the first strategy. With one, an automatic strategy
  // for a tool that is not idempotent has to pass `isHarmlessAgain`.
  const isAllowed =
    !toolContract || isStrategySafe(first.mode, toolContract) || isHarmlessAgain(failureClass, toolContract);
  // Only the first strategy is counted; the escalation is given however often it was tried. For
  // llm, two reprompts reach the limit of 2, so the answer is a new plan. The copy keeps callers
  // from changing the shared table.
  return { ...(isAllowed && countAttempts(priorAttempts, first) < first.maxAttempts ? first : escalation) };
}

/** A write that timed out, or whose answer could not be read, may have happened all the same. */
function isHarmlessAgain(failureClass: FailureClass, { sideEffects }: RepairContract): boolean {
  // The service has turned the call away.
  if (failureClass === 'rate_limit') return true;
  // After an unreadable answer only consequential side effects forbid a repeat. The line below is
  // stricter and demands a tool that only reads.
  if (failureClass === 'llm') return !CONSEQUENTIAL_SIDE_EFFECTS.includes(sideEffects);
  return isReadOnlySideEffect(sideEffects);
}
