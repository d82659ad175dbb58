import { z } from 'zod';
import { dismissRoomAppProblem, recoverRoomItem } from '#main/rooms/cards/index.ts';
import { procedure } from '../procedure.ts';

const id = z.string().min(1);

/** What is wrong with a room itself, and going on once it is mended. */
export const cardProblemProcedures = {
  dismissRoomAppProblem: procedure
    .input(z.object({ workspaceId: id, id, problemKey: id }))
    .mutation(({ input }) => dismissRoomAppProblem(input.workspaceId, input.id, input.problemKey)),
  recoverRoomItem: procedure
    .input(
      z.object({
        workspaceId: id,
        programId: id,
        id,
        revision: z.int().positive(),
        blockedRunId: id,
        connectionId: id,
      }),
    )
    .mutation(({ input }) => recoverRoomItem(input)),
};
