/*
 * Estimates what a playbook will cost per run and per month from what testing its steps has cost.
 * The middle figure adds up the latest test costs and a planner overhead. The range comes from the
 * quartiles of the past test costs once there are enough of them. Database failures are logged and
 * do not stop the estimate, and a caveat tells the user when the figures rest on thin ground.
 */
import { inArray } from 'drizzle-orm';
import { getDb, llmUsage } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { CostEstimate } from '#shared/schemas/promoteReadiness.ts';
import type { SessionCadence } from '#shared/schemas/sessionRequirements.ts';
import { readStepRows } from '../steps/stepRows.ts';
import { cadenceToRunsPerMonth } from './cadence.ts';

const log = createLogger('cost-estimate');

const PLANNER_OVERHEAD_PER_STEP_USD = 0.005;
const ENOUGH_SAMPLES = 3;
const TOO_FEW_SAMPLES = 'Need 3+ rehearsals before cost percentiles stabilize.';
const NO_TELEMETRY = 'Some test runs no longer have backing telemetry — cost estimate may drift.';

type CostedStep = Pick<AuthoringStepStateRecord, 'lastTestCostUsd' | 'lastTestRunId'>;

/**
 * Interpolates between neighbours and needs ascending input. For 1, 2, 3, 4 and p = 0.25, the
 * position is 0.75, which gives 1 × 0.25 + 2 × 0.75 = 1.75. An empty list gives 0.
 */
function percentile(sorted: readonly number[], p: number): number {
  const position = (sorted.length - 1) * p;
  const fraction = position % 1;
  return (sorted[Math.floor(position)] ?? 0) * (1 - fraction) + (sorted[Math.ceil(position)] ?? 0) * fraction;
}

/**
 * Costs of 0 are left out, so that steps without a recorded cost do not pull the range down.
 */
const ascending = (costs: number[]): number[] => costs.filter((cost) => cost > 0).toSorted((a, b) => a - b);

function readSamples(sessionId: string): number[] {
  try {
    // The histories of all steps go into one pool, so a sample is the cost of one step's test and
    // not of a whole run.
    const history = readStepRows(getDb(), sessionId).flatMap((row) => row.testCostHistoryJson ?? []);
    return ascending(history.map(({ costUsd }) => costUsd));
  } catch (err) {
    log.warn({ err, sessionId }, 'cost-history lookup failed (non-fatal)');
    return [];
  }
}

function lacksTelemetry(steps: readonly CostedStep[]): boolean {
  // Several steps may share a test run, so the ids are made distinct to be comparable with the
  // distinct rows counted below.
  const runIds = new Set(steps.flatMap((step) => (step.lastTestCostUsd > 0 && step.lastTestRunId) || []));
  if (runIds.size === 0) return false;
  try {
    const { runId } = llmUsage;
    const backed = getDb()
      .selectDistinct({ runId })
      .from(llmUsage)
      .where(inArray(runId, [...runIds]))
      .all();
    return backed.length < runIds.size;
  } catch (err) {
    log.warn({ err }, 'cost drift check failed (non-fatal)');
    return false;
  }
}

/** What a run and a month of runs will cost, going by what the tests of the steps have cost. */
export function computeCostEstimate(
  sessionId: string,
  steps: readonly CostedStep[],
  cadence: SessionCadence | undefined,
): CostEstimate {
  const costs = ascending(steps.map(({ lastTestCostUsd }) => lastTestCostUsd));
  // Once any step has a cost, the overhead covers all steps, tested or not. With no costs at all,
  // the estimate stays at 0.
  const overhead = costs.length > 0 ? PLANNER_OVERHEAD_PER_STEP_USD * steps.length : 0;
  const perRunUsd = costs.reduce((sum, cost) => sum + cost, overhead);
  const samples = readSamples(sessionId);
  const hasSamples = samples.length >= ENOUGH_SAMPLES;
  // With too few samples, the cheapest and the dearest of the latest costs stand in for the
  // quartiles.
  const low = hasSamples ? percentile(samples, 0.25) : (costs[0] ?? 0);
  const high = hasSamples ? percentile(samples, 0.75) : (costs.at(-1) ?? 0);
  const runsPerMonth = cadenceToRunsPerMonth(cadence);
  // Missing telemetry goes before too few samples, as only one caveat is shown.
  const caveat = lacksTelemetry(steps) ? NO_TELEMETRY : !hasSamples && TOO_FEW_SAMPLES;
  // Three steps costing 0.01, 0.02 and 0.03 have an overhead of 0.015 and cost 0.075 a run.
  // Without enough samples, the range is 0.03 + 0.0075 = 0.0375 to 0.09 + 0.0225 = 0.1125. High
  // confidence takes three steps with a cost and no caveat.
  return {
    perRunUsd,
    perRunUsdLow: low * steps.length + overhead / 2,
    perRunUsdHigh: high * steps.length + overhead * 1.5,
    runsPerMonth,
    monthlyUsd: perRunUsd * runsPerMonth,
    confidence: !caveat && costs.length >= ENOUGH_SAMPLES ? 'high' : 'low',
    ...(caveat && { caveat }),
  };
}
