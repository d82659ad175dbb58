import { z } from 'zod';
import { executeRoomProposedActionFast } from '#main/rooms/reviews/index.ts';
import { listRoomTools, revokeRoomToolGrant } from '#main/rooms/workspace/index.ts';
import { offerCardActions, runCardAction } from '#main/rooms/cards/index.ts';
import { procedure } from '../procedure.ts';

const room = z.object({ workspaceId: z.string(), programId: z.string() });
const cardAsRead = room.extend({ cardId: z.string(), revision: z.int().positive() });

/** A card's buttons, and the tools that the room has for them. */
export const cardActionProcedures = {
  /** Called when a card is opened. True when it has buttons that it did not have before. */
  offerCardActions: procedure
    .input(room.extend({ cardId: z.string() }))
    .mutation(({ input }) => offerCardActions(input)),
  runCardAction: procedure
    .input(
      cardAsRead.extend({
        clientRequestId: z.uuid(),
        key: z.string().optional(),
        instruction: z.string().optional(),
      }),
    )
    .mutation(({ input }) => runCardAction(input)),
  /** For a button with a `fastPath`, once the owner has seen its tool and arguments. */
  executeRoomProposedActionFast: procedure
    .input(cardAsRead.extend({ key: z.string() }))
    .mutation(({ input: { workspaceId, programId, cardId, revision, key } }) =>
      executeRoomProposedActionFast(workspaceId, programId, cardId, revision, key),
    ),
  roomTools: procedure.input(room).query(({ input }) => listRoomTools(input.workspaceId, input.programId)),
  revokeRoomToolGrant: procedure
    .input(room.extend({ grantId: z.string() }))
    .mutation(({ input }) => revokeRoomToolGrant(input.workspaceId, input.programId, input.grantId)),
};
