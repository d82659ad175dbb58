/*
 * Stores authoring events with a sequence number per session and publishes them once their
 * transaction has committed. A write runs inside writeAndPublish, where recordInTxAndQueueEmit
 * takes a number, inserts the row, evicts what exceeds the type's cap and queues the event; the
 * queue is flushed after the commit or passed to an outer one. A rollback therefore undoes number,
 * row and eviction together, and nothing is announced. The readers turn rows back into events and
 * leave out those that no longer parse, so callers must expect gaps in the numbers.
 */
import { and, asc, desc, eq, gt, gte, lte, min, sql } from 'drizzle-orm';
import {
  authoringEvents,
  authoringSessions,
  getDb,
  perConnection,
  timestamp,
  type QueryBuilder,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  AuthoringEventSchema,
  type AuthoringEvent,
  type AuthoringEventPayload,
  type AuthoringEventType,
} from '#shared/schemas/authoringEvent.ts';
import { publish } from './channel.ts';

const log = createLogger('authoring-events');

const BACKLOG_LIMIT = 500;
const RECENT_SUGGESTION_MS = 60_000;

/** How many events of a type a session keeps. Other types are kept without limit. */
export const RETENTION_CAPS: Partial<Record<AuthoringEventType, number>> = {
  step_state_changed: 300,
  chat_message: 100,
  output_preview: 50,
  compile_complete: 20,
  compile_progress: 20,
  requirements_changed: 20,
  draft_plan_changed: 20,
};

export type Tx = Pick<QueryBuilder, 'select' | 'insert' | 'update' | 'delete'>;

/** Events that are recorded, and wait for their commit to be published. */
export type EmitQueue = AuthoringEvent[];

export const createEmitQueue = (): EmitQueue => [];

export function flushEmits(queue: EmitQueue): void {
  // splice empties the queue before the first publish, so a second flush of the same queue sends
  // nothing twice.
  for (const event of queue.splice(0)) publish(event);
}

/** One transaction whose events are published after its commit, or left to the owner of the `outer` queue. */
export function writeAndPublish<Result>(
  work: (tx: Tx, queue: EmitQueue) => Result,
  outer?: EmitQueue,
): Result {
  const queue = createEmitQueue();
  const { result } = getDb().transaction((tx) => ({ result: work(tx, queue) }));
  // Not reached when `work` throws, so the events of a failed transaction are dropped with their
  // queue. A nested call must pass `outer`, or its events would go out before the outer commit.
  if (outer) outer.push(...queue);
  else flushEmits(queue);
  return result;
}

const ofSession = (sessionId: string) => eq(authoringEvents.authoringSessionId, sessionId);
const ofType = (sessionId: string, type: AuthoringEventType) =>
  and(ofSession(sessionId), eq(authoringEvents.type, type));

/** They run on the one connection, and so within whatever transaction is open on it. */
const statements = perConnection((db) => {
  const value = sql.placeholder;
  const { id, lastEventSequence: sequence } = authoringSessions;
  const isSession = eq(id, value('sessionId'));
  const isAlike = and(
    eq(authoringEvents.authoringSessionId, value('sessionId')),
    eq(authoringEvents.type, value('type')),
  );
  // Skips the `cap` newest rows and takes the next. With a cap of 20 and sequences 1 to 21 that is
  // 1, so `evict` deletes up to 1. With 20 rows or fewer the subquery is NULL, the comparison is
  // not true and nothing goes.
  const newestExcess = sql`(SELECT sequence FROM ${authoringEvents} WHERE ${isAlike}
    ORDER BY sequence DESC LIMIT 1 OFFSET ${value('cap')})`;
  return {
    // Two statements, because RETURNING sets up a temporary table each time.
    advance: db
      .update(authoringSessions)
      .set({ lastEventSequence: sql`${sequence} + 1` })
      .where(isSession)
      .prepare(),
    taken: db.select({ sequence }).from(authoringSessions).where(isSession).prepare(),
    insert: db
      .insert(authoringEvents)
      .values({
        eventId: value('eventId'),
        authoringSessionId: value('sessionId'),
        sequence: value('sequence'),
        ts: value('ts'),
        type: value('type'),
        payloadJson: value('payload'),
      })
      .prepare(),
    evict: db
      .delete(authoringEvents)
      .where(and(isAlike, lte(authoringEvents.sequence, newestExcess)))
      .prepare(),
  };
});

/** `_tx` is asked for so that no event is recorded outside a transaction. */
export function recordEventInTx<Type extends AuthoringEventType>(
  _tx: Tx,
  sessionId: string,
  type: Type,
  payload: AuthoringEventPayload<Type>,
): AuthoringEvent {
  // The counter holds the last number given out, so it is advanced first and read afterwards. For
  // an unknown session the update touches no row and the read finds none.
  statements().advance.run({ sessionId });
  const taken = statements().taken.get({ sessionId });
  if (!taken) {
    throw new ServiceError('NOT_FOUND', `authoring session ${sessionId} not found while recording event`);
  }
  const stamp = { eventId: generateId(), sequence: taken.sequence, ts: timestamp(), type };
  // An invalid payload throws before the insert, and the rollback returns the number. The row
  // below gets the parsed payload, so log and listeners see the same content.
  const event = AuthoringEventSchema.parse({ ...stamp, sessionId, payload });
  statements().insert.run({ ...stamp, sessionId, payload: event.payload });
  // Runs after the insert, so that the new event counts towards the cap.
  evictExcess(sessionId, type);
  return event;
}

function evictExcess(sessionId: string, type: AuthoringEventType): void {
  const cap = RETENTION_CAPS[type];
  // Compares with undefined because a cap of 0 would be a real limit that keeps nothing.
  if (cap === undefined) return;
  const { changes } = statements().evict.run({ sessionId, type, cap });
  if (changes > 0) log.debug({ sessionId, type, removed: changes }, 'evicted excess authoring events');
}

export function recordInTxAndQueueEmit<Type extends AuthoringEventType>(
  tx: Tx,
  queue: EmitQueue,
  sessionId: string,
  type: Type,
  payload: AuthoringEventPayload<Type>,
): AuthoringEvent {
  const event = recordEventInTx(tx, sessionId, type, payload);
  queue.push(event);
  return event;
}

export function recordAndPublish<Type extends AuthoringEventType>(
  sessionId: string,
  type: Type,
  payload: AuthoringEventPayload<Type>,
): AuthoringEvent {
  // Opens its own transaction and publishes at the end of it. Code already inside writeAndPublish
  // should use recordInTxAndQueueEmit with its queue instead.
  return writeAndPublish((tx, queue) => recordInTxAndQueueEmit(tx, queue, sessionId, type, payload));
}

/** A damaged row is a hole like an evicted one: it must not keep the window from the rest of the log. */
function toEvent(row: typeof authoringEvents.$inferSelect): AuthoringEvent[] {
  const read = AuthoringEventSchema.safeParse({
    ...row,
    sessionId: row.authoringSessionId,
    payload: row.payloadJson,
  });
  if (!read.success) log.warn({ eventId: row.eventId, type: row.type }, 'skipping a damaged authoring event');
  return read.success ? [read.data] : [];
}

/**
 * `sinceSequence` is exclusive, so -1 includes event 0. The limit counts rows from the oldest on,
 * before damaged ones are left out, so fewer events than `limit` does not prove that the end is
 * reached.
 */
export function readEvents(sessionId: string, sinceSequence = -1, limit = BACKLOG_LIMIT): AuthoringEvent[] {
  return getDb()
    .select()
    .from(authoringEvents)
    .where(and(ofSession(sessionId), gt(authoringEvents.sequence, sinceSequence)))
    .orderBy(asc(authoringEvents.sequence))
    .limit(limit)
    .all()
    .flatMap(toEvent);
}

/** The newest comes first. */
export function readNewestEvents<Type extends AuthoringEventType>(sessionId: string, type: Type, limit = 1) {
  return getDb()
    .select()
    .from(authoringEvents)
    .where(ofType(sessionId, type))
    .orderBy(desc(authoringEvents.sequence))
    .limit(limit)
    .all()
    .flatMap(toEvent) as Extract<AuthoringEvent, { type: Type }>[];
}

export function oldestRetainedSequence(sessionId: string): number | null {
  const oldest = min(authoringEvents.sequence);
  // `min` over no rows gives null, so null means that the session has no stored events. Damaged
  // rows count, as nothing is parsed here.
  return getDb().select({ oldest }).from(authoringEvents).where(ofSession(sessionId)).get()?.oldest ?? null;
}

export function hasRecentCompileStartSuggested(sessionId: string, windowMs = RECENT_SUGGESTION_MS): boolean {
  try {
    const isRecent = gte(authoringEvents.ts, timestamp(Date.now() - windowMs));
    const found = getDb()
      .select({ eventId: authoringEvents.eventId })
      .from(authoringEvents)
      .where(and(ofType(sessionId, 'compile_start_suggested'), isRecent))
      .get();
    return found !== undefined;
  } catch (err) {
    // A failed lookup answers false, so at worst a suggestion is repeated rather than withheld.
    log.warn({ err, sessionId }, 'hasRecentCompileStartSuggested lookup failed (treating as no-recent)');
    return false;
  }
}
