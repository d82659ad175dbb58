/*
 * Lets the owner read a room's cards and act on them, with zod checking each input before a
 * function from the rooms code does the work. Reads are queries and changes are mutations. Most
 * changes name the revision of the card that the caller had read, so the function called can
 * compare it with the stored one. Changes that need nothing beyond the three ids and the revision
 * are built by onCard, and the others spell out their own input.
 */
import { z } from 'zod';
import {
  acknowledgeRoomRecord,
  checkRoomRecordReply,
  closeRoomCardCopies,
  completeRoomRecord,
  deferRoomRecord,
  editRoomRecord,
  listCards,
  listOlderRoomResults,
  listRoomResults,
  markRoomRecordRead,
  resolveUnconfirmedRoomRecord,
  sendRoomRecordChecked,
  submitRoomResultAnswers,
  takeUpRoomRecord,
} from '#main/rooms/cards/index.ts';
import { cardAnswersSchema, MAX_CARD_DRAFT, type RoomResult } from '#shared/rooms/index.ts';
import { procedure } from '../procedure.ts';

/**
 * Only the type of the ids is checked here; nothing in this schema looks up whether the room
 * exists.
 */
const room = z.object({ workspaceId: z.string(), programId: z.string() });
/**
 * Enough for checkRoomRecordReply, which names a card without saying which revision was read.
 */
const card = room.extend({ id: z.string() });
/**
 * A revision of 0, -1 or 1.5 is refused before any card function runs. The expense procedures pick
 * and omit fields of this schema, so a renamed field here changes their inputs too.
 */
export const cardAsRead = card.extend({ revision: z.int().positive() });

/**
 * Turns a function into a complete mutation. Input { workspaceId: 'w', programId: 'p', id: 'c',
 * revision: 3 } becomes operation('w', 'p', 'c', 3). The three ids are all strings, so the
 * compiler does not notice a function that takes them in another order. The async wrapper lets an
 * operation return a result or a promise of one, and turns a direct throw into a rejection.
 */
export const onCard = (
  operation: (
    workspaceId: string,
    programId: string,
    id: string,
    revision: number,
  ) => RoomResult | Promise<RoomResult>,
) =>
  procedure
    .input(cardAsRead)
    .mutation(async ({ input }) => operation(input.workspaceId, input.programId, input.id, input.revision));

/** What the owner does with a room's cards. */
export const cardProcedures = {
  roomResults: procedure
    .input(room)
    .query(({ input }) => listRoomResults(input.workspaceId, input.programId)),
  olderRoomResults: procedure
    .input(room.extend({ cursor: z.object({ id: z.string(), at: z.string() }) }))
    .query(({ input }) => listOlderRoomResults(input.workspaceId, input.programId, input.cursor)),
  roomResultsById: procedure
    .input(room.extend({ ids: z.array(z.string()).max(100) }))
    .query(({ input }) => listCards(input.workspaceId, input.programId, input.ids)),
  editRoomRecord: procedure
    .input(
      cardAsRead.extend({
        draft: z.string().max(MAX_CARD_DRAFT),
        values: cardAnswersSchema,
        reviewed: z.boolean(),
        asWritten: z.boolean().optional(),
      }),
    )
    .mutation(({ input }) =>
      editRoomRecord(input.workspaceId, input.programId, input.id, input.revision, input),
    ),
  completeRoomRecord: onCard(completeRoomRecord),
  deferRoomRecord: onCard(deferRoomRecord),
  takeUpRoomRecord: onCard(takeUpRoomRecord),
  acknowledgeRoomRecord: onCard(acknowledgeRoomRecord),
  closeRoomCardCopies: procedure
    .input(room.extend({ keepId: z.string(), ids: z.array(z.string()) }))
    .mutation(({ input }) =>
      closeRoomCardCopies(input.workspaceId, input.programId, input.keepId, input.ids),
    ),
  sendRoomRecordChecked: onCard(sendRoomRecordChecked),
  checkRoomRecordReply: procedure
    .input(card)
    .mutation(({ input }) => checkRoomRecordReply(input.workspaceId, input.programId, input.id)),
  resolveUnconfirmedRoomRecord: procedure
    .input(cardAsRead.extend({ outcome: z.enum(['sent', 'not_sent']) }))
    .mutation(({ input: { workspaceId, programId, id, revision, outcome } }) =>
      resolveUnconfirmedRoomRecord(workspaceId, programId, id, revision, outcome),
    ),
  markRoomRecordRead: onCard(markRoomRecordRead),
  submitRoomResultAnswers: procedure
    .input(cardAsRead.extend({ values: cardAnswersSchema, clientRequestId: z.uuid() }))
    .mutation(({ input }) => submitRoomResultAnswers(input)),
};
