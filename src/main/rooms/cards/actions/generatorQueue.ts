import { and, desc, inArray, notInArray } from 'drizzle-orm';
import { feedItems, getDb, programRoomInstances as rooms } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { listRoomRows } from '../../definitions/roomBinding.ts';
import { cardField, cardsOf, recordOf, type RoomRecord } from '../store/records.ts';
import { cardContentKey, currentCardActionSets } from './actionSets.ts';
import { cardsOn, generateCardActionsNow, type CardActionsJob } from './generateCardActions.ts';
import { CARD_ACTIONS_SKIPPED_STATUSES } from './generatedAction.ts';

const log = createLogger('card-actions');

const SWEEP_DELAY_MS = 20_000;
const SWEEP_MAX_CARDS = 30;
const MAX_IN_FLIGHT = 2;
const READY_MAX_TRIES = 6;
const READY_RETRY_MS = 15_000;

/** All by card id; `waiting` keeps the order of arrival. */
const waiting = new Map<string, CardActionsJob>();
const running = new Set<string>();
const readyTries = new Map<string, number>();
const timers = new Set<NodeJS.Timeout>();
let isStarted = false;

function after(ms: number, work: () => void): void {
  const timer = setTimeout(() => {
    timers.delete(timer);
    work();
  }, ms).unref();
  timers.add(timer);
}

function enqueueCardActions(job: CardActionsJob): void {
  waiting.set(job.cardId, job);
  // Not inside the change of the card, whose transaction may still be open.
  queueMicrotask(pump);
}

/** A card waits for its own running generation, which may well make a second call needless. */
function pump(): void {
  for (const [cardId, job] of waiting) {
    if (running.size >= MAX_IN_FLIGHT) return;
    if (running.has(cardId)) continue;
    waiting.delete(cardId);
    running.add(cardId);
    void generate(job).finally(() => {
      running.delete(cardId);
      // Without a model nothing is waited for, and a sweep's cards would hold up everything else.
      setImmediate(pump);
    });
  }
}

async function generate(job: CardActionsJob): Promise<void> {
  const { programId, cardId } = job;
  try {
    if ((await generateCardActionsNow(job)) === 'waiting_for_sources') return scheduleReadyRetry(job);
  } catch (err) {
    log.warn({ err, programId, cardId }, 'card actions generation failed');
  }
  readyTries.delete(cardId);
}

function scheduleReadyRetry(job: CardActionsJob): void {
  const { programId, cardId } = job;
  const tries = (readyTries.get(cardId) ?? 0) + 1;
  if (tries > READY_MAX_TRIES) {
    readyTries.delete(cardId);
    log.warn({ programId, cardId }, 'card actions skipped: a room source stayed disconnected');
  } else if (isStarted) {
    readyTries.set(cardId, tries);
    after(READY_RETRY_MS, () => enqueueCardActions(job));
  }
}

/** Of the rooms that are open. Only these are read whole: a year's cards are megabytes. */
function newestOpenCards(workspaceId: string): RoomRecord[] {
  const sessionIds = listRoomRows(workspaceId)
    .filter(({ programId }) => localProgramDefinition(workspaceId, programId))
    .map(({ sessionId }) => sessionId);
  return getDb()
    .select()
    .from(feedItems)
    .where(
      and(
        cardsOf(workspaceId),
        inArray(cardField('sessionId'), sessionIds),
        notInArray(cardField('status'), [...CARD_ACTIONS_SKIPPED_STATUSES]),
      ),
    )
    .orderBy(desc(feedItems.createdAt))
    .limit(SWEEP_MAX_CARDS)
    .all()
    .flatMap((row) => recordOf(row) ?? []);
}

/** Catches up on the newest open cards that have no buttons for their content. Answers how many it queued. */
export function sweepOpenCardsForActions(workspaceId: string): number {
  if (!cardsOn(workspaceId)) return 0;
  const newest = newestOpenCards(workspaceId);
  const sets = currentCardActionSets(
    workspaceId,
    newest.map(({ row }) => row.id),
  );
  const due = newest.filter(({ row, result }) => sets.get(row.id)?.contentKey !== cardContentKey(result));
  for (const { row, result } of due)
    enqueueCardActions({ workspaceId, programId: result.programId, cardId: row.id });
  if (due.length > 0) log.info({ count: due.length }, 'card actions sweep queued open cards');
  return due.length;
}

function sweepEveryWorkspace(): void {
  try {
    for (const { workspaceId } of getDb()
      .selectDistinct({ workspaceId: rooms.workspaceId })
      .from(rooms)
      .all())
      sweepOpenCardsForActions(workspaceId);
  } catch (err) {
    log.warn({ err }, 'card actions sweep failed');
  }
}

const onCardChanged = (event: { workspaceId: string; programId: string; itemId: string }): void =>
  enqueueCardActions({ workspaceId: event.workspaceId, programId: event.programId, cardId: event.itemId });

/** Returns what stops it. A second call starts nothing. */
export function startCardActionGenerator(): () => void {
  if (isStarted) return () => {};
  isStarted = true;
  eventBus.on('program.room.work_changed', onCardChanged);
  after(SWEEP_DELAY_MS, sweepEveryWorkspace);
  return () => {
    isStarted = false;
    eventBus.off('program.room.work_changed', onCardChanged);
    for (const timer of timers) clearTimeout(timer);
    for (const state of [timers, waiting, readyTries]) state.clear();
  };
}
