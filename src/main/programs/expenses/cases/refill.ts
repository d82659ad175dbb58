/** Keeps a room's queue filled with the cards that are ready to be read. */
import { and, eq, isNotNull, notExists, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  getDb,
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
  connectionRow,
  openCardIds,
  roomRow,
  runInput,
  selectedRoomQuickBooksBinding,
  setProgramRoomQueueProcessing,
} from '#main/rooms/index.ts';
import { admitCard } from './admission.ts';
import { ensureResolverPlan } from './resolverPlan.ts';

const log = createLogger('room-cases');

const RESTORE_MAX_TRIES = 12;
const RESTORE_RETRY_MS = 5000;

const scheduled = new Map<string, NodeJS.Immediate>();
const waits = new Set<NodeJS.Timeout>();

const isCase = () => eq(runInput('roomWorkRole'), 'case');

/** A card that cannot be admitted does not hold up those behind it. */
function admitEach(ids: readonly string[], admit: (id: string) => boolean): number {
  return ids.filter((id) => {
    try {
      return admit(id);
    } catch (err) {
      log.warn({ err, cardId: id }, 'A card could not be admitted to its room’s queue');
      return false;
    }
  }).length;
}

/** Nothing else tells the engine that the switch, the plan or the connection no longer holds a case. */
function wakeHeldCases(room: typeof rooms.$inferSelect): void {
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
  // What holds one holds them all, and the engine would look at each. A busy room goes on by itself.
  if (held && !room.activeRunId && automaticCaseMayStart(held.id))
    executionEngine.dequeueNext(room.workspaceId);
}

export function refillRoomCases(workspaceId: string, programId: string): number {
  const room = roomRow(workspaceId, programId);
  if (!room?.queueProcessingEnabled) return 0;
  const playbookId = ensureResolverPlan(workspaceId, programId);
  wakeHeldCases(room);
  return admitEach(openCardIds(workspaceId, room.sessionId), (id) =>
    admitCard(workspaceId, programId, playbookId, id),
  );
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
  const ids = room.queueProcessingEnabled
    ? openCardIds(workspaceId, room.sessionId)
    : [targetItemId ?? []].flat();
  const playbookId = ensureResolverPlan(workspaceId, programId);
  const admitted = admitEach(ids, (id) => admitCard(workspaceId, programId, playbookId, id, true, true));
  wakeHeldCases(room);
  refillRoomCases(workspaceId, programId);
  return admitted;
}

function refillSoon({ workspaceId, programId }: DomainEvent<'program.room.work_changed'>): void {
  const key = `${workspaceId}:${programId}`;
  if (scheduled.has(key)) return;
  const refill = () => {
    // Freed first: a change during the refill brings one more.
    scheduled.delete(key);
    try {
      refillRoomCases(workspaceId, programId);
    } catch (err) {
      log.warn({ err, programId }, 'Room queue refill failed');
    }
  };
  scheduled.set(key, setImmediate(refill));
}

/** Answers what stops all refills. */
export function registerRoomCaseRefill(): () => void {
  eventBus.on('program.room.work_changed', refillSoon);
  return () => {
    eventBus.off('program.room.work_changed', refillSoon);
    for (const refill of scheduled.values()) clearImmediate(refill);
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
