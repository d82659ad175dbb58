/*
 * Builds the short monthly summary of an agent or a room, and the longer report of an agent for a
 * chosen period. Each builder turns the period into a window, loads cost rows and runs for it, and
 * reduces them to figures. The moment that counts as now can be passed in, which fixes the window.
 */
import { timestamp } from '#main/db/index.ts';
import { armWindow, weekBuckets, type ArmPeriod, type TimeSpan } from './armWindow.ts';
import { loadCostRows } from './costRows.ts';
import { armJobStats, finishedCount, round2 } from './figures.ts';
import { type RoomOutcome, roomOutcomes } from './roomOutcomes.ts';
import { loadRooms } from './rooms.ts';
import { loadRuns, resolveRunRooms, type ReportedRun } from './runs.ts';

/** What an agent or a room cost and got done in this month so far. */
export interface ArmSummaryLine {
  label: string;
  costUsd: number;
  jobsStarted: number;
  jobsFinished: number;
  /**
   * Null for an agent, and for a room with nothing to count.
   */
  outcome: RoomOutcome | null;
  budgetUsd: number | null;
}

/**
 * Rounds once, after adding, so that the rounding of single rows cannot pile up.
 */
const costOf = (rows: readonly { cost: number }[]): number =>
  round2(rows.reduce((total, { cost }) => total + cost, 0));

const jobsOf = (runs: readonly ReportedRun[]) => ({
  jobsStarted: runs.length,
  jobsFinished: finishedCount(runs.map(({ status }) => status)),
});

export function buildAgentSummaryLine(
  workspaceId: string,
  agentId: string,
  now = new Date(),
): ArmSummaryLine {
  const window = armWindow('month', now);
  return {
    label: window.label,
    costUsd: costOf(loadCostRows(workspaceId, window, agentId)),
    ...jobsOf(runsOfAgent(workspaceId, window, agentId)),
    outcome: null,
    budgetUsd: null,
  };
}

/** Null when the program has no room. */
export function buildRoomSummaryLine(
  workspaceId: string,
  programId: string,
  now = new Date(),
): ArmSummaryLine | null {
  // Takes the first room of the program and gives up before any costs or runs are read.
  const room = [...loadRooms(workspaceId).values()].find((entry) => entry.programId === programId);
  if (!room) return null;
  const window = armWindow('month', now);
  const runs = loadRuns(workspaceId, window);
  // A run's own roomId may be empty although a request or responsibility ties it to a room, so
  // rooms are resolved for all runs before filtering.
  const roomOfRun = resolveRunRooms(workspaceId, runs);
  return {
    label: window.label,
    costUsd: costOf(loadCostRows(workspaceId, window).filter(({ roomId }) => roomId === room.id)),
    ...jobsOf(runs.filter(({ id }) => roomOfRun.get(id) === room.id)),
    outcome: roomOutcomes(workspaceId, window)(room),
    budgetUsd: room.budgetUsd,
  };
}

/** One agent's report, with what it cost in each week. */
export function buildAgentReport(workspaceId: string, agentId: string, period: ArmPeriod, now = new Date()) {
  // Costs are read once for the whole window and again for each week. Every figure is rounded by
  // itself, so the weeks may not add up exactly to costUsd.
  const window = armWindow(period, now);
  const { label, start, end } = window;
  return {
    range: { label, start, end },
    costUsd: costOf(loadCostRows(workspaceId, window, agentId)),
    ...armJobStats(runsOfAgent(workspaceId, window, agentId)),
    weekly: weekBuckets(window).map((week) => ({
      label: week.label,
      costUsd: costOf(
        loadCostRows(workspaceId, { start: timestamp(week.start), end: timestamp(week.end) }, agentId),
      ),
    })),
  };
}

/**
 * Loads all runs of the workspace in the window and picks out the agent's in memory.
 */
const runsOfAgent = (workspaceId: string, window: TimeSpan, agentId: string) =>
  loadRuns(workspaceId, window).filter((run) => run.agentId === agentId);
