import { and, desc, eq, inArray, sql, type SQL } from 'drizzle-orm';
import { feedItems, getDb, perConnection, timestamp, type QueryBuilder } from '#main/db/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { expenseActionTransitionProblem } from '#shared/expenses/expenseActions.ts';
import type { ListedCard } from '#shared/rooms/listedCard.ts';
import {
  cardIsClosed,
  roomResultSchema,
  roomResultStatusSchema,
  type RoomResult,
} from '#shared/rooms/roomResult.ts';
import { readStoredRoom } from '../../workspace/readStoredRoom.ts';

export const ROOM_RESULT = 'room_result';
const RESULT_CHANGED = 'This result changed. Reload it before saving or sending.';

/** The database, or a transaction on it. */
export type CardStore = Pick<QueryBuilder, 'select' | 'update'>;

export interface RoomRecord {
  row: typeof feedItems.$inferSelect;
  result: RoomResult;
}

/** Who caused a change, so that a job does not fire on its own work. */
export interface CardEventSource {
  sourceRunId?: string;
  sourceResponsibilityId?: string;
}

export const cardsOf = (workspaceId: string) =>
  and(eq(feedItems.workspaceId, workspaceId), eq(feedItems.recordType, ROOM_RESULT));

/** A field of the stored card, spelled as the table's index spells it. Null for a payload that is no JSON. */
export const cardField = (
  path:
    | 'programId'
    | 'sessionId'
    | 'revision'
    | 'status'
    | 'workType'
    | 'source.kind'
    | 'gmail.threadId'
    | 'lastResolution'
    | 'resolutionBlocker'
    | 'resolutionBlocker.kind'
    | 'expenseCandidate.companyId',
): SQL => sql.raw(`CASE WHEN json_valid(payload) THEN payload ->> '$.${path}' END`);

/** Undefined for a row that holds no valid card. */
export function recordOf(row: RoomRecord['row'] | undefined): RoomRecord | undefined {
  const parsed = roomResultSchema.safeParse(row?.payload);
  return row && parsed.success ? { row, result: parsed.data } : undefined;
}

const findCard = perConnection((db) =>
  db
    .select()
    .from(feedItems)
    .where(
      and(
        eq(feedItems.id, sql.placeholder('id')),
        eq(feedItems.workspaceId, sql.placeholder('workspaceId')),
        eq(feedItems.recordType, ROOM_RESULT),
      ),
    )
    .prepare(),
);

interface CardOfSession {
  workspaceId: string;
  programId: string;
  sessionId: string | undefined;
  id: string;
}

/** For a caller that knows the room's session already. */
export function findRecordOfSession(card: CardOfSession): RoomRecord | undefined {
  const record = recordOf(findCard().get({ id: card.id, workspaceId: card.workspaceId }));
  const isOurs = record?.result.programId === card.programId && record.result.sessionId === card.sessionId;
  return isOurs ? record : undefined;
}

export const resultNotFound = () => new ServiceError('NOT_FOUND', 'Room result not found');

/** A card belongs to its room only while the room keeps the session that it was written in. */
export function findRoomRecord(workspaceId: string, programId: string, id: string): RoomRecord | undefined {
  const sessionId = readStoredRoom(workspaceId, programId).session?.id;
  return findRecordOfSession({ workspaceId, programId, sessionId, id });
}

export function getRoomRecord(workspaceId: string, programId: string, id: string): RoomRecord {
  const record = findRoomRecord(workspaceId, programId, id);
  if (!record) throw resultNotFound();
  return record;
}

/** Open and closed ones; the most important first, then the newest. */
export function listRoomRecords(
  workspaceId: string,
  programId: string,
  where?: SQL,
  limit = -1,
): RoomRecord[] {
  const { session } = readStoredRoom(workspaceId, programId);
  if (!session) return [];
  return getDb()
    .select()
    .from(feedItems)
    .where(and(cardsOf(workspaceId), eq(cardField('sessionId'), session.id), where))
    .orderBy(desc(feedItems.importance), desc(feedItems.createdAt))
    .limit(limit)
    .all()
    .flatMap((row) => recordOf(row) ?? [])
    .filter(({ result }) => result.programId === programId);
}

/** Those of the cards that belong to the session, in the order of `listRoomRecords`. */
export const readRecordsOfSession = (
  { workspaceId, programId, sessionId }: Omit<CardOfSession, 'id'>,
  ids: readonly string[],
): RoomRecord[] =>
  getDb()
    .select()
    .from(feedItems)
    // The plus keeps the store from walking through all cards of the session.
    .where(
      and(
        inArray(feedItems.id, [...new Set(ids)]),
        sql`+${feedItems.workspaceId} = ${workspaceId}`,
        sql`+${feedItems.recordType} = ${ROOM_RESULT}`,
      ),
    )
    .orderBy(desc(feedItems.importance), desc(feedItems.createdAt))
    .all()
    .flatMap((row) => recordOf(row) ?? [])
    .filter(({ result }) => result.programId === programId && result.sessionId === sessionId);

const CLOSED_STATUSES = roomResultStatusSchema.options.filter(cardIsClosed);

/** Where a card stands among those of its room. */
export interface CardPlace {
  id: string;
  at: string;
}

/** Without reading the cards, of which a room may have closed thousands. */
export function openCardIds(workspaceId: string, sessionId: string, where?: SQL): string[] {
  const open = roomResultStatusSchema.options.filter((status) => !cardIsClosed(status));
  return getDb()
    .select({ id: feedItems.id })
    .from(feedItems)
    .where(
      and(
        cardsOf(workspaceId),
        eq(cardField('sessionId'), sessionId),
        inArray(cardField('status'), open),
        where,
      ),
    )
    .all()
    .map(({ id }) => id);
}

/** Newest first, by the page; without reading the cards. `before` is the last one of the page before. */
export function closedCardIds(
  workspaceId: string,
  sessionId: string,
  limit: number,
  { before, where }: { before?: CardPlace | undefined; where?: SQL } = {},
): string[] {
  const { id, createdAt } = feedItems;
  const place = { id, at: createdAt };
  return (
    CLOSED_STATUSES
      // Each by itself, so that the index gives the order.
      .flatMap((status) =>
        getDb()
          .select(place)
          .from(feedItems)
          .where(
            and(
              cardsOf(workspaceId),
              eq(cardField('sessionId'), sessionId),
              eq(cardField('status'), status),
              before && sql`(${createdAt}, ${id}) < (${before.at}, ${before.id})`,
              where,
            ),
          )
          .orderBy(desc(createdAt), desc(id))
          .limit(limit)
          .all(),
      )
      .toSorted((one, other) => other.at.localeCompare(one.at) || other.id.localeCompare(one.id))
      .slice(0, limit)
      .map((card) => card.id)
  );
}

/** The card as a source of its room: what a tab, saved knowledge or a listing shows of it. */
export function cardSourceView({ row, result }: RoomRecord): ListedCard {
  const { source, gmail, title, finding, draft } = result;
  const material = source.kind === 'provided' ? source.excerpt : gmail?.body;
  const content = [finding, material, draft].filter(Boolean).join('\n\n');
  return { kind: 'record', id: row.id, title, summary: finding, content, at: row.createdAt, record: result };
}

const MAX_CLOSED_LATELY = 100;
/** However old they are, the owner who has just closed them still looks at them. */
const closedLately = new Set<string>();

export const cardsClosedLately = (): string[] => [...closedLately];

function noteClosed(id: string): void {
  closedLately.delete(id);
  closedLately.add(id);
  const [oldest] = closedLately;
  if (oldest && closedLately.size > MAX_CLOSED_LATELY) closedLately.delete(oldest);
}

/** The one conditional write of a card. False when it is no longer at the revision that was read. */
export function writeAtRevision(
  db: CardStore,
  at: { workspaceId: string; id: string; revision: number },
  next: RoomResult,
): boolean {
  const { changes } = db
    .update(feedItems)
    .set({
      payload: next,
      headline: next.title,
      teaser: next.finding,
      lede: next.finding,
      ...(cardIsClosed(next.status) && { state: 'archived' as const }),
    })
    .where(
      and(
        eq(feedItems.id, at.id),
        cardsOf(at.workspaceId),
        eq(cardField('programId'), next.programId),
        eq(cardField('revision'), at.revision),
      ),
    )
    .run();
  if (changes === 1 && cardIsClosed(next.status)) noteClosed(at.id);
  return changes === 1;
}

export function announceCard(
  workspaceId: string,
  programId: string,
  itemId: string,
  eventSource: CardEventSource = {},
): void {
  eventBus.emit({ type: 'program.room.work_changed', workspaceId, programId, itemId, ...eventSource });
}

/** Every change of a card after its creation. `change` may throw: nothing is written then. */
export function changeRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  change: (current: RoomResult) => RoomResult,
  eventSource?: CardEventSource,
): RoomResult {
  const { result: current } = getRoomRecord(workspaceId, programId, id);
  if (current.revision !== revision) throw new ServiceError('CONFLICT', RESULT_CHANGED);
  const changed = change(structuredClone(current));
  // An owner who corrects a name in it may leave its "tomorrow" as it stands.
  const isOwnersEdit = current.draft !== '' && changed.roomDraftHash === current.roomDraftHash;
  const draftedAt = changed.draft === current.draft || isOwnersEdit ? current.draftedAt : timestamp();
  const next = roomResultSchema.parse({ ...changed, draftedAt, revision: revision + 1 });

  if (current.workType === 'expense_candidate' || next.workType === 'expense_candidate') {
    const problem = expenseActionTransitionProblem(current.expenseCandidate, next.expenseCandidate);
    if (problem) throw new ServiceError('CONFLICT', problem);
  }
  if (!writeAtRevision(getDb(), { workspaceId, id, revision }, next))
    throw new ServiceError('CONFLICT', RESULT_CHANGED);
  announceCard(workspaceId, programId, id, eventSource);
  return next;
}
