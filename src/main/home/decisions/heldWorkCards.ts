/** What keeps work from going on by itself: one card for each cause, with all that waits for it. */
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { listHeldWork, type HeldWork } from '#main/lib/index.ts';
import { withinBudget } from '#main/models/index.ts';
import { rankFor, type DecisionCard } from '#shared/feed/index.ts';
import { remedyOf, type HoldCause } from '#shared/heldWork.ts';
import { missedWorkCards } from './missedWorkCards.ts';
import { nameOfWork, roomOf } from './workNames.ts';

const MAX_NAMED = 3;

/** A service that is back by then is no news. */
const SHORT_OUTAGE_MS = 15 * 60_000;

/** `failures` has a card that starts the work again. */
export function heldWorkCards(workspaceId: string, now: number): DecisionCard[] {
  const all = listHeldWork(workspaceId);
  const held = all.filter(
    ({ cause, since }) =>
      cause !== 'failures' &&
      cause !== 'missed' &&
      (cause !== 'service' || now - Date.parse(since) > SHORT_OUTAGE_MS),
  );
  const byCause = Map.groupBy(held, ({ cause, causeId, workId }) =>
    // What else is missing is missing to one piece of work.
    cause === 'missing' ? `missing:${workId}` : `${cause}:${causeId}`,
  );
  const cards = [
    ...[...byCause].map(([key, works]) => cardOf(workspaceId, key, works, now)),
    ...missedWorkCards(workspaceId, all, now),
  ];
  // Also while no schedule waits for it: chats and runs feel it first.
  const isBudgetTold = held.some(({ cause }) => cause === 'budget');
  return isBudgetTold || withinBudget(workspaceId)
    ? cards
    : [...cards, cardFor(workspaceId, { key: 'budget:', cause: 'budget', causeId: '' }, null, now)];
}

function cardOf(workspaceId: string, key: string, works: HeldWork[], now: number): DecisionCard {
  const [first] = works;
  const { cause = 'missing', causeId = '', reason = '', since } = first ?? {};
  const names = [...new Set(works.map((work) => nameOfWork(workspaceId, work)))];
  const others = names.length - MAX_NAMED;
  const listed = [...names.slice(0, MAX_NAMED), ...(others > 0 ? [`${others} more`] : [])];
  const waiting = new Intl.ListFormat('en').format(listed);
  const isOne = names.length === 1;
  const what = `${reason} ${waiting} ${isOne ? 'waits' : 'wait'} for it, and ${isOne ? 'goes' : 'go'} on by ${isOne ? 'itself' : 'themselves'} then.`;
  return cardFor(workspaceId, { key, cause, causeId, reason }, what.trim(), now, since);
}

interface Cause {
  key: string;
  cause: HoldCause;
  causeId: string;
  reason?: string;
}

function cardFor(
  workspaceId: string,
  { key, cause, causeId, reason = '' }: Cause,
  what: string | null,
  now: number,
  since?: string,
): DecisionCard {
  const ageMs = since ? Math.max(now - Date.parse(since), 0) : 0;
  const { label, href } = remedyOf({ cause }) ?? { label: 'Open it', href: placeOf(workspaceId, causeId) };
  return {
    id: `work_held:${key}`,
    // A later hold for the same cause is news again.
    decisionKey: `held:${key}:${since ?? new Date(now).toISOString().slice(0, 7)}`,
    kind: 'work_held',
    source: { type: 'workspace', id: workspaceId },
    lifecycle: 'blocked',
    title: titleOf(workspaceId, cause, causeId) ?? reason,
    statusChip: 'Waiting',
    meta: null,
    what,
    agentName: null,
    agentAvatar: null,
    actions: [{ id: 'open', label, tone: 'primary', resolves: { via: 'navigate', href } }],
    priority: null,
    href,
    rank: rankFor({ blocking: true, ageMs }, now),
    ageMs,
    teammate: null,
  };
}

function titleOf(workspaceId: string, cause: HoldCause, causeId: string): string | undefined {
  switch (cause) {
    case 'connection':
    case 'service': {
      const account = getDb()
        .select({ name: connections.name, status: connections.status })
        .from(connections)
        .where(eq(connections.id, causeId))
        .get();
      if (!account) return 'An account that your work needs is no longer connected';
      return account.status === 'needs_reauth'
        ? `Sign in to ${account.name} again`
        : `${account.name} can't be reached`;
    }
    case 'budget':
      return "This month's budget is used up";
    case 'room_budget':
      return `The budget of ${roomOf(workspaceId, causeId)?.name ?? 'a room'} is used up for this month`;
    case 'model':
      return "Your agents can't reach their model";
    default:
      return undefined;
  }
}

const placeOf = (workspaceId: string, roomId: string): string =>
  roomOf(workspaceId, roomId)?.route ?? '/jobs';
