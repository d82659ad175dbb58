import type { AgentIdentity } from './agentIdentity.ts';
import { armJobStats, changePct, pct, round2, type JobStats } from './figures.ts';
import type { ReportedRun } from './runs.ts';

/** What one agent did within one group. */
export interface AgentUsage {
  agentId: string;
  cost: number;
  prevCost: number;
  /** Dollars for each day of the window. */
  daily: number[];
  runs: ReportedRun[];
  /** Of the span before the window, for comparison. */
  previousRuns: ReportedRun[];
  asked: number;
}

export interface ArmAgentRow extends AgentIdentity, JobStats {
  agentId: string;
  costUsd: number;
  asked: number;
  /** What its runs made, in words. */
  producedLabel: string | null;
  /** Dollars for each day. */
  trend: number[];
  /** Against the span before, in percent; null when there is nothing to compare with. */
  changePct: number | null;
  /** A warning for the owner. */
  flag: string | null;
}

/** Fewer runs say nothing about how reliably an agent works. */
const MIN_RUNS_TO_COMPARE = 3;
const NOTABLE_DROP = 5;

export function armAgentRow(usage: AgentUsage, identity: AgentIdentity, documents: number): ArmAgentRow {
  const { agentId, cost, prevCost, daily, runs, previousRuns, asked } = usage;
  return {
    agentId,
    ...identity,
    costUsd: round2(cost),
    ...armJobStats(runs),
    asked,
    producedLabel:
      documents > 0 ? `${documents} ${documents === 1 ? 'document' : 'documents'} created` : null,
    trend: daily.map(round2),
    changePct: changePct(cost, prevCost),
    flag: cleanFinishFlag(runs, previousRuns),
  };
}

function cleanFinishFlag(runs: ReportedRun[], previousRuns: ReportedRun[]): string | null {
  const cleanNow = cleanShare(runs);
  const cleanBefore = cleanShare(previousRuns);
  if (cleanNow === null || cleanBefore === null || cleanBefore - cleanNow < NOTABLE_DROP) return null;
  return `Finished cleanly ${cleanNow}%, down from ${cleanBefore}%`;
}

function cleanShare(runs: ReportedRun[]): number | null {
  const { jobsClean, jobsStarted } = armJobStats(runs);
  return jobsStarted < MIN_RUNS_TO_COMPARE ? null : pct(jobsClean, jobsStarted);
}
