import { and, eq, gte, inArray } from 'drizzle-orm';
import { feedDecisions, getDb, rowCount, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { HOME_ORIGIN } from '#shared/home/index.ts';
import { WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';

const WINDOW_MS = 7 * 24 * 3_600_000;
/** Where the owner decides on cards; what is logged elsewhere names no place. */
const DECISION_SURFACES: ReadonlySet<string | null> = new Set([HOME_ORIGIN, 'room']);

export interface DecisionStats {
  since: string;
  decisions: number;
  /** Counted now. */
  stillOpen: number;
  clearanceRate: number | null;
  medianAgeAtDecisionMs: number | null;
  /** Among the decisions with a recommendation: how many went against it. */
  overrideRate: number | null;
  recommendationsShown: number;
  fromStack: number;
}

/** How the owner keeps up with what waits for them. */
export function decisionStats(workspaceId: string, since = timestamp(Date.now() - WINDOW_MS)): DecisionStats {
  const db = getDb();
  const { actionTaken, recommendedActionId, ageAtDecisionMs, origin } = feedDecisions;
  const decided = db
    .select({ actionTaken, recommendedActionId, ageAtDecisionMs, origin })
    .from(feedDecisions)
    .where(and(eq(feedDecisions.workspaceId, workspaceId), gte(feedDecisions.createdAt, since)))
    .all();
  const ages = decided.flatMap((decision) => decision.ageAtDecisionMs ?? []).toSorted((a, b) => a - b);
  const recommended = decided.filter((decision) => decision.recommendedActionId !== null);
  const stillOpen = countOpen(workspaceId);
  const all = decided.length + stillOpen;
  return {
    since,
    decisions: decided.length,
    stillOpen,
    clearanceRate: all > 0 ? decided.length / all : null,
    medianAgeAtDecisionMs: ages[Math.floor(ages.length / 2)] ?? null,
    overrideRate:
      recommended.length > 0
        ? recommended.filter((decision) => decision.actionTaken !== decision.recommendedActionId).length /
          recommended.length
        : null,
    recommendationsShown: recommended.length,
    fromStack: decided.filter((decision) => DECISION_SURFACES.has(decision.origin)).length,
  };
}

/** Also what has no card: a to-do that was only suggested, a trial run. */
const countOpen = (workspaceId: string): number =>
  rowCount(
    todos,
    and(
      eq(todos.workspaceId, workspaceId),
      eq(todos.assigneeType, 'human'),
      inArray(todos.status, ['pending', 'in_progress']),
    ),
  ) +
  rowCount(
    workflowRuns,
    and(eq(workflowRuns.workspaceId, workspaceId), inArray(workflowRuns.status, [...WAITING_RUN_STATUSES])),
  );
