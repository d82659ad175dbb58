/*
 * Builds the start screen of a workspace from its latest runs, overdue to-dos, contents and
 * clicks. All of it is gathered once into a context, from which the maturity, the attention items
 * and the order of the actions are derived without further queries. An empty workspace gets fixed
 * first steps instead of the actions sorted by clicks.
 */
import { desc, eq, lt, ne, notInArray } from 'drizzle-orm';
import { getDb, playbooks, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { countRows, hasRow } from '#main/lib/index.ts';
import type { AttentionItem, Homepage, QuickAction } from '#shared/homepage.ts';
import { localDate } from '#shared/localDate.ts';
import { hasDocument, hasOwnAgent, isListedIn, listOwnConnections } from '../workspaceDigest.ts';
import { loadRecentClicks } from './clicks.ts';
import { EVERYDAY_ACTIONS, FIRST_STEPS } from './quickActions.ts';

/**
 * Pending and failed runs are looked for among these few only, so an older waiting run is not
 * counted.
 */
const RECENT_RUNS = 5;
const ACTIVE_WITHIN_MS = 7 * 24 * 60 * 60 * 1000;

/** What an empty chat offers: what needs the owner, and things to begin with. */
export function getHomePayload(workspaceId: string): Homepage {
  const context = gatherContext(workspaceId);
  const maturity = detectMaturity(context);
  return {
    maturity,
    attention: buildAttention(context),
    actions: maturity === 'empty' ? [...FIRST_STEPS] : buildActions(context),
    generatedAt: timestamp(),
  };
}

/** How many accepted to-dos were due before the owner's today. */
export const getOverdueTodos = (workspaceId: string): number =>
  countRows(
    todos,
    eq(todos.workspaceId, workspaceId),
    eq(todos.accepted, true),
    ne(todos.dueDate, ''),
    lt(todos.dueDate, localDate(new Date())),
    notInArray(todos.status, ['done', 'cancelled']),
  );

function gatherContext(workspaceId: string) {
  const runs = getDb()
    .select({ status: workflowRuns.status, startTime: workflowRuns.startTime })
    .from(workflowRuns)
    .where(eq(workflowRuns.workspaceId, workspaceId))
    .orderBy(desc(workflowRuns.startTime))
    .limit(RECENT_RUNS)
    .all();
  // The checks for contents stop at the first that holds, so the later ones are often not run.
  return {
    runs,
    pendingCount: runs.filter(({ status }) => status === 'awaiting_approval' || status === 'awaiting_input')
      .length,
    overdueCount: getOverdueTodos(workspaceId),
    hasAnything:
      hasOwnAgent(workspaceId) ||
      hasRow(playbooks, ...isListedIn(workspaceId)) ||
      hasDocument(workspaceId) ||
      listOwnConnections().some(({ status }) => status === 'connected'),
    clicks: loadRecentClicks(workspaceId),
  };
}

type LaunchContext = ReturnType<typeof gatherContext>;

/**
 * Active needs both a run within seven days and something that waits: a run yesterday with one
 * overdue to-do is active, the same run with nothing waiting is growing.
 */
function detectMaturity({
  hasAnything,
  runs,
  pendingCount,
  overdueCount,
}: LaunchContext): Homepage['maturity'] {
  if (!hasAnything) return 'empty';
  const ranLately = runs.some(({ startTime }) => Date.parse(startTime) > Date.now() - ACTIVE_WITHIN_MS);
  return ranLately && pendingCount + overdueCount > 0 ? 'active' : 'growing';
}

function buildAttention({ runs, pendingCount, overdueCount }: LaunchContext): AttentionItem[] {
  // Becomes 0 or 1, however many of the runs failed.
  const failed = Number(runs.some(({ status }) => status === 'failed'));
  return [
    { id: 'att-pending', icon: 'Clock', label: 'Pending runs', count: pendingCount, href: '/operations' },
    { id: 'att-failed', icon: 'AlertCircle', label: 'Failed run', count: failed, href: '/jobs?tab=runs' },
    { id: 'att-overdue', icon: 'ListChecks', label: 'Overdue tasks', count: overdueCount, href: '/tasks' },
  ].filter(({ count }) => count > 0);
}

function buildActions({ clicks, pendingCount }: LaunchContext): QuickAction[] {
  const clicksOn = ({ category }: QuickAction) =>
    clicks.filter((click) => click.category === category).length;
  // Returns a copy with the badge, since the actions are shared by all calls and must not keep a
  // count.
  const withBadge = (action: QuickAction): QuickAction =>
    action.behavior.kind === 'playbook_picker' && pendingCount > 0
      ? { ...action, badge: pendingCount }
      : action;
  // Sorts a new array and leaves the shared list as it is. Actions with equally many clicks keep
  // their given order, so without clicks nothing moves.
  return EVERYDAY_ACTIONS.map(withBadge).toSorted((a, b) => clicksOn(b) - clicksOn(a));
}
