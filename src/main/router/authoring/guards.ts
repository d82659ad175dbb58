import { z } from 'zod';
import { authoringSessionService } from '#main/authoring/index.ts';
import { serviceProcedure } from '../serviceProcedure.ts';

export const ofWorkspace = serviceProcedure.input(z.object({ workspaceId: z.string() }));

/** A procedure about one session, which must be of the caller's workspace. */
export const ofSession = ofWorkspace
  .input(z.object({ authoringSessionId: z.string() }))
  .use(({ input, next }) => {
    authoringSessionService.assertInWorkspace(input.authoringSessionId, input.workspaceId);
    return next();
  });
