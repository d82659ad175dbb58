/** What keeps work from going on by itself: one card for each cause, with all that waits for it. */
import { eq, inArray } from 'drizzle-orm';
import {
  connections,
  getDb,
  hooks,
  playbooks,
  programRoomInstances as rooms,
  programRoomResponsibilities as jobs,
} from '#main/db/index.ts';
import { listHeldWork, type HeldWork } from '#main/lib/index.ts';
import { withinBudget } from '#main/models/index.ts';
import { localProgramDefinition } from '#main/rooms/index.ts';
import { rankFor, type DecisionCard } from '#shared/feed/index.ts';
import { remedyOf, type HoldCause } from '#shared/heldWork.ts';

const MAX_NAMED = 3;

/** `failures` has a card that starts the work again. */
export function heldWorkCards(workspaceId: string, now: number): DecisionCard[] {
  const held = listHeldWork(workspaceId).filter(({ cause }) => cause !== 'failures');
  const byCause = Map.groupBy(held, ({ cause, causeId, workId }) =>
    // What else is missing is missing to one piece of work.
    cause === 'missing' ? `missing:${workId}` : `${cause}:${causeId}`,
  );
  const cards = [...byCause].map(([key, works]) => cardOf(workspaceId, key, works, now));
  // Also while no schedule waits for it: chats and runs feel it first.
  const isBudgetTold = held.some(({ cause }) => cause === 'budget');
  return isBudgetTold || withinBudget(workspaceId)
    ? cards
    : [...cards, cardFor(workspaceId, { key: 'budget:', cause: 'budget', causeId: '' }, null, now)];
}

function cardOf(workspaceId: string, key: string, works: HeldWork[], now: number): DecisionCard {
  const [first] = works;
  const { cause = 'missing', causeId = '', reason = '', since } = first ?? {};
  const names = [...new Set(works.map((work) => nameOf(workspaceId, work)))];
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
    id: `source_blocked:held:${key}`,
    // A later hold for the same cause is news again.
    decisionKey: `held:${key}:${since ?? new Date(now).toISOString().slice(0, 7)}`,
    kind: 'source_blocked',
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
    case 'connection': {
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

function roomOf(workspaceId: string, roomId: string) {
  const room = getDb().select({ programId: rooms.programId }).from(rooms).where(eq(rooms.id, roomId)).get();
  return room && localProgramDefinition(workspaceId, room.programId);
}

const placeOf = (workspaceId: string, roomId: string): string =>
  roomOf(workspaceId, roomId)?.route ?? '/jobs';

/** As the owner knows the work. */
function nameOf(workspaceId: string, { kind, workId, reason }: HeldWork): string {
  switch (kind) {
    case 'hook': {
      const found = getDb()
        .select({ hook: hooks.name, playbook: playbooks.name })
        .from(hooks)
        .leftJoin(playbooks, eq(playbooks.id, hooks.playbookId))
        .where(inArray(hooks.id, [workId]))
        .get();
      return `“${found?.playbook ?? found?.hook ?? 'a schedule'}”`;
    }
    case 'room_job': {
      const job = getDb().select({ title: jobs.title }).from(jobs).where(eq(jobs.id, workId)).get();
      return `“${job?.title ?? 'a standing job'}”`;
    }
    case 'room_checks':
      return roomOf(workspaceId, workId)?.name ?? 'A room';
    case 'room_card':
      return 'a card in a room';
    case 'mail_channel':
      return "a room's mail";
    case 'source_scan':
      return 'the search for bids';
    default:
      return reason;
  }
}
