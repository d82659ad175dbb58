import { and, eq, inArray } from 'drizzle-orm';
import { getDb, heldWork, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { Hold, HoldCause } from '#shared/heldWork.ts';
import { eventBus } from './events/EventBus.ts';

/**
 * The one account of what should go on by itself and cannot for now. Work is held, not switched off: the owner's own
 * switches stay as they are. When a cause has gone, `work.released` tells the area that the work belongs to, which
 * makes up at most once for what was missed.
 */

const log = createLogger('held-work');

/** A kind's area listens to `work.released` and takes its work up again. */
export type HeldWorkKind =
  | 'hook'
  | 'missed_schedule'
  | 'room_checks'
  | 'room_job'
  | 'room_card'
  | 'mail_channel'
  | 'source_scan';

export interface Work {
  kind: HeldWorkKind;
  workId: string;
}

export interface HeldWork extends Work, Hold {
  workspaceId: string;
}

type Ended = (held: HeldWork) => boolean;

const endings = new Map<HoldCause, Set<Ended>>();

/**
 * The area that knows a cause says whether it has gone. What is missing, several know, each for its own kind of work.
 * A cause without such an answer ends only by `releaseWork`.
 */
export function knowHoldCause(cause: HoldCause, hasEnded: Ended): () => void {
  const known = endings.get(cause) ?? new Set();
  endings.set(cause, known.add(hasEnded));
  return () => known.delete(hasEnded);
}

const isWork = ({ kind, workId }: Work) => and(eq(heldWork.kind, kind), eq(heldWork.workId, workId));

const readHeld = (condition?: ReturnType<typeof and>): HeldWork[] =>
  getDb().select().from(heldWork).where(condition).orderBy(heldWork.since).all() as HeldWork[];

export type NewHold = Pick<Hold, 'cause' | 'reason'> & {
  causeId?: string | undefined;
  /** When the work was due that could not be done. Left out where nothing is to be made up for yet. */
  since?: string | undefined;
};

/** Held for the same cause already, it keeps the time since when. */
export function holdWork(
  workspaceId: string,
  work: Work,
  { cause, causeId = '', reason, since = timestamp() }: NewHold,
): void {
  const before = holdOf(work);
  const isSame = before?.cause === cause && before.causeId === causeId;
  // A time after now is from a clock that was wrong.
  const hold = { cause, causeId, reason, since: isSame && before.since < since ? before.since : since };
  getDb()
    .insert(heldWork)
    .values({ kind: work.kind, workId: work.workId, workspaceId, ...hold })
    .onConflictDoUpdate({ target: [heldWork.kind, heldWork.workId], set: hold })
    .run();
  if (!isSame) log.info({ ...work, cause, causeId }, 'Work is held');
}

export const holdOf = (work: Work): HeldWork | undefined => readHeld(isWork(work))[0];

/** The longest held first. */
export const listHeldWork = (workspaceId: string): HeldWork[] =>
  readHeld(eq(heldWork.workspaceId, workspaceId));

/** What will never be well again holds no work: from now on each looks for itself whether something is missing. */
export function noteCauseRemoved(causeId: string, reason: string): void {
  const { cause, causeId: ofCause, kind } = heldWork;
  getDb()
    .update(heldWork)
    .set({ cause: 'missing', causeId: '', reason })
    .where(
      and(
        eq(ofCause, causeId),
        inArray(cause, ['connection', 'service']),
        // The other kinds have a place where the owner chooses another account, and go on from there.
        inArray(kind, ['hook', 'room_job']),
      ),
    )
    .run();
}

/** For work that has gone on, or that the owner has switched off, started again or deleted: nothing is announced. */
export function releaseWork(work: Work): void {
  getDb().delete(heldWork).where(isWork(work)).run();
}

/** Releases all work whose cause has gone. To be called whenever one may have, and every minute. */
export function releaseEndedHolds(): void {
  for (const held of readHeld()) {
    if (!hasCauseEnded(held)) continue;
    releaseWork(held);
    const { kind, workId, workspaceId, cause, since } = held;
    log.info({ kind, workId, cause, since }, 'Work goes on: what held it has gone');
    eventBus.emit({ type: 'work.released', kind, workId, workspaceId, since });
  }
}

/** Work must not be held for a cause that has ended already: it would go on at once, and fail again, without end. */
export function hasCauseEnded(held: HeldWork): boolean {
  try {
    return [...(endings.get(held.cause) ?? [])].some((hasEnded) => hasEnded(held));
  } catch (err) {
    log.warn({ err, cause: held.cause }, 'Whether a cause has gone could not be told');
    return false;
  }
}
