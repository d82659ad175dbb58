import { z } from 'zod';
import { authoringSessionService } from '#main/authoring/index.ts';
import { inWorkspace } from '../procedure.ts';

/** A procedure about one session, which must be of the caller's workspace. */
export const ofSession = inWorkspace
  .input(z.object({ authoringSessionId: z.string() }))
  .use(({ input, next }) => {
    authoringSessionService.assertInWorkspace(input.authoringSessionId, input.workspaceId);
    return next();
  });
