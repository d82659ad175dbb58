/** The stored cards of a room's interview. A room has one open card of each kind at most. */
import { and, eq, inArray, sql, type SQL } from 'drizzle-orm';
import { getDb, programRoomSetupItems as items, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { roomSetupItemSchema, type RoomSetupItem, type RoomSetupItemOf } from '#shared/rooms/index.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { readRoomSetupInterviewMarks } from '../firstUse.ts';

type SettledState = Exclude<RoomSetupItem['state'], 'open'>;

/** The turn under whose reply a card stands. */
export interface SetupTurn {
  workspaceId: string;
  programId: string;
  roomId: string;
  runId: string;
}

const ofRoom = (workspaceId: string, roomId: string) =>
  and(eq(items.workspaceId, workspaceId), eq(items.roomId, roomId));

/** Oldest first. A card that cannot be read is left out. */
const readItems = (where: SQL | undefined): RoomSetupItem[] =>
  getDb()
    .select()
    .from(items)
    .where(where)
    .orderBy(items.createdAt, sql`rowid`)
    .all()
    .flatMap((row) => roomSetupItemSchema.safeParse({ ...row, payload: row.payloadJson }).data ?? []);

const settleOpen = (where: SQL | undefined, state: SettledState, resolvedAt = timestamp()): boolean =>
  getDb()
    .update(items)
    .set({ state, resolvedAt })
    .where(and(where, eq(items.state, 'open')))
    .run().changes > 0;

export function listRoomSetupItems(workspaceId: string, roomId: string, runIds?: string[]): RoomSetupItem[] {
  if (runIds?.length === 0) return [];
  return readItems(and(ofRoom(workspaceId, roomId), runIds && inArray(items.runId, runIds)));
}

export function roomItem(
  workspaceId: string,
  programId: string,
  itemId: string,
  missing = 'This setup card is no longer available.',
) {
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) throw new ServiceError('PRECONDITION_FAILED', 'Open this room first.');
  const [item] = readItems(and(ofRoom(workspaceId, room.id), eq(items.id, itemId)));
  if (!item) throw new ServiceError('NOT_FOUND', missing);
  return { room, item };
}

/** False when the card was no longer open. */
export const resolveItem = (itemId: string, state: SettledState): boolean =>
  settleOpen(eq(items.id, itemId), state);

export function markRoomSetupQuestionsAnswered(workspaceId: string, roomId: string): void {
  settleOpen(and(ofRoom(workspaceId, roomId), eq(items.kind, 'question')), 'answered');
}

export function dismissOpenItems(workspaceId: string, roomId: string): void {
  settleOpen(ofRoom(workspaceId, roomId), 'dismissed');
}

/** Takes the place of the room's open card of that kind. */
export function createRoomSetupItem<Kind extends RoomSetupItem['kind']>(
  input: SetupTurn & { kind: Kind; payload: RoomSetupItemOf<Kind>['payload'] },
): RoomSetupItem {
  const { workspaceId, programId, roomId } = input;
  const item = roomSetupItemSchema.parse({ ...input, id: generateId(), state: 'open' });
  const { payload: payloadJson, ...row } = item;
  const createdAt = timestamp();
  getDb().transaction(() => {
    settleOpen(and(ofRoom(workspaceId, roomId), eq(items.kind, item.kind)), 'superseded', createdAt);
    getDb()
      .insert(items)
      .values({ ...row, workspaceId, programId, roomId, payloadJson, createdAt })
      .run();
  });
  return item;
}

export const isInitialSettings = (item: RoomSetupItem): boolean =>
  item.kind === 'settings' && item.payload.purpose === 'initial';

/** Until the owner has said "Looks good", the jobs that a room was drafted with are only a proposal. */
export function hasAcceptedSettings(workspaceId: string, programId: string): boolean {
  if (!readRoomSetupInterviewMarks(workspaceId, programId).startedAt) return true;
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  return (
    room !== undefined &&
    listRoomSetupItems(workspaceId, room.id).some(
      (item) => isInitialSettings(item) && item.state === 'applied',
    )
  );
}
