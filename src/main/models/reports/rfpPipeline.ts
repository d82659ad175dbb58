/*
 * Counts how far a workspace's bid opportunities came within a span of time, in the form of a
 * room's outcome. The opportunities are read once, and small counting helpers then test them for
 * one line after another.
 */
import { eq } from 'drizzle-orm';
import { getDb, rfpOpportunities } from '#main/db/index.ts';
import { inWindow, type TimeSpan } from './armWindow.ts';
import type { RoomOutcome } from './RoomOutcome.ts';

/**
 * The query has no date filter because the lines look at different dates: creation, stage changes,
 * decision and result. An opportunity can therefore be in the bid line for March while its
 * qualification belongs to February.
 */
export function rfpPipeline(workspaceId: string, span: TimeSpan): RoomOutcome {
  const opportunities = getDb()
    .select({
      createdAt: rfpOpportunities.createdAt,
      stageHistory: rfpOpportunities.stageHistory,
      bidDecision: rfpOpportunities.bidDecision,
      bidDecidedAt: rfpOpportunities.bidDecidedAt,
      outcome: rfpOpportunities.outcome,
      outcomeAt: rfpOpportunities.outcomeAt,
    })
    .from(rfpOpportunities)
    .where(eq(rfpOpportunities.workspaceId, workspaceId))
    .all();
  const countOf = (matches: (opportunity: (typeof opportunities)[number]) => boolean) =>
    opportunities.filter(matches).length;
  // An opportunity counts once however often it reached the stage in the span. A missing history
  // is taken as empty, and empty entries are skipped.
  const reached = (stage: string) =>
    countOf(({ stageHistory }) =>
      (stageHistory ?? []).some((entry) => entry?.to === stage && inWindow(entry.at, span)),
    );
  const decided = (decision: string) =>
    countOf((row) => row.bidDecision === decision && inWindow(row.bidDecidedAt, span));

  // The bids serve both as the used figure and as a line, so the two agree.
  const bids = decided('bid');
  const submitted = reached('submitted');
  return {
    used: bids,
    usedLabel: submitted > 0 ? `bids decided, ${submitted} submitted` : 'bids decided',
    lines: [
      { label: 'Found', count: countOf(({ createdAt }) => inWindow(createdAt, span)) },
      { label: 'Qualified', count: reached('qualified') },
      { label: 'You decided to bid', count: bids },
      { label: 'You passed on', count: decided('no_bid') },
      { label: 'Submitted', count: submitted },
      { label: 'Won', count: countOf((row) => row.outcome === 'won' && inWindow(row.outcomeAt, span)) },
    ],
  };
}
