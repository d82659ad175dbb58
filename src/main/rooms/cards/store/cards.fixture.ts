/*
 * Makes cards for tests, either in memory or stored as feed items. `addCard` builds its payload
 * through `cardOf`, so stored cards pass the same schema and get the same defaults.
 */
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { generateId } from '#shared/ids.ts';
import { resultStatus, roomResultSchema, type RoomResult } from '#shared/rooms/roomResult.ts';
import { readStoredRoom } from '../../workspace/readStoredRoom.ts';

/** A decision from provided material. Its status follows from its content unless one is given. */
export function cardOf(fields: Partial<RoomResult> = {}): RoomResult {
  // The given fields come last and win over the defaults; a value that the schema refuses throws
  // here.
  const card = roomResultSchema.parse({
    programId: 'program',
    sessionId: 'session',
    revision: 1,
    status: 'needs_review',
    workType: 'decision',
    title: 'Renew the van lease?',
    finding: 'The lease ends on 31 March.',
    source: { kind: 'provided', reference: 'lease', label: 'Lease letter', excerpt: 'Your lease ends soon.' },
    availableActions: ['review_output', 'provide_input', 'defer', 'save_knowledge'],
    ...fields,
  });
  // The status in the defaults only satisfies the schema and gives way to the computed one.
  return { ...card, status: fields.status ?? resultStatus(card) };
}

/** Stores a card in a room that has been opened, and answers its id. */
export function addCard(
  workspaceId: string,
  programId: string,
  fields: Partial<RoomResult> = {},
  dedupKey = `${programId}:provided:provided:${fields.sourceItemId ?? generateId()}`,
  runId: string | null = null,
): string {
  // Without a `sourceItemId` the default key holds a fresh id, so each call has its own key; two
  // calls with the same one share a key.
  const sessionId = fields.sessionId ?? readStoredRoom(workspaceId, programId).session?.id;
  if (!sessionId) throw new Error('Open the room before adding a card to it');
  const payload = cardOf({ programId, sessionId, ...fields });
  const { title } = payload;
  const row = upsertRecordFeedItem({
    workspaceId,
    recordType: 'room_result',
    title,
    dedupKey,
    payload,
    runId,
  });
  if (!row) throw new Error('The card was not stored');
  return row.id;
}
