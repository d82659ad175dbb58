/*
 * Reports whether a room has a module and runs one cycle of it on request.
 */
import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { listDemoRecords, programModule } from '#main/rooms/definitions/index.ts';
import { inRoom } from '../procedure.ts';

/** A program that does its routine work with code of its own. */
export const moduleProcedures = {
  moduleActive: inRoom.query(({ input }) => ({
    active: Boolean(programModule(input.workspaceId, input.programId)),
  })),
  demoRecords: inRoom.query(({ input }) => listDemoRecords(input.workspaceId, input.programId)),
  runModuleCycle: inRoom
    .input(z.object({ reviewMore: z.boolean().default(false) }))
    .mutation(({ input: { workspaceId, programId, reviewMore } }) => {
      // Looked up at each run, as the module may have gone since moduleActive answered.
      const module = programModule(workspaceId, programId);
      if (!module)
        throw new ServiceError('PRECONDITION_FAILED', 'This room works differently now. Open it again.');
      // reviewMore is false unless the caller sends it, so a plain run needs only the room.
      return module.runCycle({ workspaceId, trigger: 'manual', reviewMore });
    }),
};
