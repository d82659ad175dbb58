/** Keeps a room's queue filled with the cards that are ready to be read. */
import { and, eq, inArray, isNotNull, isNull, notExists, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  feedItems,
  getDb,
  heldWork,
  programRoomInstances as rooms,
  programRoomRequests as requests,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  automaticCaseMayStart,
  runInput,
  selectedRoomQuickBooksBinding,
  setProgramRoomQueueProcessing,
} from '#main/rooms/requests/index.ts';
import { cardField, connectionRow, openCardIds, recordOf } from '#main/rooms/cards/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { admitCard } from './admission.ts';
import { ensureResolverPlan } from './resolverPlan.ts';

const log = createLogger('room-cases');

const RESTORE_MAX_TRIES = 12;
const RESTORE_RETRY_MS = 5000;

type Room = typeof rooms.$inferSelect;

interface ReadyCard {
  id: string;
  /** Blocked by what is well again: its connection, the provider or the budget. */
  isBlocked: boolean;
}

/** The cards that a room has still to admit. */
interface Row {
  cards: ReadyCard[];
  /** Undefined once the owner has switched the queue off: the next refill takes up what is left. */
  next?: NodeJS.Immediate | undefined;
  /** What was asked for meanwhile, and follows: a refill, with the blocked cards if true. */
  again?: boolean;
}

const rows = new Map<string, Row>();
const scheduled = new Map<string, NodeJS.Immediate>();
const waits = new Set<NodeJS.Timeout>();

const keyOf = ({ workspaceId, programId }: Pick<Room, 'workspaceId' | 'programId'>) =>
  `${workspaceId}:${programId}`;

const isCase = () => eq(runInput('roomWorkRole'), 'case');

/** Every change of a card asks again, so those that wait, were read or are blocked must not be read for it. */
function readyCards({ workspaceId, sessionId }: Room, isBlocked: boolean): ReadyCard[] {
  const openRun = getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(and(eq(runs.roomItemId, feedItems.id), inArray(runs.status, [...IN_PROGRESS_RUN_STATUSES])));
  const held = getDb()
    .select({ id: heldWork.workId })
    .from(heldWork)
    .where(and(eq(heldWork.kind, 'room_card'), eq(heldWork.workId, feedItems.id)));
  const isReady = isBlocked
    ? and(inArray(cardField('resolutionBlocker.kind'), ['connection', 'transient_read']), notExists(held))
    : and(isNull(cardField('resolutionBlocker')), isNull(cardField('lastResolution')));
  const where = and(eq(cardField('workType'), 'expense_candidate'), isReady, notExists(openRun));
  return openCardIds(workspaceId, sessionId, where).map((id) => ({ id, isBlocked }));
}

/** A card that cannot be admitted does not hold up those behind it. */
function admit({ workspaceId, programId }: Room, playbookId: string, { id, isBlocked }: ReadyCard): boolean {
  try {
    return admitCard(workspaceId, programId, playbookId, id, isBlocked, isBlocked);
  } catch (err) {
    log.warn({ err, cardId: id }, 'A card could not be admitted to its room’s queue');
    return false;
  }
}

/**
 * Admits the first card at once and each other in a turn of its own: hundreds may be ready when QuickBooks is back.
 * If Tavrin ends meanwhile, those that are left are still ready, and the next start takes them up.
 */
function admitInTurns(room: Room, playbookId: string, row: Row): number {
  const goOn = () => {
    try {
      if (roomRow(room.workspaceId, room.programId)?.queueProcessingEnabled)
        return void admitInTurns(room, playbookId, row);
    } catch (err) {
      log.warn({ err, programId: room.programId }, 'Room queue refill failed');
    }
    row.next = undefined;
  };
  const card = row.cards.shift();
  const admitted = card && admit(room, playbookId, card) ? 1 : 0;
  if (row.cards.length > 0) row.next = setImmediate(goOn);
  else {
    rows.delete(keyOf(room));
    if (row.again !== undefined) refillSoon(room, row.again);
  }
  return admitted;
}

function admitReady(room: Room, playbookId: string, withBlocked: boolean): number {
  wakeHeldCases(room);
  const earlier = rows.get(keyOf(room));
  if (earlier?.next) {
    earlier.again ||= withBlocked;
    return 0;
  }
  const takesBlocked = withBlocked || earlier?.again || earlier?.cards.some(({ isBlocked }) => isBlocked);
  const row: Row = { cards: [...(takesBlocked ? readyCards(room, true) : []), ...readyCards(room, false)] };
  rows.set(keyOf(room), row);
  return admitInTurns(room, playbookId, row);
}

/** Nothing else tells the engine that the switch, the plan or the connection no longer holds a case. */
function wakeHeldCases(room: Room): void {
  const held = getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(
      and(
        eq(runs.roomId, room.id),
        eq(runs.status, 'queued'),
        isCase(),
        room.queueProcessingEnabled ? undefined : isNotNull(runInput('roomCaseExplicitContinue')),
      ),
    )
    .get();
  // What holds one holds them all. A busy room goes on by itself.
  if (held && !room.activeRunId && automaticCaseMayStart(held.id))
    executionEngine.dequeueNext(room.workspaceId);
}

/** Answers how many cards it has admitted at once; the others follow. */
export function refillRoomCases(workspaceId: string, programId: string): number {
  const room = roomRow(workspaceId, programId);
  if (!room?.queueProcessingEnabled) return 0;
  return admitReady(room, ensureResolverPlan(workspaceId, programId), false);
}

export function switchRoomCaseQueue(workspaceId: string, programId: string, enabled: boolean) {
  const state = setProgramRoomQueueProcessing(workspaceId, programId, enabled);
  refillRoomCases(workspaceId, programId);
  return state;
}

/** Takes up the cards that a lost connection has blocked, and what else has waited for it. */
export function recoverVerifiedRoomConnectionCases(
  workspaceId: string,
  programId: string,
  targetItemId?: string,
): number {
  const room = roomRow(workspaceId, programId);
  if (!room?.queueAdopted) return 0;
  const playbookId = ensureResolverPlan(workspaceId, programId);
  if (room.queueProcessingEnabled) return admitReady(room, playbookId, true);
  const target = targetItemId !== undefined && { id: targetItemId, isBlocked: true };
  const admitted = target && admit(room, playbookId, target) ? 1 : 0;
  wakeHeldCases(room);
  return admitted;
}

function refillSoon(
  { workspaceId, programId }: Pick<Room, 'workspaceId' | 'programId'>,
  withBlocked = false,
): void {
  const key = keyOf({ workspaceId, programId });
  const row = rows.get(key);
  if (row?.next) row.again ||= withBlocked;
  if (row?.next || (scheduled.has(key) && !withBlocked)) return;
  clearImmediate(scheduled.get(key));
  const refill = () => {
    // Freed first: a change during the refill brings one more.
    scheduled.delete(key);
    try {
      if (withBlocked) recoverVerifiedRoomConnectionCases(workspaceId, programId);
      else refillRoomCases(workspaceId, programId);
    } catch (err) {
      log.warn({ err, programId }, 'Room queue refill failed');
    }
  };
  scheduled.set(key, setImmediate(refill));
}

/** Answers what stops all refills. */
export function registerRoomCaseRefill(): () => void {
  const onWorkChanged = (event: DomainEvent<'program.room.work_changed'>) => refillSoon(event);
  const onReleased = ({ kind, workspaceId, workId }: DomainEvent<'work.released'>) => {
    const card =
      kind === 'room_card' && getDb().select().from(feedItems).where(eq(feedItems.id, workId)).get();
    const programId = card && recordOf(card)?.result.programId;
    if (programId) refillSoon({ workspaceId, programId }, true);
  };
  eventBus.on('program.room.work_changed', onWorkChanged);
  eventBus.on('work.released', onReleased);
  return () => {
    eventBus.off('program.room.work_changed', onWorkChanged);
    eventBus.off('work.released', onReleased);
    for (const refill of scheduled.values()) clearImmediate(refill);
    for (const { next } of rows.values()) clearImmediate(next);
    rows.clear();
    for (const wait of waits) clearTimeout(wait);
    scheduled.clear();
    waits.clear();
  };
}

function quickBooksStillRestoring(workspaceId: string, programId: string): boolean {
  const id = selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId;
  const stored = id && !mcpBridge.isConnected(id) ? connectionRow(id) : undefined;
  return !!stored && !stored.revoked && (stored.status === 'connected' || stored.status === 'error');
}

function recoverRoomCases(workspaceId: string, programId: string, tries = 0): void {
  try {
    if (tries >= RESTORE_MAX_TRIES || !quickBooksStillRestoring(workspaceId, programId))
      return void refillRoomCases(workspaceId, programId);
    const wait = setTimeout(() => {
      waits.delete(wait);
      recoverRoomCases(workspaceId, programId, tries + 1);
    }, RESTORE_RETRY_MS).unref();
    waits.add(wait);
  } catch (err) {
    log.warn({ err, programId, waitedForQuickBooks: tries > 0 }, 'Room case admission recovery failed');
  }
}

export function recoverRoomCaseAdmissions(workspaceId: string): void {
  const db = getDb();
  const request = db.select({ id: requests.id }).from(requests).where(eq(requests.runId, runs.id));
  const error = 'Case admission was interrupted before its request was linked.';
  db.update(runs)
    .set({ status: 'cancelled', error, endTime: timestamp() })
    .where(
      and(
        // The plus keeps SQLite from taking the workspace's index, which would read every run.
        eq(sql`+${runs.workspaceId}`, workspaceId),
        eq(runs.status, 'paused'),
        isCase(),
        notExists(request),
      ),
    )
    .run();
  const processing = db
    .select({ programId: rooms.programId })
    .from(rooms)
    .where(and(eq(rooms.workspaceId, workspaceId), eq(rooms.queueProcessingEnabled, true)))
    .all();
  for (const { programId } of processing) recoverRoomCases(workspaceId, programId);
}
